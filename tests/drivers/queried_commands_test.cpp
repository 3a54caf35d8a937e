// The rows that hosts get of commands and procedures.

#include <functional>

#include "drivers/queried_rows.h"

namespace tv {
namespace {

// What the engine itself does with them decides on whether they are counted and can be gone back to.
TEST_F(QueriedRows, OfACommandAreCountedAndScroll) {
  makeTable(u"arranged", u"x INTEGER");
  // The 2 stands twice so that each case keeps at least two rows: 3 for all and sorted, 2 for
  // selected (2 and 2), limited and distinct (1 and 2).
  run(u"INSERT INTO arranged VALUES (1), (2), (2)");
  const auto x = fieldsOfCommand(u"SELECT x FROM arranged").at(0);
  // The cases differ in what they lose. A condition takes away only the count, while sorting, a
  // limit and DISTINCT take away the way back as well.
  const struct {
    const char* what;
    std::function<void()> arrange;
    HRESULT goesBack;
    std::int32_t count;  // 0: unknown
  } cases[] = {
      {"all", [] {}, S_OK, 3},
      {"selected", [&] { query->put_RangeInfo(condition(x, QESelectIfEqual, Variant(2)).get()); }, S_OK, 0},
      {"sorted", [&] { ask(query.get(), &IQEQueryInfo::get_SortFields)->Add(x.get(), VARIANT_TRUE); },
       QE_E_FORWARD_ONLY, 0},
      {"limited", [&] { ask(query.get(), &IQEQueryInfo::get_QueryOptions)->put_MaxRecordsToRead(2); },
       QE_E_FORWARD_ONLY, 0},
      {"distinct", [&] { query->put_SelectDistinctRecords(VARIANT_TRUE); }, QE_E_FORWARD_ONLY, 0},
  };
  for (const auto& [what, arrange, goesBack, count] : cases) {
    SCOPED_TRACE(what);
    // The lambdas look up the fixture's query when they run, not when the cases are listed, so
    // arrange() must come after this call to change the query of its own case.
    startQuery();
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(x.get());
    arrange();
    ComPtr<IQERowset> rowset;
    // A scrollable cursor is demanded in every case and opening succeeds even where the rows only
    // go forward. The refusal comes later, from MovePrevious.
    ASSERT_EQ(query->OpenRowset(QEOpenRowset_ScrollableCursorRequired, rowset.put()), S_OK) << reason();
    EXPECT_EQ(ask(rowset.get(), &IQERowset::get_RowCount, -1), count);
    EXPECT_EQ(rowset->MoveNext(), S_OK);
    EXPECT_EQ(rowset->MovePrevious(), goesBack);
  }
}

// Joins a stored table with the rows of a command over that same table, by a blob column. The
// condition n > 1 leaves the command rows 2 and 3, so row 1 of the table finds no partner and
// drops out.
TEST_F(QueriedRows, MeetThoseOfACommandByBinaryKeys) {
  makeTable(u"keyed", u"n INTEGER, k " + blobType());
  // The keys 0201 and 02 begin with the same byte, so a comparison that stopped at the shorter one
  // would pair rows 2 and 3 with each other as well.
  run(u"INSERT INTO keyed VALUES (1, " + blob(u"0102") + u"), (2, " + blob(u"0201") + u"), (3, " + blob(u"02") + u")");
  const auto fields = fieldsOfCommand(u"SELECT n, k FROM keyed WHERE n > 1");
  require({u"keyed.n"});
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(fields.at(0).get());
  ComPtr<IQELink> link;
  session->CreateLink(link.put());
  link->put_FromField(field(u"keyed.k").get());
  link->put_ToField(fields.at(1).get());
  ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
  // Each row has four values with a blank between them: n and k of the table, then n and k of the
  // command. The keys come along because the link needs them, though only the two n were required.
  EXPECT_EQ(rowsOfQuery(), (Rows{"2  2 ", "3  3 "}));  // the keys have no text
}

TEST_F(QueriedRows, OfACommandMindTheLetterCaseWhenAsked) {
  makeTable(u"letters", u"x VARCHAR(10)");
  run(u"INSERT INTO letters VALUES ('b'), ('B')");
  const auto x = fieldsOfCommand(u"SELECT x FROM letters").at(0);
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(x.get());
  // Without an option, the condition on "B" finds both letters, so case is ignored for a command's
  // rows too.
  EXPECT_EQ(where(condition(x, QESelectIfEqual, Variant(u"B"))), (Rows{"B", "b"}));
  // The condition set through where() is still on the query. Only the option differs, and now it
  // leaves the capital alone.
  EXPECT_EQ(rowsOfQuery(QEOpenRowset_CaseSensitiveStringData), Rows{"B"});
}

// Reads the rows of an INSERT with RETURNING several times over. They can't be fetched again
// without inserting again, so each later pass has to be served from rows that were kept.
TEST_F(QueriedRows, OfACommandThatWritesAreKept) {
  if (isSqlite()) return;  // its driver gives none
  makeTable(u"written", u"x INTEGER");
  for (const bool readsAhead : {false, true}) {
    ComPtr<IQEProperty> poolSize;
    ask(session.get(), &IQESession::get_Properties)->get_Item(Variant(u"Record Pool Size"), poolSize.put());
    // The pool size is set before the rowset is opened, and each size goes with a connection of
    // its own: 0 with the first, 10 with the second. Ten is more than the two rows that the
    // command returns.
    ASSERT_EQ(poolSize->put_Value(Variant(readsAhead ? 10 : 0)), S_OK);
    ComPtr<IQERowset> rowset;
    connection(readsAhead ? u'2' : u'1')
        ->OpenRowset(Variant(u"INSERT INTO written VALUES (1), (2) RETURNING x"), QEOpenRowset_Default, Variant(),
                     rowset.put());
    ASSERT_TRUE(rowset) << reason();
    // The first round could still take the rows straight from the running command. The second and
    // third can't.
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(rowset->MoveFirst(), S_OK);
      EXPECT_EQ(rowsOf(rowset), (Rows{"1", "2"}));
    }
    rowset->Close();
  }
  // Two passes of the outer loop insert two rows each, which makes 4. One further run of the
  // command would make it 6.
  EXPECT_EQ(show(rows(u"SELECT count(*) + 0 FROM written")[0][0]).back(), '4');
}

// Opened for its columns first, or read again and again by the engine itself.
TEST_F(QueriedRows, OfACommandThatWritesAreWrittenOnce) {
  if (isSqlite()) return;  // its driver gives none
  makeTable(u"once", u"x INTEGER");
  makeTable(u"beside", u"x INTEGER");
  // The 3 has no partner among the written 1 and 2, so where this table is the parent it can add a
  // third row to the result.
  run(u"INSERT INTO beside VALUES (1), (2), (3)");
  const std::u16string insert = u"INSERT INTO once VALUES (1), (2) RETURNING x";
  // Every way below that opens the command directly comes through here, so a failure is reported
  // with its reason. The caller still gets the rowset, which is null if nothing was opened.
  const auto open = [&](const Variant& source, QEOpenRowsetOptionEnum options = QEOpenRowset_Default) {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(connection()->OpenRowset(source, options, Variant(), rowset.put()), S_OK) << reason();
    return rowset;
  };
  const auto openColumns = [&] { return open(Variant(insert), QEOpenRowset_ForSchemaOnly); };
  // The rowset is a temporary that is released at the end of this statement, so the table has to
  // manage without the caller holding it.
  const auto tableOfColumns = [&] { return ask(openColumns().get(), &IQERowset::BuildTableForRowset); };
  const auto resync = [&](const ComPtr<IQETable>& table) {
    // Resync reports its changes through four separate outputs. They are received here but not
    // looked at.
    QEChangeTypeEnum changes[4]{};
    EXPECT_EQ(table->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK) << reason();
  };
  const auto tableByHand = [&] {
    ComPtr<IQETable> table;
    connection()->MakeTable(Bstr(u"made").get(), nullptr, nullptr, Bstr(u"made").get(), QETableType_RowsetTable,
                            VARIANT_TRUE, table.put());
    // The command text must be set before resync, which finds the table's fields from it. Without
    // those, sorted() would have no first field to take.
    table->put_RowsetCommandText(Bstr(insert).get());
    resync(table);
    return table;
  };
  // Starts a new query that reads and sorts by the table's first field. The field is returned so
  // that joined() can link by it. The query is left in the fixture for openQuery() to open.
  const auto sorted = [&](const ComPtr<IQETable>& table) {
    startQuery();
    const auto fields = itemsOf<IQEField>(ask(table.get(), &IQETable::get_Fields).get());
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(fields.at(0).get());
    ask(query.get(), &IQEQueryInfo::get_SortFields)->Add(fields.at(0).get(), VARIANT_FALSE);
    return fields.at(0);
  };
  const auto joined = [&](const ComPtr<IQETable>& table, bool isParent) {
    const auto key = sorted(table);
    // The prefix takes this table from the second connection, so the two sources don't share one
    // and the engine has to match the rows itself.
    const auto other = field(u"2:beside.x");
    ComPtr<IQELink> link;
    session->CreateLink(link.put());
    // The parent's field goes into From and the child's into To, so isParent decides on which side
    // the writing command stands.
    link->put_FromField((isParent ? key : other).get());
    link->put_ToField((isParent ? other : key).get());
    ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(other.get());
  };
  const auto openQuery = [&] {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()), S_OK) << reason();
    return rowset;
  };

  // Each way ends in a rowset over the same INSERT. The comma operators run from left to right: a
  // query is prepared before it is opened, and the rowsets opened for their columns live on until
  // the last one in the statement has been opened.
  const std::pair<const char*, std::function<ComPtr<IQERowset>()>> ways[] = {
      {"itself", [&] { return open(Variant(insert)); }},
      {"its columns", openColumns},
      {"another one, after its columns", [&] { return openColumns(), openColumns(), open(Variant(insert)); }},
      {"its table", [&] { return open(Variant(tableOfColumns().get())); }},
      {"its table's rowset",
       [&] {
         const auto table = tableOfColumns();
         resync(table);
         ComPtr<IQERowset> rowset;
         table->get_Rowset(Variant(), rowset.put());
         return rowset;
       }},
      {"a table made by hand", [&] { return sorted(tableByHand()), openQuery(); }},
      {"sorted", [&] { return sorted(tableOfColumns()), openQuery(); }},
      {"joined as a parent", [&] { return joined(tableOfColumns(), true), openQuery(); }},
      {"joined as a child", [&] { return joined(tableOfColumns(), false), openQuery(); }},
      {"a child made by hand", [&] { return joined(tableByHand(), false), openQuery(); }},
      {"saved",
       [&] {
         // Saving has to go through the rows before the test reads them. The saved copy is
         // dropped, and the rowset itself is returned to be read after that.
         auto rowset = open(Variant(insert));
         Variant data;
         EXPECT_EQ(rowset->Encapsulate(Variant(), QESaveFormat_Default, 0, QEEncapsulateRowset_Default, &data), S_OK);
         return rowset;
       }},
  };
  const auto written = [&] { return rows(u"SELECT x FROM once").size(); };
  for (const auto& [way, openIt] : ways) {
    SCOPED_TRACE(way);
    // Emptied before each way, so that the count at the end is that of this way alone.
    run(u"DELETE FROM once");
    const auto rowset = openIt();
    ASSERT_TRUE(rowset);
    // Going back to the first row and reading again is what would tempt a second run of the
    // command.
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(rowset->MoveFirst(), S_OK) << reason();
      Rows found = rowsOf(rowset);
      if (found.size() == 3) found.pop_back();  // of the other table alone
      // A single source gives "1" and "2". A join gives the key and the other table's x, thus "1
      // 1" and "2 2".
      EXPECT_TRUE(found == (Rows{"1", "2"}) || found == (Rows{"1 1", "2 2"})) << testing::PrintToString(found);
    }
    // Exactly one run: 0 would mean that the command never ran, 4 that it ran twice.
    EXPECT_EQ(written(), 2u);
  }

  // Rows that somebody else has taken don't come back by writing others.
  const auto columns = openColumns();
  // This opening takes over the result that belongs to the columns opened just before, and holds
  // it while they are asked for rows below.
  const auto taken = open(Variant(insert));
  run(u"DELETE FROM once");
  EXPECT_EQ(columns->MoveFirst(), E_FAIL);
  EXPECT_EQ(reason(),
            "The command has run already, and may change data when it runs again. Open a new rowset to run it.");
  // The table was emptied before the failing move, so any row here would have come from a second
  // run.
  EXPECT_EQ(written(), 0u);
  // Opening anew is the way to run the command again, even though the rowset is dropped at once.
  open(Variant(insert));
  EXPECT_EQ(written(), 2u);
}

// An INSERT without RETURNING gives a rowset with no rows. Having nothing to keep must not be
// taken for not having run yet, so repeated moves may not write again.
TEST_F(QueriedRows, AreNoneOfACommandThatOnlyWrites) {
  makeTable(u"silent", u"x INTEGER");
  const std::u16string command = u"INSERT INTO silent VALUES (1)";
  // The rows are asked of the rowset opened for its columns, or of another one opened after it.
  // Both must come to one run.
  for (const bool isOtherFirst : {false, true}) {
    ComPtr<IQERowset> columns, rowset;
    EXPECT_EQ(connection()->OpenRowset(Variant(command), QEOpenRowset_ForSchemaOnly, Variant(), columns.put()), S_OK);
    ASSERT_TRUE(columns) << reason();
    if (isOtherFirst) connection()->OpenRowset(Variant(command), QEOpenRowset_Default, Variant(), rowset.put());
    else rowset = columns;
    ASSERT_TRUE(rowset) << reason();
    // What the moves return doesn't matter, as there is no row to reach. They are here to give the
    // command a chance to run again.
    for (int i = 0; i < 2; ++i) rowset->MoveFirst();
    EXPECT_EQ(rowsOf(rowset), Rows());
    // The table isn't emptied between the passes: the first leaves 1 row, the second adds one more
    // and makes 2.
    EXPECT_EQ(rows(u"SELECT x FROM silent").size(), isOtherFirst ? 2u : 1u);
  }
}

// The counterpart of the writing commands: a result obtained for the columns must not be handed to
// a later opening, since reading again does no harm and the data may have changed. Each text hides
// that it only reads, behind a comment, the word update in a literal, or a parenthesis.
TEST_F(QueriedRows, OfACommandThatOnlyReadsAreThoseOfNow) {
  makeTable(u"present", u"x INTEGER");
  run(u"INSERT INTO present VALUES (0)");
  for (const char16_t* command : {u"-- all of it\nSELECT x FROM present", u"/* all */ SELECT x FROM present",
                                  u"SELECT x FROM present WHERE 'update' <> ''", u"(SELECT x FROM present)"}) {
    // SQLite doesn't accept a SELECT in parentheses as a statement.
    if (isSqlite() && command[0] == u'(') continue;
    run(u"UPDATE present SET x = 1");
    ComPtr<IQERowset> columns, rowset;
    ASSERT_EQ(connection()->OpenRowset(Variant(command), QEOpenRowset_ForSchemaOnly, Variant(), columns.put()), S_OK);
    // Changed between the two openings: a result kept from the first would show 1, a fresh one
    // shows 2.
    run(u"UPDATE present SET x = 2");
    ASSERT_EQ(connection()->OpenRowset(Variant(command), QEOpenRowset_Default, Variant(), rowset.put()), S_OK);
    EXPECT_EQ(rowsOf(rowset), Rows{"2"}) << toUtf8(command);
  }
}

// Keeps a field object of a command whose column has since been dropped, and uses it in each place
// that a query can name it. Every use must end in the same message, and queries without that field
// must go on working.
TEST_F(QueriedRows, OfACommandThatHasLostAColumnFailByItsName) {
  makeTable(u"losing", u"a INTEGER, b INTEGER");
  makeTable(u"beside", u"x INTEGER");
  run(u"INSERT INTO losing VALUES (1, 1)");
  run(u"INSERT INTO beside VALUES (1)");
  ComPtr<IQETable> command;
  connection()->MakeTable(Bstr(u"command").get(), nullptr, nullptr, Bstr(u"command").get(), QETableType_RowsetTable,
                          VARIANT_TRUE, command.put());
  // The star makes the command follow the table, so the same text gives a and b now and only a
  // after the column is dropped.
  command->put_RowsetCommandText(Bstr(u"SELECT * FROM losing").get());
  const auto resync = [&] {
    QEChangeTypeEnum changes[4]{};
    EXPECT_EQ(command->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK) << reason();
  };
  resync();
  const auto fields = itemsOf<IQEField>(ask(command.get(), &IQETable::get_Fields).get());
  // Both are references into the vector, which holds the field of b beyond the second resync.
  const auto &a = fields.at(0), &b = fields.at(1);
  run(u"ALTER TABLE losing DROP COLUMN b");
  resync();

  const auto require = [&](const ComPtr<IQEField>& field) {
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
  };
  const auto linkWithOther = [&](bool isParent) {
    const auto other = field(u"2:beside.x");
    require(other);
    ComPtr<IQELink> link;
    session->CreateLink(link.put());
    link->put_FromField((isParent ? b : other).get());
    link->put_ToField((isParent ? other : b).get());
    ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
  };
  // b is read, sorted by, compared with a value, and linked as parent and as child.
  const std::function<void()> uses[] = {
      [&] { require(b); },
      [&] { ask(query.get(), &IQEQueryInfo::get_SortFields)->Add(b.get(), VARIANT_TRUE); },
      [&] { query->put_RangeInfo(condition(b, QESelectIfEqual, Variant(1)).get()); },
      [&] { linkWithOther(true); },
      [&] { linkWithOther(false); },
  };
  for (const auto& use : uses) {
    startQuery();
    require(a);
    use();
    // The functions have no names, so their position in the array is printed when one fails.
    // rowsOfQuery gives an error as a single row that begins with "failed:".
    EXPECT_EQ(rowsOfQuery(), Rows{"failed: The rowset has no column 'b'."}) << &use - uses;
  }
  startQuery();
  require(a);
  EXPECT_EQ(rowsOfQuery(), Rows{"1"});
}

// Most of them name no columns for their results.
TEST_F(QueriedRows, OfProceduresNeedNoListedColumns) {
  if (isSqlite()) return;  // it has none
  makeTable(u"called", u"a INTEGER, b VARCHAR(10)");
  run(u"INSERT INTO called VALUES (3, 'x'), (4, 'y')");
  // These texts lack the CREATE, since the same lists serve for dropping at the end.
  const std::vector<std::u16string> postgres = {
      u"FUNCTION call_rows(n INTEGER) RETURNS SETOF called LANGUAGE sql AS 'SELECT * FROM called WHERE a > n'",
      u"PROCEDURE call_nothing(n INTEGER) LANGUAGE sql AS 'DELETE FROM called WHERE a = n'",
      u"PROCEDURE call_out(n INTEGER, INOUT m INTEGER) LANGUAGE plpgsql AS 'BEGIN m := n * 2; END'",
      u"FUNCTION call_row(n INTEGER, OUT m INTEGER, OUT t TEXT) LANGUAGE sql AS 'SELECT n * 2, ''after'''",
      u"FUNCTION call_texts(n INTEGER) RETURNS SETOF TEXT LANGUAGE sql AS 'SELECT b FROM called'",
      u"FUNCTION call_value(n INTEGER) RETURNS INTEGER LANGUAGE sql AS 'SELECT n + 1'",
      u"FUNCTION call_writing(n INTEGER) RETURNS SETOF called LANGUAGE sql AS "
      u"'INSERT INTO called VALUES (n * 3, ''z'') RETURNING *'"};
  const std::vector<std::u16string> mariaDb = {
      u"PROCEDURE call_rows(n INTEGER) SELECT * FROM called WHERE a > n",
      u"PROCEDURE call_nothing(n INTEGER) DELETE FROM called WHERE a = n",
      u"PROCEDURE call_out(n INTEGER, OUT m INTEGER) SET m = n * 2",
      u"PROCEDURE call_both(n INTEGER, OUT m INTEGER, OUT t VARCHAR(10)) BEGIN "
      u"SELECT * FROM called WHERE a > n; SELECT 'more'; "
      u"SET m = n * 2, t = 'after'; END",
      u"PROCEDURE call_namesakes(n INTEGER, OUT m INTEGER) BEGIN "
      u"SELECT called.a AS m FROM called WHERE called.a = n; SET m = n * 2; END",
      u"PROCEDURE call_exact(n BIGINT UNSIGNED, OUT a BIGINT UNSIGNED, OUT b BLOB, OUT c TIME, "
      u"OUT d SMALLINT UNSIGNED) SET a = 18446744073709551615, b = 'x', c = '-100:00:00', d = 65000",
      u"PROCEDURE call_failing(n INTEGER) BEGIN "
      u"INSERT INTO called VALUES (n, 'once'); SELECT * FROM no_table; END",
      u"FUNCTION call_value(n INTEGER) RETURNS INTEGER DETERMINISTIC RETURN n + 1",
      u"PROCEDURE call_writing(n INTEGER) INSERT INTO called VALUES (n * 3, 'z') "
      u"RETURNING a, b"};
  for (const std::u16string& procedure : isPostgres() ? postgres : mariaDb) run(u"CREATE " + procedure);
  // Every procedure is called with n = 3, which splits the two rows: a > n finds only 4, and a = n
  // only 3.
  const auto call = [&](const char16_t* name) { return rowsOfCall(name, u"n", Variant(3)); };
  EXPECT_EQ(call(u"call_rows"), Rows{"4 y"});
  // Outputs follow the rows, each as a row of its own marked "out". Here m is 3 * 2 = 6.
  EXPECT_EQ(call(u"call_out"), Rows{"out 6"});
  if (isMariaDb()) {
    // Only the first result set gives rows, so 'more' doesn't appear. The outputs arrive all the
    // same, though the server sends them after every result set.
    EXPECT_EQ(call(u"call_both"), (Rows{"4 y", "out 6", "out after"}));
    // The column m of the rows is 3 and the output m is 6. Neither may replace the other.
    EXPECT_EQ(call(u"call_namesakes"), (Rows{"3", "out 6"}));
    // The first output is 2^64 - 1, the largest BIGINT UNSIGNED. It must come back digit for
    // digit, where a double would round it up to 18446744073709551616.
    EXPECT_EQ(call(u"call_exact"), (Rows{"out 18446744073709551615", "out 8209:x", "out ", "out "}));
    EXPECT_NE(call(u"call_failing").at(0).find("no_table"), std::string::npos);
    // The INSERT comes before the statement that fails. One row shows that the error didn't lead
    // to the procedure being called again.
    EXPECT_EQ(rows(u"SELECT a FROM called WHERE b = 'once'").size(), 1u);
    run(u"DELETE FROM called WHERE b = 'once'");
  } else {
    EXPECT_EQ(call(u"call_row"), (Rows{"out 6", "out after"}));
    EXPECT_EQ(call(u"call_texts"), (Rows{"x", "y"}));
  }
  EXPECT_EQ(call(u"call_value"), Rows{"out 4"});
  EXPECT_EQ(call(u"call_nothing"), Rows());
  // call_nothing has deleted the rows with a = 3, so only (4, 'y') is left. The next call relies
  // on that count.
  EXPECT_EQ(rows(u"SELECT a FROM called").size(), 1u);
  EXPECT_EQ(call(u"call_writing"), Rows{"9 z"});
  // One more than before: the row (9, 'z') was inserted once, however the call was read.
  EXPECT_EQ(rows(u"SELECT a FROM called").size(), 2u);
  startQuery();
  EXPECT_EQ(rowsOfQuery(), Rows{"failed: The query has no field of a table. Add the fields that it should read."});
  // Cuts at the first parenthesis, so "FUNCTION call_rows(n INTEGER) ..." becomes "DROP FUNCTION
  // call_rows". Both servers accept a name without arguments as long as it is unique.
  for (const std::u16string& procedure : isPostgres() ? postgres : mariaDb)
    run(u"DROP " + procedure.substr(0, procedure.find(u'(')));
}

// A source gives all of them, in its order.
TEST_F(QueriedRows, OfAProcedureHaveEachFieldsOwnType) {
  if (!isPostgres()) GTEST_SKIP() << "only there has a procedure fields before it runs";
  run(u"CREATE FUNCTION mixed_row() RETURNS TABLE(i INTEGER, bo BOOLEAN, n NUMERIC(10, 2), x REAL, t TEXT) "
      u"LANGUAGE sql AS $$ SELECT 7, true, 1.25, 0.5, 'x' $$");
  makeTable(u"sevens", u"i INTEGER");
  run(u"INSERT INTO sevens VALUES (7)");
  const std::pair<std::u16string, std::string> columns[] = {
      {u"i", "7"}, {u"bo", "True"}, {u"n", "1.25"}, {u"x", "0.5"}, {u"t", "x"}};
  // Goes through the 20 ordered pairs of different columns, so every type stands both before and
  // after each other one.
  for (const auto& first : columns) {
    for (const auto& second : columns) {
      if (first == second) continue;
      SCOPED_TRACE(toUtf8(first.first + u", " + second.first));
      // Compares positions in the array, which lists the columns as the function returns them.
      // That needs the loops to bind references, not copies. Asked for t and then i, the query
      // still gives "7 x".
      const bool areInOrder = &first < &second;
      const std::string expected = (areInOrder ? first : second).second + " " + (areInOrder ? second : first).second;
      startQuery();
      require({u"mixed_row." + first.first, u"mixed_row." + second.first});
      EXPECT_EQ(rowsOfQuery(), Rows{expected});
    }
  }
  startQuery();
  // Here bo is required before i, yet i comes first again, now as part of a join with a table of
  // the second connection.
  require({u"mixed_row.bo", u"mixed_row.i", u"2:sevens.i"});
  link(u"mixed_row.i", u"2:sevens.i");
  EXPECT_EQ(rowsOfQuery(), Rows{"7 True 7"});
  run(u"DROP FUNCTION mixed_row");
}

// The types of the arguments tell procedures with one name apart.
TEST_F(QueriedRows, OfProceduresWithOneNameAreTheDescribedOnes) {
  if (!isPostgres()) GTEST_SKIP() << "has no such procedures";
  run(u"CREATE SCHEMA named");
  run(u"CREATE TYPE named.\"Mood\" AS ENUM ('glad')");
  run(u"CREATE DOMAIN named.short_text AS VARCHAR(10)");
  // PostgreSQL ignores the length in an argument's type, so "longer" passes whole through
  // VARCHAR(3) and CHAR(3).
  const struct {
    std::u16string type;
    Variant value;
    std::string text;
  } cases[] = {{u"SMALLINT", Variant(5), "5"},
               {u"INTEGER", Variant(5), "5"},
               {u"BIGINT", Variant(5), "5"},
               {u"REAL", Variant(0.5), "0.5"},
               {u"DOUBLE PRECISION", Variant(0.5), "0.5"},
               {u"NUMERIC(10, 2)", Variant(1.25), "1.25"},
               {u"MONEY", Variant(1.25), "$1.25"},
               {u"OID", Variant(5), "5"},
               {u"BOOLEAN", Variant(true), "true"},
               {u"VARCHAR(3)", Variant(u"longer"), "longer"},
               {u"CHAR(3)", Variant(u"longer"), "longer"},
               {u"\"char\"", Variant(u"c"), "c"},
               {u"named.\"Mood\"", Variant(u"glad"), "glad"},
               {u"named.short_text", Variant(u"short"), "short"},
               {u"UUID", Variant(u"a0000000-0000-4000-8000-000000000001"), "a0000000-0000-4000-8000-000000000001"},
               {u"INTEGER[]", Variant(u"{1,2}"), "{1,2}"},
               {u"BIT(3)", Variant(u"101"), "101"},
               {u"INTERVAL", Variant(u"01:00:00"), "01:00:00"},
               {u"TIMETZ", Variant(u"10:00:00+00"), "10:00:00+00"},
               {u"JSONB", Variant(u"[1]"), "[1]"},
               {u"XML", Variant(u"<a/>"), "<a/>"},
               {u"TEXT", Variant(u"any"), "any"}};
  // Makes four routines with one argument type: one returns rows, one a value, one an OUT and one
  // an INOUT argument. All give the same result, so a call shows which of the namesakes was
  // reached.
  const auto make = [&](const std::u16string& name, const std::u16string& type, const std::u16string& result) {
    const std::u16string body = u" LANGUAGE sql AS $$ SELECT " + result + u" $$";
    run(u"CREATE FUNCTION named.rows" + name + u"(a " + type + u") RETURNS TABLE(b TEXT)" + body);
    run(u"CREATE FUNCTION named.value" + name + u"(a " + type + u") RETURNS TEXT" + body);
    run(u"CREATE FUNCTION named.output" + name + u"(a " + type + u", OUT b TEXT)" + body);
    run(u"CREATE PROCEDURE named.call" + name + u"(a " + type + u", INOUT b TEXT)" + body);
  };
  std::int64_t number = 0;
  for (const auto& [type, value, text] : cases) {
    SCOPED_TRACE(toUtf8(type));
    const std::u16string name = toText(++number);
    // A null argument gives 'nothing' and a wrong namesake gives 'another', so the two can't be
    // confused.
    make(name, type, u"COALESCE(a::TEXT, 'nothing')");
    // The routine is first called while its name is unique, then among namesakes. The order
    // matters, because the namesakes stay once they are made.
    for (const bool isAlone : {true, false}) {
      SCOPED_TRACE(isAlone);
      // The type under test is left out, as a second routine with the same signature couldn't be
      // created. For TEXT, that leaves INTEGER and DATE.
      for (const std::u16string other : {u"TEXT", u"INTEGER", u"DATE"})
        if (!isAlone && other != type) make(name, other, u"'another'");
      // The empty Variant has no type of its own, so with a null only the described argument type
      // can pick the right routine.
      for (const auto& [argument, expected] : {std::pair(value, text), {Variant(), std::string("nothing")}}) {
        EXPECT_EQ(rowsOfCall(u"named.rows" + name, u"a", argument), Rows{expected});
        for (const std::u16string kind : {u"value", u"output", u"call"})
          EXPECT_EQ(rowsOfCall(u"named." + kind + name, u"a", argument), Rows{"out " + expected}) << toUtf8(kind);
      }
    }
  }

  // One that takes any number of them.
  run(u"CREATE FUNCTION named.list(VARIADIC a INTEGER[]) RETURNS TABLE(b TEXT) LANGUAGE sql AS 'SELECT a::TEXT'");
  run(u"CREATE FUNCTION named.list(a TEXT, c TEXT) RETURNS TABLE(b TEXT) LANGUAGE sql AS $$ SELECT 'another' $$");
  // A single 5 becomes an array with one element, {5}. The namesake with two texts would have
  // answered 'another'.
  EXPECT_EQ(rowsOfCall(u"named.list", u"a", Variant(u"5")), Rows{"{5}"});

  // Though they have been made anew, in another order.
  run(u"DROP FUNCTION named.rows" + toText(number) + u"(TEXT)");
  // number still belongs to the last case, TEXT. Made again, this function now comes after its
  // INTEGER and DATE namesakes, so a choice by order of creation would reach one of those.
  run(u"CREATE FUNCTION named.rows" + toText(number) + u"(a TEXT) RETURNS TABLE(b TEXT) LANGUAGE sql AS 'SELECT a'");
  EXPECT_EQ(rowsOfCall(u"named.rows" + toText(number), u"a", Variant(u"5")), Rows{"5"});
  // CASCADE takes along the types and all the routines made in the schema, so none has to be
  // dropped by its signature.
  run(u"DROP SCHEMA named CASCADE");
}

}  // namespace
}  // namespace tv
