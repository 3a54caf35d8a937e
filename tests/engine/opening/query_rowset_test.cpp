/*
 * Tests the rowsets of queries whose tables are each on a connection of their own, so that the
 * engine has to bring their rows together: as a tree of child rowsets, or as flat rows with the
 * composite option. A test adds fields with require() and links with link() to the shared info,
 * then open() puts the result into rowset. What is added stays, so tests that loop over different
 * queries start each round with a new info.
 */
#include <tvplatform/text.h>

#include "engine/opening/opening_fixture.h"

namespace tv {
namespace {

using Rows = std::vector<Texts>;

// Each table is on a connection of its own.
struct QueryRowsets : OpeningTest {
  QueryRowsets() {
    const auto row = [](std::int32_t key, std::int32_t value) {
      return std::vector<Variant>{Variant(key), Variant(value)};
    };
    const auto columns = [](const char16_t* key, const char16_t* value) {
      return std::vector<Script::Column>{{key, QEInt32sValue}, {value, QEInt32sValue}};
    };
    // Key 1 has two rows in Child, key 2 has one and key 3 none, so Root joined with Child gives
    // three rows. Adopted has a row for key 3 alone.
    driver->tables = {{u"Root", columns(u"r", u"a"), {row(1, 10), row(2, 20), row(3, 30)}},
                      {u"Child", columns(u"r", u"c"), {row(1, 100), row(1, 101), row(2, 102)}},
                      {u"Adopted", columns(u"r", u"c"), {row(3, 103)}},
                      {u"Grandchild", columns(u"c", u"g"), {row(100, 7), row(102, 8)}},
                      {u"Sibling", columns(u"r", u"s"), {row(1, 5), row(2, 6)}},
                      {u"None", columns(u"r", u"n")}};
    driver->matches = false;
  }

  // The first call for a table opens its connection, and later ones find it in connections. Two
  // fields of one table thus share a connection, and the query sees them as fields of one table.
  ComPtr<IQEField> field(const char16_t* tableName, const char16_t* name) {
    ComPtr<IQEConnection>& itsConnection = connections[tableName];
    if (!itsConnection) {
      itsConnection = secondConnection();
      EXPECT_EQ(itsConnection->Open(QEOpenConnection_Default), S_OK);
    }
    const auto table = item<IQETable>(ask(itsConnection.get(), &IQEConnection::get_Tables), Variant(tableName));
    return item<IQEField>(ask(table.get(), &IQETable::get_Fields), Variant(name));
  }
  void link(const ComPtr<IQEField>& from, const ComPtr<IQEField>& to) {
    ComPtr<IQELink> link;
    EXPECT_EQ(session->CreateLink(link.put()), S_OK);
    link->put_FromField(from.get());
    link->put_ToField(to.get());
    EXPECT_EQ(info->parts().links->Add(link.get()), S_OK);
  }
  HRESULT open(QEOpenRowsetOptionEnum options = QEOpenRowset_Default) {
    rowset.reset();
    return info->OpenRowset(options, rowset.put());
  }
  // A single command comes as a string and several as an array. Both become a list here.
  std::vector<std::u16string> commands() {
    Variant commands;
    EXPECT_EQ(info->BuildCommands(VARIANT_FALSE, &commands), S_OK);
    if (VariantIsString(commands)) return {VariantToString(commands)};
    std::vector<std::u16string> texts;
    const SafeArrayElements elements(VariantGetArray(commands));
    for (const VARIANT& element : elements) texts.push_back(VariantToString(element));
    return texts;
  }

  std::map<std::u16string, ComPtr<IQEConnection>> connections;
};

TEST_F(QueryRowsets, ComeAsATreeOrFlat) {
  require({field(u"Root", u"a"), field(u"Child", u"c")});
  link(field(u"Root", u"r"), field(u"Child", u"r"));
  ASSERT_EQ(open(), S_OK);
  // In the tree the rows of Root stay as they are, and those of Child are in a rowset below.
  const auto children = ask(rowset.get(), &IQERowset::get_ChildRowsets);
  ASSERT_EQ(ask(children.get(), &IQERowsets::get_Count), 1);
  EXPECT_EQ(currentRow(rowset.get())[0], u"10");

  ASSERT_EQ(open(QEOpenRowset_CreateComposite), S_OK);
  EXPECT_EQ(ask(ask(rowset.get(), &IQERowset::get_ChildRowsets).get(), &IQERowsets::get_Count), 0);
  Rows rows = remainingRows(rowset.get());
  // Flat rows can hold the linked keys too. Only the values of c have three digits, so this cuts a
  // row down to a and c wherever c stands. Root's 30 is missing below, as key 3 has no row in
  // Child.
  for (Texts& row : rows) row = {row[0], *std::ranges::find_if(row, [](const auto& text) { return text.size() == 3; })};
  EXPECT_EQ(rows, (Rows{{u"10", u"100"}, {u"10", u"101"}, {u"20", u"102"}}));
}

TEST_F(QueryRowsets, ComeWholeHoweverLateTheFirstTableOpens) {
  require({field(u"Root", u"a"), field(u"Child", u"c")});
  link(field(u"Root", u"r"), field(u"Child", u"r"));
  int pending = 0;
  driver->onQuery = [&](const DriverQuery& query) {
    // Only queries that were asked to run asynchronously are held up. The others are through at
    // once.
    driver->pendingExecutions = query.options->asynchronous ? pending : 0;
  };
  constexpr auto options =
      static_cast<QEOpenRowsetOptionEnum>(QEOpenRowset_CreateComposite | QEOpenRowset_Asynchronous);
  for (const bool isSorted : {false, true}) {
    // Sorts by a field of the second table. The sort field stays in the query for the whole second
    // round.
    if (isSorted) info->parts().sortFields->Add(field(u"Child", u"c").get(), VARIANT_FALSE);
    for (pending = 0; pending < 6; ++pending) {
      ASSERT_EQ(open(options), S_OK);
      int states = 0;
      while (ask(rowset.get(), &IQERowset::get_State) == QERowsetOpening) ++states;
      // With 3 executions pending, the state may be Opening at most three times. Being late must
      // not make the rowset hang.
      EXPECT_LE(states, pending);
      EXPECT_EQ(remainingRows(rowset.get()).size(), 3u) << pending << (isSorted ? " times, sorted" : " times");
    }
  }
}

// As the rows of a source that tests no keys, where other records don't decide on what it computes.
TEST_F(QueryRowsets, ReadTheSecondTableOnceForAllRowsOfTheFirst) {
  constexpr std::int32_t count = 100;
  // Both tables get the same rows, with each key once, so the join has 100 rows.
  Script::Table many{u"Many", {{u"r", QEInt32sValue}, {u"f", QEInt32sValue}}, {}};
  for (std::int32_t i = 0; i < count; ++i) many.rows.push_back({Variant(i), Variant(i)});
  driver->tables.push_back(many);
  many.name = u"Others";
  driver->tables.push_back(many);
  std::ptrdiff_t reads = 0;
  driver->onRead = [&](std::uint32_t, bool) { ++reads; };
  for (const bool canSelect : {false, true}) {  // also where it doesn't, though it says so
    driver->info[DbInfo_CanPushDownSelection] = canSelect;
    // The connections opened so far know the former ability, so new ones have to be made.
    connections.clear();
    // r * 2 needs nothing but its own row. The sum goes over all rows that are read, and RANDOM()
    // differs each time, so neither can be taken from one reading for all keys.
    for (const char16_t* formula : {u"", u"r * 2", u"SUM(r) OVER ()", u"RANDOM()"}) {
      const std::u16string_view text = formula;
      info = make<CQEQueryInfo>(session->sessionLink());
      // This has to come before the expression field is made, as field() is what puts the
      // connection of Others into the map.
      link(field(u"Many", u"r"), field(u"Others", u"r"));
      require({field(u"Many", u"r"), field(u"Others", u"r")});
      ComPtr<IQEExpressionField> computed;
      if (!text.empty()) {
        connections[u"Others"]->CreateExpressionField(Bstr(text).get(), Bstr(u"f").get(), QEInt32sValue, 4, 0, 0,
                                                      computed.put());
        require({computed});
      }
      reads = 0;
      ASSERT_EQ(open(QEOpenRowset_CreateComposite), S_OK);
      EXPECT_EQ(remainingRows(rowset.get()).size(), std::size_t{count}) << toUtf8(text);
      if (canSelect) continue;
      // The bound is 1,000 reads. Reading 100 rows again for each of 100 keys would take some
      // 10,000, so it tells one reading of the second table from many.
      EXPECT_EQ(reads < 10 * count, text.empty() || text == u"r * 2") << toUtf8(text);
    }
  }
}

TEST_F(QueryRowsets, ComeAtOnceHoweverSlowlyTheFirstTableIsRead) {
  Script::Table slow{u"Slow", {{u"r", QEInt32sValue}}, {}};
  for (std::int32_t i = 0; i < 10'000; ++i) slow.rows.push_back({Variant(i)});
  driver->tables.push_back(std::move(slow));
  int reads = 0;
  driver->onRead = [&](std::uint32_t, bool) {
    ++reads;
    // At this pace, reading all of Slow would take at least ten seconds.
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  };
  driver->info[DbInfo_CanPushDownSelection] = 1;
  const auto itsConnection = secondConnection();
  ASSERT_EQ(itsConnection->Open(QEOpenConnection_Default), S_OK);
  ComPtr<IQETable> lookedUp;  // for the keys of many rows at once
  const Bstr name(u"Adopted");
  itsConnection->MakeTable(name.get(), nullptr, name.get(), nullptr, QETableType_BaseTable, VARIANT_TRUE,
                           lookedUp.put());
  require({field(u"Slow", u"r"), makeField(lookedUp, u"c")});
  link(field(u"Slow", u"r"), makeField(lookedUp, u"r"));
  ASSERT_EQ(open(QEOpenRowset_CreateComposite), S_OK);
  // Adopted has key 3 alone, which is the fourth row of Slow, so a first joined row can be found
  // early.
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  // Reading the first table to its end would take 10,000 reads. Fewer than 1,000 show that the
  // keys are looked up in portions.
  EXPECT_LT(reads, 1'000);
}

// Its rows would be missing.
TEST_F(QueryRowsets, FailWhenAnotherTableOpensLate) {
  const auto itsConnection = secondConnection();
  ASSERT_EQ(itsConnection->Open(QEOpenConnection_Default), S_OK);
  // The ways of reading the second table may differ with its type and with whether it can be
  // linked, and each has to notice that its rows aren't there yet.
  for (const auto& [type, isLinkable] : {std::pair(QETableType_BaseTable, VARIANT_FALSE),
                                         {QETableType_BaseTable, VARIANT_TRUE},
                                         {QETableType_StoredProc, VARIANT_FALSE}}) {
    ComPtr<IQETable> table;
    const Bstr name(u"Child");
    itsConnection->MakeTable(name.get(), nullptr, name.get(), nullptr, type, isLinkable, table.put());
    info = make<CQEQueryInfo>(session->sessionLink());
    require({field(u"Root", u"a"), makeField(table, u"c")});
    link(field(u"Root", u"r"), makeField(table, u"r"));
    // The handler of the round before would hold up Child again, and this opening is the one that
    // has to work.
    driver->onQuery = nullptr;
    driver->pendingExecutions = 0;
    ASSERT_EQ(open(QEOpenRowset_CreateComposite), S_OK);
    EXPECT_EQ(remainingRows(rowset.get()).size(), 3u);
    driver->onQuery = [&](const DriverQuery& query) {
      // One execution is pending for Child and none for Root, so it is the second table that is
      // late.
      driver->pendingExecutions = textOf(query.definition->tables[0]->name) == u"Child";
    };
    EXPECT_EQ(open(QEOpenRowset_CreateComposite), E_FAIL);
    EXPECT_EQ(errorText(), u"Rows can't be joined while their source is still executing the query. Try again later.");
  }
}

TEST_F(QueryRowsets, MayBeEmpty) {
  require({field(u"None", u"n")});
  for (const QEOpenRowsetOptionEnum options : {QEOpenRowset_Default, QEOpenRowset_CreateComposite}) {
    ASSERT_EQ(open(options), S_OK);
    EXPECT_EQ(remainingRows(rowset.get()), Rows{});
  }
  EXPECT_FALSE(info->parts().caseSensitiveStringData);
  ASSERT_EQ(open(QEOpenRowset_CaseSensitiveStringData), S_OK);
  // The option is written into the query itself and can be read there after the opening.
  EXPECT_TRUE(info->parts().caseSensitiveStringData);
  EXPECT_EQ(info->OpenRowset(QEOpenRowset_Default, nullptr), E_POINTER);
}

TEST_F(QueryRowsets, CloseWhenPartsOfThemHaveNeverOpened) {
  require({field(u"None", u"n"), field(u"Child", u"c")});
  // None has no rows, so there is no key to look up and Child has no reason to be opened. Closing
  // has to cope with a part that isn't there.
  link(field(u"None", u"r"), field(u"Child", u"r"));
  for (const QEOpenRowsetOptionEnum options : {QEOpenRowset_Default, QEOpenRowset_CreateComposite}) {
    ASSERT_EQ(open(options), S_OK);
    EXPECT_EQ(rowset->Close(), S_OK);
  }
  // Then it tells why.
  driver->failures.insert({"execution", DriverError(1000, u"Out of order.")});
  // Which failure it is stays open. What counts is that the driver's own message gets through.
  EXPECT_TRUE(FAILED(open(QEOpenRowset_CreateComposite)));
  EXPECT_EQ(errorText(), u"Out of order.");
}

TEST_F(QueryRowsets, ReadTablesWithCommands) {
  const auto table = makeTable(u"Command", QETableType_RowsetTable);
  // The command is nothing but a reference, so the value of p decides which table is read: Child
  // by default.
  table->put_RowsetCommandText(Bstr(u"{?p}").get());
  ComPtr<IQEParameter> parameter;
  table->MakeParameter(Bstr(u"p").get(), nullptr, QEInputParameter, QEStringValue, 9, 0, VARIANT_TRUE, VARIANT_FALSE,
                       VARIANT_FALSE, Variant(u"Child"), parameter.put());
  QEChangeTypeEnum changes[4];
  // Runs the command with its default to find the columns. Without them there would be no field c
  // to require.
  ASSERT_EQ(table->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  require({item<IQEField>(ask(table.get(), &IQETable::get_Fields), Variant(u"c"))});
  // The command is shown as it was written, with its reference still in it.
  EXPECT_EQ(commands(), Texts{u"{?p}"});
  ASSERT_EQ(open(), S_OK);
  EXPECT_EQ(remainingRows(rowset.get()).size(), 3u);
  // The value in the query wins over the default, so the one row of Adopted comes instead of the
  // three of Child.
  ASSERT_EQ(info->parts().parameterInputValues->Add(parameter.get(), Variant(u"Adopted")), S_OK);
  // Forgets the calls of the first opening, so that the count below is that of the second, which
  // must run its command once.
  driver->forgetCalls();
  ASSERT_EQ(open(), S_OK);
  EXPECT_EQ(remainingRows(rowset.get()).size(), 1u);
  EXPECT_EQ(driver->countCalls("DbExecuteQueryEx"), 1);
}

TEST_F(QueryRowsets, ShowTheirCommands) {
  Variant none;
  // Nothing is required yet, so there is no command to build, and the result stays empty.
  EXPECT_EQ(info->BuildCommands(VARIANT_FALSE, &none), E_FAIL);
  EXPECT_EQ(none.vt, VT_EMPTY);

  require({field(u"Root", u"a")});
  EXPECT_EQ(commands(), Texts{u"Root"});
  require({field(u"Child", u"c"), field(u"Grandchild", u"g"), field(u"Sibling", u"s")});
  link(field(u"Root", u"r"), field(u"Child", u"r"));
  link(field(u"Child", u"c"), field(u"Grandchild", u"c"));
  link(field(u"Root", u"r"), field(u"Sibling", u"r"));
  // A parent comes before its children, and a child's own children before the next child:
  // Grandchild, below Child, precedes Sibling.
  EXPECT_EQ(commands(), (Texts{u"Root", u"Child", u"Grandchild", u"Sibling"}));

  driver->failures.insert({"DbBuildCommand", DriverError(DbErr_NotImplemented, u"")});
  // A driver that can't build commands is no failure: each of the four tables gets an empty text.
  EXPECT_EQ(commands(), Texts(4));
  // Other errors do fail the call, and no part of the list is given out.
  driver->failures.find("DbBuildCommand")->second = DriverError(DbErr_OutOfMemory, u"No.");
  EXPECT_EQ(info->BuildCommands(VARIANT_TRUE, &none), E_OUTOFMEMORY);
  EXPECT_EQ(none.vt, VT_EMPTY);
}

TEST_F(QueryRowsets, SayThatTheDriverHadNotEnoughMemory) {
  require({field(u"Root", u"a")});
  driver->onCall = [](std::string_view entryPoint) {
    // What the entry point throws has to end up as a result and a message, and not pass through to
    // the caller.
    if (entryPoint == "DbExecuteQueryEx") throw std::bad_alloc();
  };
  EXPECT_EQ(open(), E_OUTOFMEMORY);
  EXPECT_EQ(errorText(), u"There is not enough memory for this operation.");
}

TEST_F(QueryRowsets, SayThatTheDriverIsMissing) {
  const auto withoutDriver = newConnection();
  ComPtr<IQETable> table;
  // A table can be made without a driver. The lack of one shows when the commands are built.
  withoutDriver->MakeTable(Bstr(u"T").get(), nullptr, Bstr(u"T").get(), nullptr, QETableType_BaseTable, VARIANT_TRUE,
                           table.put());
  require({makeField(table, u"f")});
  Variant none;
  EXPECT_EQ(info->BuildCommands(VARIANT_FALSE, &none), E_UNEXPECTED);
  EXPECT_EQ(errorText(), u"No database DLL has been specified.");
  withoutDriver->put_DatabaseDLL(Bstr(u"absent").get());
  EXPECT_TRUE(FAILED(info->BuildCommands(VARIANT_FALSE, &none)));
  // The name absent has become that of a file, with a prefix and an ending.
  EXPECT_EQ(errorText(), u"The database DLL 'tvdb_absent.dll' could not be loaded.");
}

}  // namespace
}  // namespace tv
