// A query that was saved with what it refers to gives the same rows after loading.

#include <algorithm>

#include "drivers/host_connection.h"
#include "engine/rowset/rowset_reading.h"

namespace tv {
namespace {

// Builds queries over tables, commands and procedures, sends them through a save and a load, and
// compares the rows that come out. The loaded objects arrive as a flat list, from which the
// helpers pick the query and put its tables on a connection before it is opened. The second half
// adds fields, links and conditions to such queries from the connection's own list. Those are
// different objects for the same tables, so the row counts show whether the engine recognises them
// as one. The parametrised cases run through a table of small functions, each with the rows it
// must lead to.
struct SavedQueries : HostConnection {
  SavedQueries() { session_->CreateQueryInfo(query.put()); }

  ComPtr<IQETable> commandTable(const std::u16string& command) {
    ComPtr<IQETable> table;
    const Bstr name(u"made");
    hostConnection_->MakeTable(name.get(), nullptr, nullptr, name.get(), QETableType_RowsetTable, VARIANT_TRUE,
                               table.put());
    table->put_RowsetCommandText(Bstr(command).get());
    return table;
  }
  // A command's fields are looked up by name in require(), so this has to come first. Where the
  // command has a parameter, the parameter must be made before this call, since the text refers to
  // it.
  static void describeFields(const ComPtr<IQETable>& table) {
    QEChangeTypeEnum changes[4]{};
    EXPECT_EQ(table->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  }
  void require(const ComPtr<IQETable>& table, const char16_t* name) {
    ComPtr<IQEField> field;
    EXPECT_EQ(ask(table.get(), &IQETable::get_Fields)->get_Item(Variant(name), field.put()), S_OK);
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
  }

  // Its tables are on the open connection, since no file has the password.
  ComPtr<IQEQueryInfo> reloaded(bool findsMatch = false) {
    // Each object in the list is tried for every interface, so the order in which they come does
    // not matter. If no query is among them the result is null, which firstRow() turns into
    // "failed".
    ComPtr<IQEQueryInfo> loaded;
    for (const auto& object : savedAndLoaded(*session_.get(), Variant(query.get()))) {
      // With findsMatch the session is also asked which of its connections fits the loaded one,
      // and that has to be the open one. The tables are moved to it in either case.
      if (const auto connection = tv::query<IQEConnection>(object); connection && findsMatch) {
        ComPtr<IQEConnection> match;
        session_->FindMatchingConnection(connection.get(), QEMatchConnection_Default, match.put());
        EXPECT_EQ(match, hostConnection_);
      }
      if (const auto table = tv::query<IQETable>(object)) table->ChangeConnection(hostConnection_.get());
      if (const auto found = tv::query<IQEQueryInfo>(object)) loaded = found;
    }
    return loaded;
  }
  static Texts firstRow(const ComPtr<IQEQueryInfo>& query) {
    ComPtr<IQERowset> rowset;
    if (!query || FAILED(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()))) return {u"failed"};
    return currentRow(rowset.get());
  }
  void expectBeforeAndAfterLoading(const Texts& row) {
    // Saving comes before the first opening, so nothing that running the original query leaves
    // behind can get into the file.
    const auto loaded = reloaded();
    EXPECT_EQ(firstRow(query), row);
    EXPECT_EQ(firstRow(loaded), row);
  }

  ComPtr<IQEQueryInfo> query;
};

// Only b gets a value, by its name. The row "-", "7" shows that the 7 stayed with b: a lost value
// would give the default 5 for y, and a value that slipped to the first parameter would appear in
// x.
TEST_F(SavedQueries, GiveValuesToTheSameParametersOfAProcedure) {
  if (!isPostgres()) return;  // only there has a procedure fields before it runs
  run(u"CREATE OR REPLACE FUNCTION saved_pair(a INTEGER, b INTEGER DEFAULT 5) RETURNS TABLE(x INTEGER, y INTEGER) "
      u"LANGUAGE sql AS 'SELECT a, b'");
  ComPtr<IQETable> table;
  ComPtr<IQEParameter> b;
  ASSERT_EQ(ask(hostConnection_.get(), &IQEConnection::get_Tables)->get_Item(Variant(u"saved_pair"), table.put()),
            S_OK);
  require(table, u"x");
  require(table, u"y");
  ask(table.get(), &IQETable::get_Parameters)->get_Item(Variant(u"b"), b.put());
  ask(query.get(), &IQEQueryInfo::get_ParameterInputValues)->Add(b.get(), Variant(7));
  expectBeforeAndAfterLoading({u"-", u"7"});
  run(u"DROP FUNCTION saved_pair");
}

// Both parameters hold 7, so the first run gives 7 + 7 = 14. After the procedure has lost b, a
// resync has to drop b's value too, and the remaining 7 comes back alone.
TEST_F(SavedQueries, RunAProcedureThatHasLostAParameter) {
  if (!isPostgres()) return;
  run(u"CREATE OR REPLACE FUNCTION shrunk(a INTEGER, b INTEGER) RETURNS TABLE(x INTEGER) LANGUAGE sql AS 'SELECT a + "
      u"b'");
  ComPtr<IQETable> table;
  ASSERT_EQ(ask(hostConnection_.get(), &IQEConnection::get_Tables)->get_Item(Variant(u"shrunk"), table.put()), S_OK);
  require(table, u"x");
  for (const auto& parameter : itemsOf<IQEParameter>(ask(table.get(), &IQETable::get_Parameters).get()))
    ask(query.get(), &IQEQueryInfo::get_ParameterInputValues)->Add(parameter.get(), Variant(7));
  expectBeforeAndAfterLoading({u"14"});

  // Loaded while the function still has two parameters, so that the loaded query has to learn of
  // the change just as the original does.
  const auto loaded = reloaded();
  // PostgreSQL tells functions apart by their argument types. Without this drop, the one-parameter
  // version would stand beside the old one and a call with two values would still succeed.
  run(u"DROP FUNCTION shrunk");
  run(u"CREATE FUNCTION shrunk(a INTEGER) RETURNS TABLE(x INTEGER) LANGUAGE sql AS 'SELECT a'");
  for (const auto& changed : {query, loaded}) {
    ComPtr<IQEParameter> parameter;
    ask(changed.get(), &IQEQueryInfo::get_ParameterInputValues)->GetNthParameter(0, parameter.put());
    // The procedure is reached through the query's own parameter, so for the loaded query it is
    // the loaded table that is resynced and not the one in the connection's list.
    const auto procedure = ask(parameter.get(), &IQEParameter::get_table);
    QEChangeTypeEnum changes[4]{};
    EXPECT_EQ(procedure->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
    // The third flag reports the parameters. The row after it can be 7 only if one value is
    // passed, as no function with two parameters is left.
    EXPECT_EQ(changes[2], QEChange_Removed);
    EXPECT_EQ(firstRow(changed), Texts{u"7"});
  }
  run(u"DROP FUNCTION shrunk");
}

// The query is given no input value for p. The 5 can therefore come only from the default that the
// parameter carries, and for the loaded query from what was saved of it.
TEST_F(SavedQueries, HaveTheDefaultValuesOfACommand) {
  const auto table = commandTable(u"SELECT {?p} AS n");
  table->MakeParameter(Bstr(u"p").get(), nullptr, QEInputParameter, QEInt32sValue, 4, 0, VARIANT_FALSE, VARIANT_FALSE,
                       VARIANT_FALSE, Variant(5), ComPtr<IQEParameter>().put());
  describeFields(table);
  require(table, u"n");
  expectBeforeAndAfterLoading({u"5"});
}

TEST_F(SavedQueries, FindANamelessColumnOfACommand) {
  if (isPostgres()) return;  // it has a name for each
  const auto table = commandTable(u"SELECT 11 AS a, 22 AS b, 33 AS ''");
  describeFields(table);
  // The third column, the 33, has an empty name in the command and is found under a name that the
  // engine gives it. It is the only one required here.
  require(table, u"Expr1002");
  expectBeforeAndAfterLoading({u"11", u"22", u"33"});  // a command gives all of its columns
}

// Both databases have a table "price", with 1 in the first and 2 in the second, so the row tells
// which one the loaded query reads. "left_behind" exists only in the first.
TEST_F(SavedQueries, MoveToAnotherDatabase) {
  if (isSqlite()) return;  // its names tell no database
  makeTable(u"price", u"amount INTEGER");
  run(u"INSERT INTO price VALUES (1)");
  makeTable(u"left_behind", u"amount INTEGER");
  run(u"CREATE DATABASE later");
  const std::u16string later = connectionString() + u";Database=later";
  std::optional<Owned<DbLogonInfo>> returned;
  // run() works on connection_, so the handle is swapped for one to the new database while that is
  // filled. The former handle is kept for the way back.
  const DbHandle former = std::exchange(connection_, 0);
  expectNoError(driver_->DbLogonServer(*logonTo(later), returned, false, u"", connection_, &error_));
  run(u"CREATE TABLE price (amount INTEGER)");
  run(u"INSERT INTO price VALUES (2)");
  // "price" was created before this schema and so lies in another one. The schema that the search
  // path puts first is then empty, and the table must still be found.
  if (isPostgres()) run(u"CREATE SCHEMA AUTHORIZATION CURRENT_USER");  // where it looks first
  // The inner exchange restores the former handle and hands out the one to be logged off. This
  // session has to end before the database can be dropped, as PostgreSQL refuses that while others
  // are connected.
  driver_->DbLogoffServer(std::exchange(connection_, former));

  ComPtr<IQETable> price;
  ask(hostConnection_.get(), &IQEConnection::get_Tables)->get_Item(Variant(u"price"), price.put());
  require(price, u"amount");
  ComPtr<IQEConnection> connection;
  std::vector<ComPtr<IQETable>> tables;
  ComPtr<IQEQueryInfo> loaded;
  // reloaded() would move the tables to the open connection. Here they stay on the connection that
  // was loaded with them, which is then pointed at the other database.
  for (const auto& object : savedAndLoaded(*session_.get(), Variant(query.get()))) {
    if (const auto found = tv::query<IQEConnection>(object)) connection = found;
    if (const auto found = tv::query<IQETable>(object)) tables.push_back(found);
    if (const auto found = tv::query<IQEQueryInfo>(object)) loaded = found;
  }
  // The logon properties have to be replaced before Open(), which is the first time that the
  // loaded connection logs on.
  ask(connection.get(), &IQEConnection::get_LogonProperties)->FromString(Bstr(later).get());
  ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
  ASSERT_EQ(tables.size(), 1u);
  QEChangeTypeEnum changes[4]{};
  // The overriding name holds for the resync alone. It is taken back at once, so that the query
  // afterwards runs with the name it was saved with.
  const auto resyncAs = [&](std::u16string_view name) {
    tables[0]->put_OverriddenQualifiedTableName(Bstr(name).get());
    EXPECT_EQ(tables[0]->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
    tables[0]->put_OverriddenQualifiedTableName(nullptr);
  };
  resyncAs(u"price");
  EXPECT_EQ(changes[1], QEChange_None);
  // A 1 here would mean that the saved name still leads to the first database.
  EXPECT_EQ(firstRow(loaded), Texts{u"2"});
  resyncAs(u"left_behind");
  // The table is missing from the new database, so finding it would mean that the old one was
  // searched. The first flag reports the table itself.
  EXPECT_EQ(changes[0], QEChange_Removed);
  // Closed before the drop for the same reason as the handle above.
  connection->Close();
  run(u"DROP DATABASE later");
}

// To a loaded query, a host adds what it finds in the connection's own list. "people" are asked for with their "sales".
struct ExtendedQueries : SavedQueries {
  using Fields = std::vector<ComPtr<IQEField>>;
  const ComPtr<IQEConnection> second = connect();
  using HostConnection::hostConnection_, HostConnection::link, HostConnection::session_;

  // Ann has one sale, Bob two and Cid none, so people joined with sales gives three rows: Ann 10,
  // Bob 20 and Bob 30. Ann is the boss of both others and has none herself. The expected rows of
  // all extensions follow from these values.
  ExtendedQueries() {
    makeTable(u"people", u"id INTEGER, boss INTEGER, name VARCHAR(10)");
    makeTable(u"sales", u"person INTEGER, total INTEGER");
    makeTable(u"notes", u"person INTEGER, note VARCHAR(10), author VARCHAR(10)");
    run(u"INSERT INTO people VALUES (1, NULL, 'Ann'), (2, 1, 'Bob'), (3, 1, 'Cid')");
    run(u"INSERT INTO sales VALUES (1, 10), (2, 20), (2, 30)");
    run(u"INSERT INTO notes VALUES (1, 'one', 'Ann'), (2, 'two', 'Bob')");
  }
  // Starts from an empty query, so it can be repeated for each case. Afterwards position 0 is
  // people.name and position 1 is sales.total, which ofQuery() and showOnly() rely on.
  void describe() {
    query.reset();
    session_->CreateQueryInfo(query.put());
    require(listed(u"people"), u"name");
    require(listed(u"sales"), u"total");
    link(query, field(u"people.id"), field(u"sales.person"));
  }

  ComPtr<IQETable> listed(std::u16string_view name) {
    ComPtr<IQETable> table;
    // The explorer's tree is a second source for tables of the same connection, besides its Tables
    // collection.
    if (explores) {
      ComPtr<IQEExplorerNode> node;
      ask(session_.get(), &IQESession::get_DatabaseExplorer)->FindNode(Variant(hostConnection_.get()), node.put());
      table = tableBelow(node, name);
      EXPECT_TRUE(table);
      return table;
    }
    EXPECT_EQ(ask(hostConnection_.get(), &IQEConnection::get_Tables)->get_Item(Variant(name), table.put()), S_OK);
    return table;
  }
  // Searches depth first. A table node is compared by its name and not entered, any other node is
  // searched below, and null comes back when nothing fits.
  static ComPtr<IQETable> tableBelow(const ComPtr<IQEExplorerNode>& node, std::u16string_view name) {
    for (const auto& child : itemsOf<IQEExplorerNode>(ask(node.get(), &IQEExplorerNode::get_ChildNodes).get())) {
      const bool isTable = ask(child.get(), &IQEExplorerNode::get_Type) == QEExplorerNode_Table;
      auto table = isTable ? ask(child.get(), &IQEExplorerNode::get_table) : tableBelow(child, name);
      if (ask(table.get(), &IQETable::get_Name) == name) return table;
    }
    return nullptr;
  }
  static ComPtr<IQEField> fieldOf(const ComPtr<IQETable>& table, std::u16string_view name) {
    ComPtr<IQEField> field;
    EXPECT_EQ(ask(table.get(), &IQETable::get_Fields)->get_Item(Variant(name), field.put()), S_OK);
    return field;
  }
  // Of a listed table: "people.id".
  ComPtr<IQEField> field(std::u16string_view name) {
    // "people.id" has its dot at 6, which gives "people" and "id". The name needs a dot: without
    // one, npos + 1 wraps to 0 and the whole text would serve as both table and field.
    const std::size_t dot = name.find(u'.');
    return fieldOf(listed(name.substr(0, dot)), name.substr(dot + 1));
  }
  // Gives the object that the query itself holds, which is a loaded one after reloaded(). field()
  // gives the one from the connection's list, and most extensions mix the two on purpose.
  ComPtr<IQEField> ofQuery(std::int32_t position) {
    ComPtr<IQEField> field;
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->get_Item(Variant(position), field.put());
    return field;
  }

  void show(const ComPtr<IQEField>& field) { ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get()); }
  void showOnly(const Fields& fields) {
    const auto required = ask(query.get(), &IQEQueryInfo::get_RequiredFields);
    // Position 0 is removed twice because the second field moves up after the first removal. This
    // fits a query with exactly the two fields from describe(). A caller that wants to keep one of
    // them has to fetch it beforehand.
    for (int i = 0; i < 2; ++i) required->Remove(Variant(0));
    for (const auto& field : fields) required->Add(field.get());
  }
  // The value may be a constant, a parameter or another field, since each fits into a Variant.
  ComPtr<IQERangeInfoNode> condition(const ComPtr<IQEField>& field, QERangeOperatorEnum is, const Variant& value) {
    ComPtr<IQERangeInfoNode> node;
    session_->CreateRangeInfoNode(node.put());
    node->put_Field(field.get());
    node->put_Operator(is);
    node->put_Value(value);
    return node;
  }
  ComPtr<IQEField> formula(const char16_t* text, const ComPtr<IQETable>& table) {
    ComPtr<IQEExpressionField> formula;
    hostConnection_->CreateExpressionField(Bstr(text).get(), nullptr, QEInt32sValue, 4, 0, 0, formula.put());
    // The text is plain SQL, so the table it is about has to be named separately. For a copy this
    // is the copy, whatever name the text uses.
    ask(formula.get(), &IQEExpressionField::get_Tables)->Add(table.get());
    return tv::query<IQEField>(formula);
  }
  // No operation is chosen, and the default one adds: Bob's 20 and 30 become 50 in the cases
  // below.
  ComPtr<IQEField> sum(const ComPtr<IQEField>& field) {
    ComPtr<IQESummaryField> sum;
    session_->CreateSummaryField(sum.put());
    sum->put_SummarizedField(field.get());
    return tv::query<IQEField>(sum);
  }

  // Read by listed(), so that an extension need not know where its tables come from.
  bool explores = false;

  // The values of the required fields.
  std::vector<Texts> rows() {
    ComPtr<IQERowset> rowset;
    if (FAILED(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()))) return {{u"failed"}};
    std::vector<ComPtr<IQERowsetColumn>> columns;
    for (const auto& field : itemsOf<IQEField>(ask(query.get(), &IQEQueryInfo::get_RequiredFields).get()))
      ask(rowset.get(), &IQERowset::get_Columns)->get_Item(Variant(field.get()), columns.emplace_back().put());
    std::vector<Texts> rows;
    while (!ask(rowset.get(), &IQERowset::get_EOF, VARIANT_TRUE)) {
      for (rows.emplace_back(); const auto& column : columns)
        rows.back().push_back(VariantToString(ask(column.get(), &IQERowsetColumn::get_Value)));
      // A failed step ends the reading, as the loop might otherwise never reach the end.
      if (FAILED(rowset->MoveNext())) return {{u"no next row"}};
    }
    std::ranges::sort(rows);
    return rows;
  }
};

struct Extension {
  const char* name;
  void (*extend)(ExtendedQueries& on);
  // Has to be in the sorted order of rows(), with name and total first and the added fields after
  // them, unless the extension replaces the fields.
  std::vector<Texts> rows;
};

const Extension extensions[] = {
    {"a column",
     [](ExtendedQueries& on) { on.show(on.field(u"people.id")); },
     {{u"Ann", u"10", u"1"}, {u"Bob", u"20", u"2"}, {u"Bob", u"30", u"2"}}},
    {"a condition",
     [](ExtendedQueries& on) {
       on.query->put_RangeInfo(on.condition(on.field(u"people.id"), QESelectIfEqual, Variant(2)).get());
     },
     {{u"Bob", u"20"}, {u"Bob", u"30"}}},
    {"one of two conditions",
     [](ExtendedQueries& on) {
       // One side is on the query's own field and the other on a listed one. Ann 10 passes by her
       // id and Bob 20 by the total, while Bob 30 passes by neither.
       const auto either = on.condition(on.ofQuery(1), QESelectIfEqual, Variant(20));
       either->AppendORedCriteria(on.condition(on.field(u"people.id"), QESelectIfEqual, Variant(1)).get());
       on.query->put_RangeInfo(either.get());
     },
     {{u"Ann", u"10"}, {u"Bob", u"20"}}},
    {"a condition with two fields",
     [](ExtendedQueries& on) {
       // Every total is larger than its person, so all three rows stay. Were the listed sales
       // taken for a second table, each row would pair with all three sales and there would be
       // nine.
       on.query->put_RangeInfo(
           on.condition(on.ofQuery(1), QESelectIfGreaterThan, Variant(on.field(u"sales.person").get())).get());
     },
     {{u"Ann", u"10"}, {u"Bob", u"20"}, {u"Bob", u"30"}}},
    {"the order",
     [](ExtendedQueries& on) {
       ask(on.query.get(), &IQEQueryInfo::get_SortFields)->Add(on.field(u"sales.total").get(), VARIANT_FALSE);
       // rows() sorts what it reads, so the order can only be seen by reading a single record: the
       // largest total, 30, comes first in descending order.
       ask(on.query.get(), &IQEQueryInfo::get_QueryOptions)->put_MaxRecordsToRead(1);
     },
     {{u"Bob", u"30"}}},
    {"an expression",
     [](ExtendedQueries& on) { on.show(on.formula(u"people.id + 1", on.listed(u"people"))); },
     {{u"Ann", u"10", u"2"}, {u"Bob", u"20", u"3"}, {u"Bob", u"30", u"3"}}},
    {"an expression with two fields",
     [](ExtendedQueries& on) {
       ComPtr<IQEExpressionField> named;
       // The type is left unknown for the engine to find out, which is checked below. Without an
       // ELSE the expression is null for Ann, shown as an empty text.
       on.hostConnection_->CreateExpressionField(Bstr(u"CASE people.name WHEN 'Bob' THEN people.id END").get(),
                                                 Bstr(u"named").get(), QEUnknownValue, 0, 0, 0, named.put());
       const auto tables = ask(named.get(), &IQEExpressionField::get_Tables);
       // Both tables added here are people, once as the query's own object and once as the listed
       // one. The text must still refer to a single table.
       tables->Add(ask(tv::query<IQEDatabaseField>(on.ofQuery(0)).get(), &IQEDatabaseField::get_table).get());
       tables->Add(on.listed(u"people").get());
       EXPECT_NE(ask(named.get(), &IQEField::get_DataType), QEUnknownValue);
       on.show(tv::query<IQEField>(named));
     },
     {{u"Ann", u"10", u""}, {u"Bob", u"20", u"2"}, {u"Bob", u"30", u"2"}}},
    {"two links to one table",
     [](ExtendedQueries& on) {
       on.show(on.field(u"notes.note"));
       // One link starts at the listed people and the other at the query's own. Both conditions
       // have to end up in one join between people and notes.
       on.link(on.query, on.field(u"people.id"), on.field(u"notes.person"));
       on.link(on.query, on.ofQuery(0), on.field(u"notes.author"));
     },
     {{u"Ann", u"10", u"one"}, {u"Bob", u"20", u"two"}, {u"Bob", u"30", u"two"}}},
    {"a table that a listed one leads to",
     [](ExtendedQueries& on) {
       on.show(on.field(u"notes.note"));
       on.link(on.query, on.field(u"people.id"), on.field(u"notes.person"));
     },
     {{u"Ann", u"10", u"one"}, {u"Bob", u"20", u"two"}, {u"Bob", u"30", u"two"}}},
    {"a table of another connection",
     [](ExtendedQueries& on) {
       ComPtr<IQETable> notes;
       ask(on.second.get(), &IQEConnection::get_Tables)->get_Item(Variant(u"notes"), notes.put());
       on.show(on.field(u"sales.person"));
       on.link(on.query, on.field(u"people.id"), on.fieldOf(notes, u"person"));
       // The notes come from the second connection, and the condition on them leaves Bob alone,
       // with person 2 for both of his sales.
       on.query->put_RangeInfo(on.condition(on.fieldOf(notes, u"note"), QESelectIfEqual, Variant(u"two")).get());
     },
     {{u"Bob", u"20", u"2"}, {u"Bob", u"30", u"2"}}},
    {"nothing but listed fields",
     [](ExtendedQueries& on) {
       // None of the original field objects remains required, but the link from describe() still
       // holds their tables together.
       on.showOnly({on.field(u"people.id"), on.field(u"sales.total")});
     },
     {{u"1", u"10"}, {u"2", u"20"}, {u"2", u"30"}}},
    {"groups and a condition on them",
     [](ExtendedQueries& on) {
       const auto name = on.ofQuery(0);
       on.showOnly({name, on.sum(on.field(u"sales.total"))});
       // The name shown is the query's own field and the group is on the listed one, so they have
       // to count as the same column. Ann's sum of 10 is not greater than 10, which leaves Bob
       // with 50.
       ask(on.query.get(), &IQEQueryInfo::get_GroupFields)->Add(on.field(u"people.name").get());
       on.query->put_GroupRangeInfo(
           on.condition(on.sum(on.field(u"sales.total")), QESelectIfGreaterThan, Variant(10)).get());
     },
     {{u"Bob", u"50"}}},
    {"the largest group",
     [](ExtendedQueries& on) {
       const auto name = on.ofQuery(0);
       on.showOnly({name, on.sum(on.ofQuery(1))});
       ask(on.query.get(), &IQEQueryInfo::get_GroupFields)->Add(name.get());
       ComPtr<IQETopNInfo> top;
       on.session_->CreateTopNInfo(top.put());
       // Group and sum are listed fields here, while the query groups and sums by its own. The top
       // group can be found only if each is matched with its counterpart: Bob's 50 against Ann's
       // 10.
       top->put_GroupField(on.field(u"people.name").get());
       top->put_SummaryField(tv::query<IQESummaryField>(on.sum(on.field(u"sales.total"))).get());
       top->put_NumberToDo(1);
       ask(on.query.get(), &IQEQueryInfo::get_TopNInfos)->Add(top.get());
     },
     {{u"Bob", u"50"}}},
    // ---- Joined with itself ----
    {"a copy without an alias of its own",
     [](ExtendedQueries& on) {
       ComPtr<IQETable> boss;
       on.listed(u"people")->MakeCopy(boss.put());
       on.show(on.fieldOf(boss, u"name"));
       // Ann has no boss and falls out of the join, Cid falls out for want of sales. A copy must
       // stay a second table even without an alias, or each person would be compared with itself.
       on.link(on.query, on.field(u"people.boss"), on.fieldOf(boss, u"id"));
     },
     {{u"Bob", u"20", u"Ann"}, {u"Bob", u"30", u"Ann"}}},
    {"a copy with an alias",
     [](ExtendedQueries& on) {
       ComPtr<IQETable> boss;
       on.listed(u"people")->MakeCopy(boss.put());
       boss->put_Alias(Bstr(u"boss").get());
       on.show(on.fieldOf(boss, u"name"));
       on.link(on.query, on.field(u"people.boss"), on.fieldOf(boss, u"id"));
     },
     {{u"Bob", u"20", u"Ann"}, {u"Bob", u"30", u"Ann"}}},
    {"a formula on a copy, which names the other table",
     [](ExtendedQueries& on) {
       ComPtr<IQETable> boss;
       on.listed(u"people")->MakeCopy(boss.put());
       // The formula belongs to the copy alone, yet its text says "people". It is not redirected
       // to either table, and opening the rowset fails.
       on.show(on.formula(u"people.id + 1", boss));
       on.link(on.query, on.field(u"people.boss"), on.fieldOf(boss, u"id"));
     },
     {{u"failed"}}},
    {"a formula on a copy with an alias",
     [](ExtendedQueries& on) {
       ComPtr<IQETable> boss;
       on.listed(u"people")->MakeCopy(boss.put());
       boss->put_Alias(Bstr(u"boss").get());
       // The alias makes the copy nameable in SQL. The boss is Ann with id 1, so the result is 2.
       on.show(on.formula(u"boss.id + 1", boss));
       on.link(on.query, on.field(u"people.boss"), on.fieldOf(boss, u"id"));
     },
     {{u"Bob", u"20", u"2"}, {u"Bob", u"30", u"2"}}},
    {"all pairs with a condition on both",
     [](ExtendedQueries& on) {
       ComPtr<IQETable> other;
       on.listed(u"people")->MakeCopy(other.put());
       on.show(on.fieldOf(other, u"name"));
       // There is no link, so the condition alone pairs the rows. Ann with id 1 meets Bob and Cid,
       // and each of Bob's two sales meets Cid.
       on.query->put_RangeInfo(
           on.condition(on.fieldOf(other, u"id"), QESelectIfGreaterThan, Variant(on.field(u"people.id").get())).get());
     },
     {{u"Ann", u"10", u"Bob"}, {u"Ann", u"10", u"Cid"}, {u"Bob", u"20", u"Cid"}, {u"Bob", u"30", u"Cid"}}},
    {"a copy that a third table leads to",
     [](ExtendedQueries& on) {
       ComPtr<IQETable> buyer;
       on.listed(u"people")->MakeCopy(buyer.put());
       on.show(on.fieldOf(buyer, u"name"));
       on.link(on.query, on.field(u"people.id"), on.field(u"notes.person"));
       // Ann's note leads to those whose boss is 1, Bob and Cid. Bob's leads to those whose boss
       // is 2, and there are none.
       on.link(on.query, on.field(u"notes.person"), on.fieldOf(buyer, u"boss"));
     },
     {{u"Ann", u"10", u"Bob"}, {u"Ann", u"10", u"Cid"}}},
};

// While the query is made it has one object for each table; the others ways bring a second one, which the next save
// takes in.
TEST_F(ExtendedQueries, HaveOneTableForListedAndLoadedFields) {
  // The order counts: every way from "loaded" on goes through reloaded() below.
  enum Way { made, refreshed, loaded, matched, explored, resaved };
  for (const Extension& extension : extensions) {
    for (const Way way : {made, refreshed, loaded, matched, explored, resaved}) {
      SCOPED_TRACE(std::string(extension.name) + ", way " + std::to_string(way));
      explores = false;
      describe();
      // Set after describe(), so the query is made from the Tables collection and only the
      // extension takes its tables from the explorer.
      explores = way == explored;
      if (way == refreshed) ask(hostConnection_.get(), &IQEConnection::get_Tables)->Refresh();
      if (way >= loaded) query = reloaded(way == matched || way == resaved);
      extension.extend(*this);
      // Here the extension itself goes into a file, so the mixture of loaded and listed objects
      // has to survive a save as well.
      if (way == resaved) query = reloaded(true);
      EXPECT_EQ(rows(), extension.rows);
    }
  }
}

// The fields that were added on the second day are like the others on the third.
TEST_F(ExtendedQueries, AreSavedWithOneTableForListedAndLoadedFields) {
  require(listed(u"people"), u"name");
  for (const char16_t* const added : {u"people.id", u"people.boss"}) {
    query = reloaded(true);
    // Added twice, so that the second has to find the place of the first instead of becoming
    // another field of the table.
    show(field(added));
    show(field(added));
    for (const auto& object : savedAndLoaded(*session_.get(), Variant(query.get()), QESave_CompleteTableInfo)) {
      const auto table = tv::query<IQETable>(object);
      if (!table) continue;
      Texts names;
      for (const auto& each : itemsOf<IQEField>(ask(table.get(), &IQETable::get_Fields).get()))
        names.push_back(ask(each.get(), &IQEField::get_Name));
      std::ranges::sort(names);
      // Comparing the whole list catches both a missing field and a doubled one.
      EXPECT_EQ(names, (Texts{u"boss", u"id", u"name"}));
    }
  }
  query = reloaded(true);
  // The required fields are now name, id, id, boss, boss, so position 4 is the last boss and
  // position 1 the first id. The condition keeps Bob with 1 < 2 and Cid with 1 < 3, and drops Ann,
  // whose boss is null.
  const auto boss = ofQuery(4);
  EXPECT_EQ(ask(boss.get(), &IQEField::get_Name), u"boss");
  query->put_RangeInfo(condition(boss, QESelectIfLessThan, Variant(ofQuery(1).get())).get());
  EXPECT_EQ(rows(), (std::vector<Texts>{{u"Bob", u"2", u"2", u"1", u"1"}, {u"Cid", u"3", u"3", u"1", u"1"}}));
}

// Queries of one file share their tables, as far as none of them tells these apart.
TEST_F(ExtendedQueries, ShareTheirTablesInAFile) {
  ComPtr<IQEQueryInfo> queries[2];
  int tables = 0;
  const auto reloadBoth = [&] {
    SafeArray both(VT_VARIANT, 2);
    for (int i = 0; i < 2; ++i) ArrayAccess<Variant>(both.get())[i] = Variant(queries[i].get());
    // Both counters start anew with each load, and the queries take their places in the order in
    // which they come back.
    int loaded = tables = 0;
    for (const auto& object : savedAndLoaded(*session_.get(), Variant(std::move(both), VT_VARIANT))) {
      if (const auto info = tv::query<IQEQueryInfo>(object)) queries[loaded++] = info;
      if (const auto table = tv::query<IQETable>(object)) {
        table->ChangeConnection(hostConnection_.get());
        ++tables;
      }
    }
  };
  const auto describeWith = [&](const ComPtr<IQEField>& field) {
    query.reset();
    session_->CreateQueryInfo(query.put());
    show(field);
    return query;
  };

  queries[0] = describeWith(field(u"people.name"));
  // After the refresh the second query gets another object for the same table. The file must
  // nevertheless hold one.
  ask(hostConnection_.get(), &IQEConnection::get_Tables)->Refresh();
  queries[1] = describeWith(field(u"people.id"));
  reloadBoth();
  EXPECT_EQ(tables, 1);

  ComPtr<IQETable> copy;
  listed(u"people")->MakeCopy(copy.put());
  queries[0] = describeWith(fieldOf(copy, u"name"));
  queries[1] = describeWith(field(u"people.id"));
  reloadBoth();
  // show() adds to the current query, so the loaded one has to be put there first, and again after
  // the next load has replaced it.
  query = queries[0];
  show(field(u"people.id"));
  reloadBoth();
  query = queries[0];
  // Three rows mean that the added id found the table already in the query. A second, unlinked one
  // would give nine.
  EXPECT_EQ(rows(), (std::vector<Texts>{{u"Ann", u"1"}, {u"Bob", u"2"}, {u"Cid", u"3"}}));
}

// The two parameters share the name "n" but differ in type and value. The first lets Bob and Cid
// through with id > 1, the second only Cid, so merging them would spoil one of the conditions.
TEST_F(ExtendedQueries, KeepParametersOfOneNameApart) {
  const auto parameter = [&](QEValueTypeEnum type, const Variant& value) {
    ComPtr<IQEParameter> made;
    listed(u"people")->MakeParameter(Bstr(u"n").get(), nullptr, QEInputParameter, type, 10, 0, VARIANT_FALSE,
                                     VARIANT_FALSE, VARIANT_FALSE, value, made.put());
    return Variant(made.get());
  };
  require(listed(u"people"), u"name");
  query->put_RangeInfo(
      condition(field(u"people.id"), QESelectIfGreaterThan, parameter(QEInt32sValue, Variant(1))).get());
  query = reloaded(true);
  ask(hostConnection_.get(), &IQEConnection::get_Tables)->Refresh();
  ask(query.get(), &IQEQueryInfo::get_RangeInfo)
      ->AppendANDedCriteria(
          condition(field(u"people.name"), QESelectIfEqual, parameter(QEStringValue, Variant(u"Cid"))).get());
  query = reloaded(true);
  EXPECT_EQ(rows(), (std::vector<Texts>{{u"Cid"}}));
}

TEST_F(ExtendedQueries, AreSavedWithWhatTheListedFieldSaysNow) {
  require(listed(u"people"), u"boss");
  query = reloaded(true);
  run(u"DROP TABLE people");
  run(u"CREATE TABLE people (id INTEGER, boss VARCHAR(10), name VARCHAR(10))");
  run(u"INSERT INTO people VALUES (1, 'A10', 'Ann'), (2, 'B20', 'Bob')");
  // Refreshed after the table was made anew, so the listed boss is a text while the loaded one is
  // still an integer. The save has to take over the new type, or "A10" could not be read.
  ask(hostConnection_.get(), &IQEConnection::get_Tables)->Refresh();
  query->put_RangeInfo(condition(field(u"people.boss"), QESelectIfEqual, Variant(u"A10")).get());
  query = reloaded(true);
  EXPECT_EQ(rows(), (std::vector<Texts>{{u"A10"}}));
}

// The original is what the listed table means, whichever is required first. A copy goes by its alias.
TEST_F(ExtendedQueries, FindATableAndItsCopyAgain) {
  // Under the alias "people" the copy cannot be told from the original by name. Under "boss" it
  // can, and then a new copy with that alias must find the loaded one.
  for (const char16_t* const alias : {u"people", u"boss"}) {
    const auto copy = [&] {
      ComPtr<IQETable> copy;
      listed(u"people")->MakeCopy(copy.put());
      EXPECT_EQ(copy->put_Alias(Bstr(alias).get()), S_OK);
      return copy;
    };
    query.reset();
    session_->CreateQueryInfo(query.put());
    const auto boss = copy();
    show(fieldOf(boss, u"name"));
    show(field(u"people.name"));
    link(query, field(u"people.boss"), fieldOf(boss, u"id"));
    std::vector<Texts> expected{{u"Ann", u"Bob"}, {u"Ann", u"Cid"}};
    for (int day = 0; day < 2; ++day) {
      query = reloaded(true);
      show(field(u"people.id"));
      // The original gives Bob's 2 and Cid's 3. Had the listed table been taken for the copy, both
      // rows would get Ann's 1.
      expected[0].push_back(u"2");
      expected[1].push_back(u"3");
      if (alias != std::u16string_view(u"boss")) continue;
      show(fieldOf(copy(), u"id"));
      // The copy is the boss, so its id is 1 in both rows.
      for (Texts& row : expected) row.push_back(u"1");
    }
    EXPECT_EQ(rows(), expected);
  }
}

}  // namespace
}  // namespace tv
