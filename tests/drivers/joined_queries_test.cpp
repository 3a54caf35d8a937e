// Queries made at random over two connections, whose rows must be those of the source's own joins.

#include <tvplatform/text.h>

#include <algorithm>
#include <random>

#include "core/getters.h"
#include "core/variants.h"
#include "drivers/source_under_test.h"
#include "query/cqe_query_info.h"
#include "session/cqe_session.h"

namespace tv {
namespace {

using Rows = std::vector<std::vector<std::u16string>>;

constexpr std::size_t tableCount = 4;
constexpr std::size_t columnCount = 3;
// Texts in two letter cases, or with a blank at their end: the same text for the engine, but not for most sources.
const std::vector<std::u16string> someValues[columnCount] = {
    {u"1", u"2", u"3", u"4", u"NULL"},
    {u"'a'", u"'A'", u"'a '", u"'b'", u"'C'", u"'Ö'", u"'ö'", u"''", u"NULL"},
    {u"'2026-01-31'", u"'2026-02-01'", u"'1899-12-30'", u"NULL"}};
// In the order of the columns in makeTable and of someValues, because fillTables gives its values
// by position, without naming columns.
const std::u16string columnNames[columnCount] = {u"n", u"x", u"d"};

// Hosts don't see blanks at the end.
std::u16string textOf(const VARIANT& value) {
  // A missing value becomes "-" and so stays apart from the empty text. 'a ' and 'a' come out the
  // same, whichever side they were read from.
  return value.vt == VT_EMPTY ? u"-" : std::u16string(trimRight(VariantToString(value)));
}

// The helpers build one query twice, as objects in query and as text in command, so that the rows
// of both can be compared. Both connections lead to the same source, which can therefore run the
// whole command by itself, while the engine has to bring together tables that sides puts on
// different connections. Random choices come from one generator, so an added or dropped draw
// changes those after it, up to the next seed.
struct JoinedQueries : SourceUnderTest {
  JoinedQueries() {
    for (std::size_t i = 0; i < tableCount; ++i) makeTable(tableName(i), u"n INTEGER, x VARCHAR(10), d DATE");
    for (auto& connection : connections) {
      session->CreateConnection(connection.put());
      connection->put_DatabaseDLL(Bstr(u"tvdb_odbc.dll").get());
      connection->put_ConnectionString(Bstr(connectionString()).get());
      EXPECT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
    }
  }

  int number(int first, int last) { return std::uniform_int_distribution(first, last)(random); }
  template <class T>
  const T& pick(const std::vector<T>& values) {
    // The list mustn't be empty, as the range would then end at -1, before its start. The result
    // refers into the list, so one picked from a list in braces has to be used or copied within
    // the same expression.
    return values[static_cast<std::size_t>(number(0, static_cast<int>(values.size()) - 1))];
  }
  static std::u16string tableName(std::size_t table) { return u"joined" + fromUtf8(std::to_string(table)); }
  static std::u16string columnName(std::size_t table, std::size_t column) {
    return tableName(table) + u"." + columnNames[column];
  }
  // Looks the field up anew through the connection that sides names, which therefore has to be set
  // before. With mayRefresh one call in twenty refreshes that connection's tables first; without
  // it that number isn't drawn at all.
  ComPtr<IQEField> field(std::size_t table, std::size_t column) {
    ComPtr<IQETable> found;
    ComPtr<IQEField> field;
    // From now on other objects stand for the same tables.
    if (mayRefresh && number(0, 19) == 0) ask(connections[sides[table]].get(), &IQEConnection::get_Tables)->Refresh();
    ask(connections[sides[table]].get(), &IQEConnection::get_Tables)->get_Item(Variant(tableName(table)), found.put());
    ask(found.get(), &IQETable::get_Fields)->get_Item(Variant(columnNames[column]), field.put());
    EXPECT_TRUE(field);
    return field;
  }

  void fillTables() {
    for (std::size_t i = 0; i < tableCount; ++i) {
      run(u"DELETE FROM " + tableName(i));
      std::u16string rows;
      for (int row = number(0, 20); row > 0; --row) {
        // Each row but the first also closes the one before it, and the last is closed in the
        // command: two rows give VALUES (1, 'a', NULL), (2, 'b', NULL). With no rows nothing is
        // inserted and the table stays empty.
        rows += rows.empty() ? u" VALUES (" : u"), (";
        for (std::size_t column = 0; column < columnCount; ++column)
          rows += (column ? u", " : u"") + pick(someValues[column]);
      }
      if (!rows.empty()) run(u"INSERT INTO " + tableName(i) + rows + u")");
    }
  }

  // Each adds the same thing to the query and to the command.
  void addTables(std::size_t count, bool areApart = false) {
    const auto fields = ask(query.get(), &IQEQueryInfo::get_RequiredFields);
    for (std::size_t table = 0; table < count; ++table) {
      sides[table] = areApart ? table % 2 : static_cast<std::size_t>(number(0, 1));
      for (std::size_t column = 0; column < columnCount; ++column) {
        fields->Add(field(table, column).get());
        // An empty command is what starts the SELECT, so callers clear it first.
        command += (command.empty() ? u"SELECT " : u", ") + columnName(table, column);
      }
    }
    // Only the first table is named here; every other one needs a call of addLink to get into the
    // command.
    command += u" FROM " + tableName(0);
  }
  // The table to must not be in the command yet, while from must be, since the text is appended as
  // a join of to. The arguments (0, 2, 1, true, true) add LEFT JOIN joined2 ON joined0.x =
  // joined2.x.
  void addLink(std::size_t from, std::size_t to, std::size_t column, bool isOuter, bool isEqual = false) {
    // Equality stands here twice, so half of the random links use it. With isEqual the first entry
    // is taken and no number is drawn.
    constexpr std::pair<QELinkOperatorEnum, const char16_t*> operators[] = {
        {QEEqualLink, u" = "}, {QEEqualLink, u" = "}, {QENotEqualLink, u" <> "}, {QELessThanOrEqualLink, u" <= "}};
    const auto& [linkOperator, comparison] = operators[isEqual ? 0 : number(0, 3)];
    ComPtr<IQELink> link;
    session->CreateLink(link.put());
    link->put_FromField(field(from, column).get());
    link->put_ToField(field(to, column).get());
    link->put_LinkOperator(linkOperator);
    link->put_JoinType(isOuter ? QELeftOuterJoin : QEInnerJoin);
    ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
    command += (isOuter ? u" LEFT JOIN " : u" JOIN ") + tableName(to) + u" ON " + columnName(from, column) +
               comparison + columnName(to, column);
  }
  void addCriteria(std::size_t tables) {
    // Drawn once for all conditions, so And and Or never meet in one command and it needs no
    // brackets.
    const bool isOr = number(0, 1) == 0;
    ComPtr<IQERangeInfoNode> all;
    for (int i = number(0, 2); i > 0; --i) {
      const auto table = static_cast<std::size_t>(number(0, static_cast<int>(tables) - 1));
      // What several sources decide together is tested by the engine, which orders texts in its own way.
      const auto column = static_cast<std::size_t>(number(0, isOr ? 0 : 1));
      // The query gets the bare text, even for a number, as in "3". Quotes are added to the
      // command alone, and there only for column x.
      const std::u16string value =
          column == 0 ? fromUtf8(std::to_string(number(1, 4))) : pick<std::u16string>({u"B", u"b"});
      const std::pair<QERangeOperatorEnum, const char16_t*> operators[] = {
          {QESelectIfLessThan, u" < "}, {QESelectIfNotLessThan, u" >= "}, {QESelectIfNotEqual, u" <> "}};
      const auto& [rangeOperator, comparison] = operators[number(0, 2)];
      ComPtr<IQERangeInfoNode> node;
      session->CreateRangeInfoNode(node.put());
      node->put_Field(field(table, column).get());
      node->put_Operator(rangeOperator);
      node->put_Value(Variant(value));
      command += (!all   ? u" WHERE "
                  : isOr ? u" OR "
                         : u" AND ") +
                 columnName(table, column) + comparison + (column == 0 ? value : u"'" + value + u"'");
      // The first node is the root that the later one is appended to. With no conditions it stays
      // null, and the query gets that null while the command has no WHERE.
      if (!all) all = node;
      else if (isOr) all->AppendORedCriteria(node.get());
      else all->AppendANDedCriteria(node.get());
    }
    query->put_RangeInfo(all.get());
  }

  // Lists and ranges of numbers and fields, joined by And and Or.
  Variant someValue() { return number(0, 1) == 0 ? Variant(number(1, 4)) : Variant(someNumberField().get()); }
  ComPtr<IQEField> someNumberField() { return field(static_cast<std::size_t>(number(0, 1)), 0); }
  // Either end is left open one time in four, and nothing keeps the start below the end, so ranges
  // such as 4 to 1, which hold no number, come up too.
  Variant someRange() {
    ComPtr<IQERangeValue> range;
    session->CreateRangeValue(range.put());
    range->put_StartValue(number(0, 3) == 0 ? Variant() : someValue());
    range->put_EndValue(number(0, 3) == 0 ? Variant() : someValue());
    range->put_StartInclusive(number(0, 1) == 0 ? VARIANT_TRUE : VARIANT_FALSE);
    range->put_EndInclusive(number(0, 1) == 0 ? VARIANT_TRUE : VARIANT_FALSE);
    return Variant(range.get());
  }
  Variant someList() {
    const auto count = static_cast<std::uint32_t>(number(1, 3));
    SafeArray list(VT_VARIANT, count);
    const ArrayAccess<VARIANT> elements(list.get());
    // detach gives the value up to the array, which frees its elements when it is destroyed; a
    // Variant that kept it would free it a second time.
    for (std::uint32_t i = 0; i < count; ++i) elements[i] = (number(0, 3) == 0 ? someRange() : someValue()).detach();
    return Variant(std::move(list), VT_VARIANT);
  }
  // A tree of conditions at most levels deep below its root. Each child is drawn with fewer levels
  // than its parent, which ends the recursion, and each inner node has at least one child. With
  // levels 2 there are at most 1 + 3 + 9 = 13 nodes.
  ComPtr<IQERangeInfoNode> someCriteria(int levels) {
    ComPtr<IQERangeInfoNode> node;
    session->CreateRangeInfoNode(node.put());
    if (levels == 0) {
      node->put_Field(someNumberField().get());
      node->put_Operator(number(0, 1) == 0 ? QESelectIfEqual : QESelectIfNotEqual);
      EXPECT_EQ(node->put_Value(number(0, 1) == 0 ? someList() : someRange()), S_OK);
      return node;
    }
    node->put_NodeType(number(0, 1) == 0 ? QERange_AndNode : QERange_OrNode);
    for (int i = number(1, 3); i > 0; --i)
      ask(node.get(), &IQERangeInfoNode::get_ChildNodes)->Add(someCriteria(number(0, levels - 1)).get());
    return node;
  }

  // Reads the first tables * columnsOfEach required fields in the order in which they were added,
  // so this has to be the order of the columns in the rows compared with. A failure gives a row
  // with a text that no table holds, and the comparison then shows it.
  Rows rowsOfEngine(std::size_t tables, std::size_t columnsOfEach = columnCount) {
    ComPtr<IQERowset> rowset;
    if (FAILED(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()))) return {{u"no rowset"}};
    const auto columns = ask(rowset.get(), &IQERowset::get_Columns);
    std::vector<ComPtr<IQERowsetColumn>> wanted;
    // Taken from the query and not looked up again, because after a refresh a lookup would give
    // other objects than those the query was made of.
    const auto required = itemsOf<IQEField>(ask(query.get(), &IQEQueryInfo::get_RequiredFields).get());
    for (std::size_t i = 0; i < tables * columnsOfEach; ++i) {
      const auto position = Variant(required[i].get());
      EXPECT_EQ(columns->get_Item(position, wanted.emplace_back().put()), S_OK);
    }
    Rows rows;
    // The loop relies on the opened rowset being on its first row. MoveNext past the last row
    // gives S_FALSE, which isn't a failure, so it is get_EOF that ends the loop.
    for (VARIANT_BOOL isAtEnd; rowset->get_EOF(&isAtEnd) == S_OK && !isAtEnd;) {
      for (rows.emplace_back(); const auto& column : wanted)
        rows.back().push_back(textOf(ask(column.get(), &IQERowsetColumn::get_Value)));
      if (FAILED(rowset->MoveNext())) return {{u"no next row"}};
    }
    return rows;
  }
  // Each row of the root with those of its child.
  Rows rowsOfTree() {
    ComPtr<IQERowset> root;
    if (FAILED(query->OpenRowset(QEOpenRowset_Default, root.put()))) return {{u"no rowset"}};
    const auto child = itemsOf<IQERowset>(ask(root.get(), &IQERowset::get_ChildRowsets).get()).at(0);
    const auto required = itemsOf<IQEField>(ask(query.get(), &IQEQueryInfo::get_RequiredFields).get());
    Rows rows;
    // Moving the root changes which rows the child has, so the child starts over each time. A root
    // row without child rows adds nothing, as in an inner join. Both loops share moved, but the
    // outer step sets it again before it is tested.
    for (HRESULT moved = root->MoveFirst(); moved == S_OK; moved = root->MoveNext()) {
      for (moved = child->MoveFirst(); moved == S_OK; moved = child->MoveNext()) {
        rows.emplace_back();
        for (const auto& field : required) {
          ComPtr<IQERowsetColumn> column;
          for (const auto& rowset : {root, child})
            if (!column) ask(rowset.get(), &IQERowset::get_Columns)->get_Item(Variant(field.get()), column.put());
          rows.back().push_back(textOf(ask(column.get(), &IQERowsetColumn::get_Value)));
        }
      }
    }
    return rows;
  }
  Rows rowsOfSource() {
    Rows texts;
    for (const Row& row : rows(command)) {
      texts.emplace_back();
      for (const Variant& value : row) texts.back().push_back(textOf(value));
    }
    return texts;
  }

  // The seed is fixed, so a failing query comes up again in the next run. Another standard library
  // may draw other numbers from it, as the distribution isn't laid down exactly.
  std::mt19937 random{7};
  ComPtr<CQESession> session = make<CQESession>();
  ComPtr<IQEConnection> connections[2];
  std::size_t sides[tableCount] = {};  // the connection of each table
  bool mayRefresh = true;
  ComPtr<IQEQueryInfo> query;
  // Appended to piece by piece, so addTables, addLink and addCriteria have to be called in this
  // order to give SELECT, JOIN and WHERE in theirs.
  std::u16string command;
};

TEST_F(JoinedQueries, GiveTheRowsOfTheSourcesOwnJoins) {
  int rowCount = 0;
  for (int i = 0; i < 300; ++i) {
    if (i % 20 == 0) fillTables();
    session->CreateQueryInfo(query.put());
    command.clear();
    const auto tables = static_cast<std::size_t>(number(2, tableCount));
    addTables(tables);
    // Each table is linked to one of those before it, so the links form a tree: table 3 may hang
    // on 0, 1 or 2. One link in three is outer.
    for (std::size_t table = 1; table < tables; ++table)
      addLink(static_cast<std::size_t>(number(0, static_cast<int>(table) - 1)), table,
              static_cast<std::size_t>(number(0, columnCount - 1)), number(0, 2) == 0);
    addCriteria(tables);

    Rows joined = rowsOfEngine(tables);
    Rows expected = rowsOfSource();
    std::ranges::sort(joined);
    std::ranges::sort(expected);
    ASSERT_EQ(joined, expected) << "query " << i << ": " << toUtf8(command) << " on " << sides[0] << sides[1]
                                << sides[2] << sides[3];
    rowCount += static_cast<int>(expected.size());
  }
  // Keeps the test from passing on empty results: the queries must give more than ten rows on
  // average.
  EXPECT_GT(rowCount, 3000);
}

// Beside a field without a value neither a condition holds nor its negation.
TEST_F(JoinedQueries, SelectTheRowsThatOneSourceSelects) {
  mayRefresh = false;  // a condition on two objects of one table joins the table with itself
  std::size_t rowCount = 0;
  for (unsigned i = 0; i < 300; ++i) {
    if (i % 30 == 0) fillTables();
    Rows selected[2];
    for (const std::size_t otherSide : {0, 1}) {
      // Both rounds start from the same seed, so they draw the same link and conditions and differ
      // only in where the second table lies. The tables were filled before, so the data are the
      // same too.
      random.seed(i);
      sides[0] = 0;
      sides[1] = otherSide;
      session->CreateQueryInfo(query.put());
      for (const std::size_t table : {0, 1})
        ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field(table, 0).get());
      addLink(0, 1, 2, number(0, 1) == 0, true);
      query->put_RangeInfo(someCriteria(number(0, 2)).get());
      selected[otherSide] = rowsOfEngine(2, 1);
      std::ranges::sort(selected[otherSide]);
    }
    ASSERT_EQ(selected[1], selected[0]) << "query " << i;
    rowCount += selected[0].size();
  }
  EXPECT_GT(rowCount, 2000);
}

// As the engine gives them to a host that walks through the tree of rowsets and has each row's others looked up alone:
// whatever kinds of values are linked, and whatever the second table's formula depends on.
TEST_F(JoinedQueries, GiveTheRowsOfEachLookUp) {
  const std::u16string types = u"k INTEGER, n INTEGER, m DECIMAL(10, 2), f DOUBLE PRECISION, x VARCHAR(30), d DATE";
  const std::vector<std::u16string> columns{u"n", u"m", u"f", u"x", u"d"};
  const std::vector<std::u16string> someOfEach[] = {
      {u"1", u"2", u"3", u"-4", u"NULL"},
      {u"1", u"2.5", u"3", u"0.1", u"NULL"},
      {u"1", u"2.5", u"3", u"0.1", u"NULL"},
      {u"'1'", u"'2.5'", u"'2.50'", u"' 3'", u"'3 '", u"'03'", u"'a'", u"'A'", u"'1e10'", u"''", u"'2026-01-31'",
       u"'2026/01/31 00:00:00'", u"NULL"},
      {u"'2026-01-31'", u"'2026-02-01'", u"NULL"}};
  // The two with OVER need the whole table. The row with k 5 is number 6 by ROW_NUMBER, but would
  // be number 1 if the table were cut down to that row before the formula is computed.
  const std::vector<std::u16string> formulas{u"n * 2",
                                             u"UPPER(x)",
                                             u"COALESCE(x, 'none')",
                                             u"SUM(n) OVER ()",
                                             u"ROW_NUMBER() OVER (ORDER BY k)",
                                             u"CASE WHEN n IN (1, 2) THEN m END"};
  std::size_t rowCount = 0;
  for (int i = 0; i < 400; ++i) {
    // The condition on i has the tables filled again for every fortieth query only. Before the
    // first query they are also made anew, with more columns than the fixture gave them.
    for (std::size_t table = 0; table < 2 && i % 40 == 0; ++table) {
      if (i == 0) run(u"DROP TABLE " + tableName(table));
      if (i == 0) run(u"CREATE TABLE " + tableName(table) + u" (" + types + u")");
      run(u"DELETE FROM " + tableName(table));
      for (int row = 0; row < 40; ++row) {
        // The row number goes into k, from 0 to 39, so two values of k tell exactly which rows
        // were joined.
        std::u16string values = toText(std::int64_t{row});
        for (const auto& some : someOfEach) values += u", " + pick(some);
        run(u"INSERT INTO " + tableName(table) + u" VALUES (" + values + u")");
      }
    }
    session->CreateQueryInfo(query.put());
    const auto fieldOf = [&](std::size_t table, const std::u16string& name) {
      ComPtr<IQETable> found;
      ComPtr<IQEField> field;
      ask(connections[table].get(), &IQEConnection::get_Tables)->get_Item(Variant(tableName(table)), found.put());
      ask(found.get(), &IQETable::get_Fields)->get_Item(Variant(name), field.put());
      return field;
    };
    const std::u16string from = pick(columns), to = pick(columns), formula = pick(formulas);
    if ((from == u"d") != (to == u"d") && from != u"x" && to != u"x") continue;  // no source compares these
    ComPtr<IQELink> link;
    session->CreateLink(link.put());
    link->put_FromField(fieldOf(0, from).get());
    ComPtr<IQEExpressionField> computed;
    ASSERT_EQ(connections[1]->CreateExpressionField(Bstr(formula).get(), Bstr(u"computed").get(), QEUnknownValue, 0, 0,
                                                    0, computed.put()),
              S_OK);
    const bool linksFormula = number(0, 5) == 0;
    link->put_ToField(linksFormula ? computed.get() : fieldOf(1, to).get());
    ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
    const auto fields = ask(query.get(), &IQEQueryInfo::get_RequiredFields);
    fields->Add(fieldOf(0, u"k").get());
    fields->Add(fieldOf(1, u"k").get());
    if (number(0, 3) > 0) fields->Add(computed.get());

    // Only the product counts here: one table of two or three fields, the third being the formula
    // if it was added.
    Rows joined = rowsOfEngine(1, static_cast<std::size_t>(ask(fields.get(), &IQEFields::get_Count)));
    Rows expected = rowsOfTree();
    std::ranges::sort(joined);
    std::ranges::sort(expected);
    ASSERT_EQ(joined, expected) << "query " << i << ": "
                                << toUtf8(from + u" = " + (linksFormula ? formula : to) + u" with " + formula);
    rowCount += expected.size();
  }
  EXPECT_GT(rowCount, 10'000);
}

// In whatever places the tables lie, and whichever of them the order needs.
TEST_F(JoinedQueries, AreSortedWithoutDoublesAndCutAsOne) {
  if (isPostgres()) GTEST_SKIP() << "has nulls behind all values";
  for (int i = 0; i < 200; ++i) {
    if (i % 20 == 0) fillTables();
    session->CreateQueryInfo(query.put());
    const auto tables = static_cast<std::size_t>(number(2, 3));
    const bool isDistinct = number(0, 1) == 0;
    query->put_SelectDistinctRecords(isDistinct ? VARIANT_TRUE : VARIANT_FALSE);
    std::vector<std::size_t> order;
    for (std::size_t table = 0; table < tables; ++table) {
      sides[table] = static_cast<std::size_t>(number(0, 1));
      ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field(table, 0).get());
      // The first table starts the command afresh, the others append to it.
      command = (table == 0 ? (isDistinct ? u"SELECT DISTINCT " : u"SELECT ") : command + u", ") + columnName(table, 0);
      order.push_back(table);
    }
    command += u" FROM " + tableName(0);
    for (std::size_t table = 1; table < tables; ++table) addLink(table - 1, table, 2, number(0, 1) == 0, true);

    // Every field shown is also sorted by, so rows that tie are alike and a limit can't choose
    // between different ones. With the order 2, 0, 1 the command has ORDER BY joined2.n,
    // joined0.n, joined1.n, with DESC where drawn.
    std::ranges::shuffle(order, random);
    for (const std::size_t table : order) {
      const bool isAscending = number(0, 1) == 0;
      ask(query.get(), &IQEQueryInfo::get_SortFields)
          ->Add(field(table, 0).get(), isAscending ? VARIANT_TRUE : VARIANT_FALSE);
      command +=
          (table == order.front() ? u" ORDER BY " : u", ") + columnName(table, 0) + (isAscending ? u"" : u" DESC");
    }
    if (const int maximum = number(0, 5); maximum > 0) {
      ask(query.get(), &IQEQueryInfo::get_QueryOptions)->put_MaxRecordsToRead(static_cast<std::uint32_t>(maximum));
      command += u" LIMIT " + toText(std::int64_t{maximum});
    }
    // Compared as they come, because the order itself is wanted; so the source has to put nulls
    // where the engine does.
    ASSERT_EQ(rowsOfEngine(tables, 1), rowsOfSource())
        << "query " << i << ": " << toUtf8(command) << " on " << sides[0] << sides[1] << sides[2];
  }
}

// A source's rows count though only its condition is wanted of them.
TEST_F(JoinedQueries, ReadRowsOfWhichNothingIsShown) {
  run(u"INSERT INTO " + tableName(0) + u" (n) VALUES (1), (2)");
  run(u"INSERT INTO " + tableName(1) + u" (n) VALUES (3), (3), (4)");
  session->CreateQueryInfo(query.put());
  sides[0] = 0;
  sides[1] = 1;
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field(0, 0).get());
  ComPtr<IQERangeInfoNode> condition;
  session->CreateRangeInfoNode(condition.put());
  condition->put_Field(field(1, 0).get());
  condition->put_Operator(QESelectIfEqual);
  condition->put_Value(Variant(3));
  query->put_RangeInfo(condition.get());
  ComPtr<IQERowset> rowset;
  ASSERT_EQ(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()), S_OK);
  int rowCount = 0;
  while (rowCount < 9 && ask(rowset.get(), &IQERowset::get_EOF, VARIANT_TRUE) == VARIANT_FALSE) {
    ++rowCount;
    rowset->MoveNext();
  }
  // Nothing links the tables, so both rows of the first meet both threes of the second: 2 * 2 = 4.
  // The row with 4 is left out by the condition.
  EXPECT_EQ(rowCount, 4);
}

TEST_F(JoinedQueries, SortAndCutWhatCommandsGive) {
  run(u"INSERT INTO joined0 VALUES (1, 'a', NULL), (3, 'b', NULL), (2, 'c', NULL), (3, 'd', NULL)");
  ComPtr<IQERowset> command;
  // One of the threes is 3.00.
  const Variant text(u"SELECT CASE x WHEN 'd' THEN 3.00 ELSE n END AS n, x FROM joined0");
  ASSERT_EQ(connections[0]->OpenRowset(text, QEOpenRowset_CommandTextType, Variant(), command.put()), S_OK);
  const auto table = ask(command.get(), &IQERowset::BuildTableForRowset);
  ComPtr<IQEField> field;
  ASSERT_EQ(ask(table.get(), &IQETable::get_Fields)->get_Item(Variant(u"n"), field.put()), S_OK);
  session->CreateQueryInfo(query.put());
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
  ask(query.get(), &IQEQueryInfo::get_SortFields)->Add(field.get(), VARIANT_FALSE);
  // In falling order the rows have 3, 3.00, 2 and 1. Without doubles that is 3, 2, 1, and cut to
  // two it is 3, 2. A cut made first would leave only 3.
  ask(query.get(), &IQEQueryInfo::get_QueryOptions)->put_MaxRecordsToRead(2);
  query->put_SelectDistinctRecords(VARIANT_TRUE);
  ComPtr<IQERowset> rowset;
  ASSERT_EQ(query->OpenRowset(QEOpenRowset_Default, rowset.put()), S_OK);
  ComPtr<IQERowsetColumn> column;
  ASSERT_EQ(ask(rowset.get(), &IQERowset::get_Columns)->get_Item(Variant(field.get()), column.put()), S_OK);
  EXPECT_EQ(textOf(ask(column.get(), &IQERowsetColumn::get_Value)), u"3");
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(textOf(ask(column.get(), &IQERowsetColumn::get_Value)), u"2");
  EXPECT_EQ(rowset->MoveNext(), S_FALSE);
}

// So many that their keys are looked up in blocks, and then among all rows.
TEST_F(JoinedQueries, GiveTheSameRowsWhereThereAreMany) {
  constexpr int rowCount = 20'000;
  for (const bool ignoresCase : {false, true}) {
    if (ignoresCase && !isSqlite()) break;  // whose columns say it in this way
    for (std::size_t table = 0; table < 2; ++table) {
      run(u"DROP TABLE " + tableName(table));
      // NOCASE takes only the letters A to Z as equal in both cases, so 'Name5' meets 'NAME5', but
      // 'Näm5' doesn't meet 'NÄm5'.
      run(u"CREATE TABLE " + tableName(table) + u" (n INTEGER, x VARCHAR(10)" +
          (ignoresCase ? u" COLLATE NOCASE" : u"") + u", d DATE)");
      std::u16string rows;
      for (int row = 0; row < rowCount; ++row) {
        // The quotes are part of the pieces: 'Name, then 17, then a blank and the closing quote
        // give 'Name17 '. One text in three has the blank.
        const std::u16string text = pick<std::u16string>({u"'Name", u"'NAME", u"'N\u00E4m", u"'N\u00C4m", u"'Nam"}) +
                                    toText(std::int64_t{number(0, rowCount / 4)}) +
                                    pick<std::u16string>({u"'", u"'", u" '"});
        rows +=
            (rows.empty() ? u" VALUES (" : u"), (") + toText(std::int64_t{number(0, 100)}) + u", " + text + u", NULL";
        // Rows are sent a thousand at a time and only then, so rowCount has to be a multiple of
        // 1000; with another number the last rows would be left out.
        if (row % 1000 != 999) continue;
        run(u"INSERT INTO " + tableName(table) + rows + u")");
        rows.clear();
      }
    }
    for (const bool isOuter : {false, true}) {
      session->CreateQueryInfo(query.put());
      command.clear();
      addTables(2, true);
      addLink(0, 1, 1, isOuter, true);
      Rows joined = rowsOfEngine(2);
      Rows expected = rowsOfSource();
      std::ranges::sort(joined);
      std::ranges::sort(expected);
      EXPECT_GT(expected.size(), std::size_t{rowCount} / 4);
      EXPECT_TRUE(joined == expected) << joined.size() << " rows in place of " << expected.size();
    }
  }
}

}  // namespace
}  // namespace tv
