// Moving over rows.

#include <malloc.h>
#include <tvplatform/text.h>
#include <tvqe/odbc_connection.h>

#include <algorithm>
#include <chrono>
#include <future>
#include <latch>
#include <thread>

#include "core/variants.h"
#include "drivers/query_parts.h"
#include "drivers/relay.h"
#include "drivers/source_under_test.h"
#include "odbc/odbc_api.h"

namespace tv {
namespace {

// Fixture for the tests that step through result sets. It builds on SourceUnderTest, whose
// connection_, driver_ and error_ the tests use directly, and adds a table with predictable rows
// and a logon that goes through a relay.
class DriverRowsets : public SourceUnderTest {
 protected:
  // A table of one column with the numbers from 1.
  void makeNumbers(int count) {
    // The table is made for a count of zero too and then stays empty, as an INSERT without a row
    // after VALUES would be a syntax error.
    makeTable(u"numbers", u"n INTEGER, t VARCHAR(10)");
    if (count == 0) return;
    std::u16string rows;
    // One statement inserts the whole table. For a count of 2 it ends in "(1, 'row 1'), (2, 'row
    // 2')", so t can be foretold from n.
    for (int i = 1; i <= count; ++i) {
      const std::u16string number = toText(std::int64_t{i});
      rows += (i == 1 ? u"(" : u", (") + number + u", 'row " + number + u"')";
    }
    run(u"INSERT INTO numbers VALUES " + rows);
  }

  // Takes the second column and reads it as text without a look at its type. The query must
  // therefore have a text that isn't null in that place, as "SELECT n, t" does.
  std::string current(DbHandle rowset) { return toUtf8(view(value(rowset, 2).bstrVal)); }

  // 0 where the source is no server on a port of this machine.
  std::uint16_t serverPort() const {
    // Tests that need a relay skip themselves on 0, which stands for a connection string without a
    // Port.
    const auto properties = ParseConnectionString(connectionString()).value();
    const auto port = std::ranges::find(properties, u"Port", &ConnectionStringPair::key);
    return port == properties.end() ? 0 : static_cast<std::uint16_t>(std::stoi(toUtf8(port->value)));
  }
  // Opens a connection apart from connection_, which the caller has to log off. The Port added at
  // the end has to win over the one already in the string, or the traffic would pass the relay by.
  DbHandle logOnThrough(const Relay& relay) {
    std::optional<Owned<DbLogonInfo>> returned;
    DbHandle connection = 0;
    expectNoError(driver_->DbLogonServer(*logonTo(connectionString() + u";Port=" + toText(std::int64_t{relay.port()})),
                                         returned, false, u"", connection, &error_));
    return connection;
  }
};

TEST_F(DriverRowsets, ForwardOnes) {
  makeNumbers(2500);
  const DbHandle rowset = open(u"SELECT n, t FROM numbers ORDER BY n");
  ASSERT_EQ(move(rowset, DbRead_First), DbErr_NoError);
  // A second First is still allowed here, since no row has been passed yet.
  ASSERT_EQ(move(rowset, DbRead_First), DbErr_NoError);
  EXPECT_EQ(current(rowset), "row 1");
  // A refused move must not change the position: after these two, the first Next of the loop below
  // has to give row 2.
  EXPECT_EQ(move(rowset, DbRead_Previous), DbErr_CannotGoBack);
  EXPECT_EQ(move(rowset, DbRead_Last), DbErr_CannotGoBack);
  for (int i = 2; i <= 2500; ++i) {
    ASSERT_EQ(move(rowset, DbRead_Next), DbErr_NoError);
    ASSERT_EQ(current(rowset), "row " + std::to_string(i));
  }
  EXPECT_EQ(move(rowset, DbRead_Next), DbErr_NoMoreRecords);
  // The end stays the end when asked again. First is then refused with CannotGoBack, not with
  // NoMoreRecords, which would tell the host that there were no rows.
  EXPECT_EQ(move(rowset, DbRead_Next), DbErr_NoMoreRecords);
  EXPECT_EQ(move(rowset, DbRead_First), DbErr_CannotGoBack);
  driver_->DbCloseRowset(rowset);
}

TEST_F(DriverRowsets, EmptyOnes) {
  makeNumbers(0);
  EXPECT_TRUE(rows(u"SELECT n, t FROM numbers").empty());
}

TEST_F(DriverRowsets, ScrollingOnes) {
  makeNumbers(5);
  DbQueryOptionsBlock options;
  // This option makes Last, Previous and bookmarks usable, which the forward rowset above refuses
  // or doesn't try.
  options.scrollableCursorRequired = 1;
  const DbHandle rowset = open(u"SELECT n, t FROM numbers ORDER BY n", &options);
  EXPECT_EQ(move(rowset, DbRead_Last), DbErr_NoError);
  EXPECT_EQ(current(rowset), "row 5");
  EXPECT_EQ(move(rowset, DbRead_Previous), DbErr_NoError);
  EXPECT_EQ(current(rowset), "row 4");
  DbHandle fourth = 0;
  // The bookmark is taken on row 4 and used after moves to rows 1 and 2, so it has to name the row
  // and not just the latest position.
  expectNoError(driver_->DbGetBookmark(rowset, fourth, &error_));

  EXPECT_EQ(move(rowset, DbRead_First), DbErr_NoError);
  EXPECT_EQ(move(rowset, DbRead_Next), DbErr_NoError);
  EXPECT_EQ(current(rowset), "row 2");
  DbHandle second = 0;
  expectNoError(driver_->DbGetBookmark(rowset, second, &error_));
  EXPECT_EQ(move(rowset, DbRead_Bookmark, fourth), DbErr_NoError);
  EXPECT_EQ(current(rowset), "row 4");

  std::uint32_t count = 0;
  // Finding the count may take a move to the last row. The position has to be restored afterwards,
  // so row 4 is still current and two more calls of Next give row 5 and then the end.
  expectNoError(driver_->DbGetNRecords(rowset, count, &error_));
  EXPECT_EQ(count, 5u);
  EXPECT_EQ(current(rowset), "row 4");
  EXPECT_EQ(move(rowset, DbRead_Next), DbErr_NoError);
  EXPECT_EQ(move(rowset, DbRead_Next), DbErr_NoMoreRecords);
  // A bookmark leads back from beyond the last row too.
  EXPECT_EQ(move(rowset, DbRead_Bookmark, second), DbErr_NoError);
  EXPECT_EQ(current(rowset), "row 2");
  EXPECT_EQ(move(rowset, DbRead_First), DbErr_NoError);
  // Going back before the first row is an end like the other one. CannotGoBack is for rowsets that
  // don't scroll.
  EXPECT_EQ(move(rowset, DbRead_Previous), DbErr_NoMoreRecords);
  driver_->DbCloseRowset(rowset);
}

TEST_F(DriverRowsets, ScrollBeyondTheirEnds) {
  makeNumbers(5);
  DbQueryOptionsBlock options;
  options.scrollableCursorRequired = 1;
  const DbHandle rowset = open(u"SELECT n, t FROM numbers ORDER BY n", &options);
  std::uint32_t count = 0;
  // The count is asked before the first move. The Next after it must still give row 1, neither
  // skipping it nor starting where the counting stopped.
  expectNoError(driver_->DbGetNRecords(rowset, count, &error_));
  EXPECT_EQ(count, 5u);
  EXPECT_EQ(move(rowset, DbRead_Next), DbErr_NoError);
  EXPECT_EQ(current(rowset), "row 1");

  // Checks that the position is known after a step back from beyond an end: a bookmark taken there
  // has to find the same row again after a move to the first one.
  const auto expectBookmarkOf = [&](const std::string& row) {
    EXPECT_EQ(current(rowset), row);
    DbHandle bookmark = 0;
    expectNoError(driver_->DbGetBookmark(rowset, bookmark, &error_));
    EXPECT_EQ(move(rowset, DbRead_First), DbErr_NoError);
    EXPECT_EQ(move(rowset, DbRead_Bookmark, bookmark), DbErr_NoError);
    EXPECT_EQ(current(rowset), row);
  };
  // The ends are reached both by steps and at once. From First, Next gives rows 2 to 5 and then
  // fails; from Last it fails on the first call.
  for (const DbReadDirection start : {DbRead_First, DbRead_Last}) {
    EXPECT_EQ(move(rowset, start), DbErr_NoError);
    while (move(rowset, DbRead_Next) == DbErr_NoError) {
    }
    // Next has now failed twice, yet one Previous has to give row 5. Steps beyond an end must not
    // add up. The same holds below for row 1.
    EXPECT_EQ(move(rowset, DbRead_Next), DbErr_NoMoreRecords);
    EXPECT_EQ(move(rowset, DbRead_Previous), DbErr_NoError);
    expectBookmarkOf("row 5");
    EXPECT_EQ(move(rowset, start), DbErr_NoError);
    while (move(rowset, DbRead_Previous) == DbErr_NoError) {
    }
    EXPECT_EQ(move(rowset, DbRead_Previous), DbErr_NoMoreRecords);
    EXPECT_EQ(move(rowset, DbRead_Next), DbErr_NoError);
    expectBookmarkOf("row 1");
  }
  driver_->DbCloseRowset(rowset);
}

TEST_F(DriverRowsets, ClosedOnesLockNothing) {
  makeNumbers(2500);
  const DbHandle rowset = open(u"SELECT n, t FROM numbers");
  ASSERT_EQ(move(rowset, DbRead_First), DbErr_NoError);
  // Closed after one row of 2500, so the source may still have a statement under way with its read
  // lock. Closing has to end that as well.
  driver_->DbCloseRowset(rowset);
  std::optional<Owned<DbLogonInfo>> returned;
  // The deletion comes from a second connection, because locks of the first one wouldn't stand in
  // the way of its own statements.
  DbHandle writer = 0;
  expectNoError(driver_->DbLogonServer(*logonTo(connectionString() + (isSqlite() ? u";Timeout=20" : u"")), returned,
                                       false, u"", writer, &error_));
  DbHandle written = 0;
  expectNoError(
      driver_->DbExecuteQuery(writer, 3, nullptr, nullptr, u"DELETE FROM numbers", {}, written, nullptr, &error_));
  // A DELETE may give no rowset, in which case the handle is still 0.
  if (written) driver_->DbCloseRowset(written);
  driver_->DbLogoffServer(writer);
}

// A host may begin one by ODBC, and have the engine show what it has changed.
TEST_F(DriverRowsets, LeaveATransactionOfTheHostAsItIs) {
  makeNumbers(2500);
  ComPtr<IUnknown> native;
  expectNoError(driver_->DbGetNativeConnectionPtr(connection_, native.put(), &error_));
  void* handle = nullptr;
  query<IOdbcConnection>(native)->get_Handle(&handle);
  // ODBC takes whole numbers for such attributes in the pointer argument, hence the cast.
  const auto commitEach = [&](SQLULEN commits) {
    return SQLSetConnectAttr(handle, SQL_ATTR_AUTOCOMMIT, reinterpret_cast<SQLPOINTER>(commits), 0);
  };
  // Without autocommit the next statement begins a transaction that lasts until SQLEndTran.
  ASSERT_EQ(commitEach(SQL_AUTOCOMMIT_OFF), SQL_SUCCESS);
  run(u"DELETE FROM numbers WHERE n > 2400");
  // Read on the same connection, the rows show the deletion before it is committed: 2500 less the
  // 100 above 2400.
  EXPECT_EQ(rows(u"SELECT n FROM numbers").size(), 2400u);
  // This tells whether reading left the transaction alone. Had opening or closing the rowset
  // committed it, the rollback would come too late and the last count would be 2400 instead of
  // 2500.
  EXPECT_EQ(SQLEndTran(SQL_HANDLE_DBC, handle, SQL_ROLLBACK), SQL_SUCCESS);
  // The connection has to commit by itself again before it is used for anything else.
  EXPECT_EQ(commitEach(SQL_AUTOCOMMIT_ON), SQL_SUCCESS);
  EXPECT_EQ(rows(u"SELECT n FROM numbers").size(), 2500u);
}

TEST_F(DriverRowsets, ExpressionsHaveTheirTypes) {
  makeNumbers(2500);
  // The counts lie on, just below and just above 1000, besides a single row and the whole table. A
  // row lost or doubled where portions meet would change the number of rows.
  for (const int count : {1, 999, 1000, 1001, 2500}) {
    // The semicolon and the space at the end belong to the test: a driver that puts more text
    // around or after the command has to cope with them.
    const DbHandle rowset = open(u"SELECT n * 0.5 AS half, t, n + n AS twice FROM numbers WHERE n <= " +
                                 toText(std::int64_t{count}) + u" ORDER BY n DESC; ");
    EXPECT_EQ(toUtf8(textOf(fields(rowset)[2]->name)), "twice");
    const std::vector<Row> rows = readAll(rowset);
    ASSERT_EQ(rows.size(), static_cast<std::size_t>(count));
    EXPECT_EQ(rows.front().size(), 3u);
    // As n descends, the first row has n equal to count: for 1000 it is "row 1000" with twice at
    // 2000. The 8 that show puts before the colon is the variant type, here VT_BSTR.
    EXPECT_EQ(show(rows.front()[1]), "8:row " + std::to_string(count));
    Variant twice;
    // Sources differ in the type they give a sum of integers, so the value is converted before it
    // is compared.
    EXPECT_EQ(VariantChangeType(&twice, &rows.front()[2], 0, VT_I4), S_OK);
    EXPECT_EQ(twice.lVal, 2 * count);
  }
  Owned<DbTableInfo> numbers;
  setText(numbers->name, u"numbers");
  // The array only borrows the table, so numbers has to live until the call below has returned.
  // The expression needs the table for its column n.
  DbTableInfo* tables[] = {numbers.get()};
  Owned<DbFieldInfo> half = expression(u"half", isMariaDb() ? u"CAST(n AS DOUBLE)" : u"CAST(n AS DOUBLE PRECISION)");
  expectNoError(driver_->DbParseExpressionOnServer(connection_, *half, tables, &error_));
  EXPECT_EQ(half->valueType, QENumberValue);
}

// SQLite tells the type of each value, and none for the column.
TEST_F(DriverRowsets, ExpressionsOfMixedValues) {
  if (!isSqlite()) return;
  struct Case {
    std::u16string values;
    std::uint32_t type;
    std::string shown;  // of the last value
  };
  // The type has to suit the values together, not just the first: 10 and 12.5 make a number, 1 and
  // '12' a string. Nulls before a value don't count, and a column of nulls alone becomes a string.
  // Before the colon, 14 is VT_DECIMAL, 5 is VT_R8 and 8209 is VT_ARRAY with VT_UI1.
  const Case cases[] = {{u"(NULL), (1)", QEInt64sValue, "14:1"},
                        {u"(10), (12.5)", QENumberValue, "5:12.5"},
                        {u"(NULL), (x'4142')", QEBlobValue, "8209:AB"},
                        {u"(1), ('12')", QEStringValue, "8:12"},
                        {u"(NULL), (NULL)", QEStringValue, "empty"}};
  for (const auto& [values, type, shown] : cases) {
    // The plus makes an expression of x, which has no declared type. The comment has no line break
    // after it, so text put behind the command on the same line would be lost in it.
    const std::u16string command = u"WITH v(x) AS (VALUES " + values + u") SELECT x, +x FROM v -- a comment";
    SCOPED_TRACE(toUtf8(command));
    const DbHandle rowset = open(command);
    EXPECT_EQ(fields(rowset)[1]->valueType, type);
    EXPECT_EQ(show(readAll(rowset).back()[1]), shown);
  }
  EXPECT_EQ(show(rows(u"PRAGMA encoding")[0][0]), "8:UTF-8");
}

TEST_F(DriverRowsets, TextsAreComparedWithNumbers) {
  if (!isSqlite()) return;  // others want the types to match
  makeNumbers(20);
  // The column is a VARCHAR, so SQLite stores the numbers as texts: '7' for 7.
  run(u"UPDATE numbers SET t = n");
  QueryDefinition query;
  DbTableInfo* table = query.addTable(u"numbers");
  query.select(field(table, u"n"));
  query.where(criterion(field(table, u"t", QEStringValue), equal, number(7)));
  DbHandle rowset = 0;
  // With 2 the call takes a query definition and an empty text; with 3, as elsewhere, it takes a
  // text and no definition.
  expectNoError(driver_->DbExecuteQuery(connection_, 2, &*query, nullptr, u"", {}, rowset, nullptr, &error_));
  EXPECT_EQ(readAll(rowset).size(), 1u);
}

TEST_F(DriverRowsets, GroupsAreFoundByTheirIndex) {
  if (!isMariaDb()) GTEST_SKIP() << "needs a source that counts the rows it reads";
  makeNumbers(2500);
  run(u"CREATE INDEX by_number ON numbers (n)");
  // Adds up the counters of the session for rows read by key, in order or in a scan. The
  // difference between two calls is what the queries between them cost.
  const auto rowsRead = [&] {
    double count = 0;
    for (const Row& row : rows(u"SHOW STATUS LIKE 'Handler_read%'")) count += VariantGetDouble(row[1]);
    return count;
  };
  const double before = rowsRead();
  for (const bool isDistinct : {false, true}) {
    QueryDefinition query;
    const auto n = field(query.addTable(u"numbers"), u"n");
    query.select(n);
    // The table of n is used again, as adding it a second time would join it with itself.
    query.select(field(n->table, u"n", QEInt32sValue, sum));
    query.groupBy(n);
    // The condition is on the grouped column itself, so it can be applied before the rows are
    // grouped. It leaves the ten groups from 2491 to 2500.
    query.having(criterion(n, greater, number(2490)));
    if (isDistinct) query.distinct();
    DbHandle rowset = 0;
    expectNoError(driver_->DbExecuteQuery(connection_, 2, &*query, nullptr, u"", {}, rowset, nullptr, &error_));
    EXPECT_EQ(readAll(rowset).size(), 10u);
  }
  // The limit covers both queries, with and without DISTINCT. A single scan of the table would
  // already read about 2500 rows.
  EXPECT_LT(rowsRead() - before, 200);
}

TEST_F(DriverRowsets, GroupsOfColumnsWithOneName) {
  // In this mode MariaDB refuses a selected or tested column that isn't grouped, where it would
  // otherwise accept it silently.
  if (isMariaDb()) run(u"SET SESSION sql_mode = 'ONLY_FULL_GROUP_BY'");
  makeNumbers(3);
  makeTable(u"others", u"n INTEGER");
  run(u"INSERT INTO others VALUES (1), (2)");
  for (const bool showsBoth : {true, false}) {
    QueryDefinition query;
    const auto n = field(query.addTable(u"numbers"), u"n");
    const auto other = field(query.addTable(u"others"), u"n");
    query.select(n);
    if (showsBoth) query.select(other);
    query.groupBy(n);
    query.groupBy(other);
    // Without a join there are 3 * 2 pairs, and n > 1 in numbers leaves 2 * 2 = 4. Taken for the n
    // of others, the condition would leave 3 * 1 = 3, so a mix-up of the two names shows. The
    // number is the same when others.n is grouped but not selected.
    query.having(criterion(n, greater, number(1)));
    DbHandle rowset = 0;
    expectNoError(driver_->DbExecuteQuery(connection_, 2, &*query, nullptr, u"", {}, rowset, nullptr, &error_));
    EXPECT_EQ(readAll(rowset).size(), 4u);
  }
}

// As when a parent's rows are read while its children's are, of which one may fail.
TEST_F(DriverRowsets, SeveralAtATime) {
  constexpr int count = 5000;
  makeNumbers(count);
  const DbHandle first = open(u"SELECT n, t FROM numbers ORDER BY n");
  // The opposite order makes rows given to the wrong rowset visible: when i is 2, the first is at
  // row 2 and the second at row 4999.
  const DbHandle second = open(u"SELECT n, t FROM numbers ORDER BY n DESC");
  ASSERT_EQ(move(first, DbRead_First), DbErr_NoError);
  ASSERT_EQ(move(second, DbRead_First), DbErr_NoError);
  for (int i = 2; i <= count; ++i) {
    ASSERT_EQ(move(first, DbRead_Next), DbErr_NoError) << i << texts();
    ASSERT_EQ(move(second, DbRead_Next), DbErr_NoError) << i << texts();
    ASSERT_EQ(current(first), "row " + std::to_string(i));
    ASSERT_EQ(current(second), "row " + std::to_string(count + 1 - i));
    // While both rowsets are half read, the same connection runs a failing command, a short query
    // and a look at the table's columns. Where an error aborts a whole transaction, as in
    // PostgreSQL, it must not take the open rowsets with it.
    if (i % 700 == 0) {
      DbHandle failed = 0;
      EXPECT_NE(driver_->DbExecuteQuery(connection_, 3, nullptr, nullptr, u"SELECT x FROM nowhere", {}, failed, nullptr,
                                        &error_),
                DbErr_NoError);
      EXPECT_NE(texts().find("nowhere"), std::string::npos) << texts();
      EXPECT_EQ(rows(u"SELECT t FROM numbers WHERE n = 7").size(), 1u);
      std::optional<Owned<DbTableInfo>> table;
      expectNoError(driver_->DbFetchTableInfo(connection_, u"numbers", {}, table, &error_));
    }
  }
  EXPECT_EQ(move(first, DbRead_Next), DbErr_NoMoreRecords);
  driver_->DbCloseRowset(first);
  driver_->DbCloseRowset(second);
}

TEST_F(DriverRowsets, MaximumOfRecords) {
  makeNumbers(2500);
  for (const bool scrolls : {false, true}) {
    // The maximum lies below, just at and above the 2500 rows there are, so the expected counts
    // are 3, 2000, 2500 and 2500.
    for (const int maximum : {3, 2000, 2500, 9999}) {
      const int count = std::min(maximum, 2500);
      DbQueryOptionsBlock options;
      options.maximumRecords = maximum;
      options.scrollableCursorRequired = scrolls;
      const DbHandle rowset = open(u"SELECT n, t FROM numbers ORDER BY n", &options);
      // A rowset that doesn't scroll may answer NotImplemented as long as its end hasn't been
      // reached. If it gives a count even so, the count has to be right, with the maximum taken
      // into account.
      const auto expectCount = [&](bool isKnown) {
        std::uint32_t told = 0;
        const DbErr status = driver_->DbGetNRecords(rowset, told);
        if (!isKnown && status == DbErr_NotImplemented) return;
        EXPECT_EQ(told, static_cast<std::uint32_t>(count)) << status;
      };
      expectCount(scrolls);
      for (int i = 1; i <= count; ++i) ASSERT_EQ(move(rowset, DbRead_Next), DbErr_NoError);
      EXPECT_EQ(current(rowset), "row " + std::to_string(count));
      EXPECT_EQ(move(rowset, DbRead_Next), DbErr_NoMoreRecords);
      expectCount(true);
      // There are rows, though they may be gone.
      const DbErr first = move(rowset, DbRead_First);
      // NoMoreRecords would make a full rowset look empty, so a forward one may only say that it
      // can't go back.
      EXPECT_TRUE(first == DbErr_NoError || (!scrolls && first == DbErr_CannotGoBack)) << first;
      if (scrolls) {
        EXPECT_EQ(move(rowset, DbRead_Last), DbErr_NoError);
        EXPECT_EQ(current(rowset), "row " + std::to_string(count));
      }
      driver_->DbCloseRowset(rowset);
    }
  }
}

TEST_F(DriverRowsets, FieldsByName) {
  const DbHandle rowset = open(u"SELECT 1 AS a, 2 AS b, 3 AS a");
  ASSERT_EQ(move(rowset, DbRead_First), DbErr_NoError);
  const auto bind = [&](std::u16string_view name, std::uint32_t occurrence, DbHandle& binding) {
    DbBindInfo field;
    SetDbBindInfoFieldName(field, name);
    field.occurrence = occurrence;
    bool usesClientBuffer = false;
    const DbErr status = driver_->DbBindToField(rowset, field, usesClientBuffer, binding, &error_);
    // The name set above belongs to the record and is freed with it, so a binding must not depend
    // on it after the call.
    freeRecord(field);
    return status;
  };
  DbHandle binding = 0;
  // Names are found regardless of case, and occurrences count from 0. "A" with 1 is therefore the
  // second column named a, whose value is 3.
  expectNoError(bind(u"A", 1, binding));
  Variant value;
  expectNoError(driver_->DbReadVariantColumnValue(rowset, binding, QEInt32sValue, 4, value, &error_));
  EXPECT_EQ(show(value), "3:3");
  EXPECT_NE(bind(u"c", 0, binding), DbErr_NoError);
  driver_->DbCloseRowset(rowset);
}

// Sanitizers count no memory, and see to other faults.
TEST_F(DriverRowsets, TakeNoMoreMemoryForMoreRows) {
  if (isMariaDb()) return;  // its driver reads them all at once
  makeTable(u"many", u"n INTEGER, t VARCHAR(100)");
  run(u"INSERT INTO many WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r WHERE n < 200000) "
      u"SELECT n, 'the row with the number ' || n FROM r");
  QueryDefinition query;
  DbTableInfo* table = query.addTable(u"many");
  query.select(field(table, u"n"));
  query.select(field(table, u"t", QEStringValue));
  query.where(criterion(field(table, u"n"), greater, number(0)));
  // Bytes that malloc has given out and not got back, so the figure must be taken again while the
  // rowset is still open.
  const std::size_t before = mallinfo2().uordblks;
  DbHandle rowset = 0;
  expectNoError(driver_->DbExecuteQuery(connection_, 2, &*query, nullptr, u"", {}, rowset, nullptr, &error_));
  ASSERT_EQ(move(rowset, DbRead_First), DbErr_NoError);
  for (int i = 1; i < 200'000; ++i) ASSERT_EQ(move(rowset, DbRead_Next), DbErr_NoError);
  // The texts have 25 to 30 characters, so 200,000 of them would take more than five million bytes
  // even at one byte each. Keeping the rows read would thus exceed the limit.
  EXPECT_LT(mallinfo2().uordblks, before + 4'000'000);
  EXPECT_EQ(current(rowset), "the row with the number 200000");
  driver_->DbCloseRowset(rowset);
}

// The first rows come soon, and a million take few round trips to a distant server.
TEST_F(DriverRowsets, AskForMoreAtATimeTheMoreAreRead) {
  if (!isPostgres()) GTEST_SKIP() << "needs a driver that asks for some rows at a time";
  const struct {
    std::u16string_view column;
    // The largest portion expected. For rows of 9000 characters it stays at 2000, as big portions
    // of wide rows would take too much memory.
    int mostAtATime;
  } cases[] = {{u"1", 12'000}, {u"'short'::text", 12'000}, {u"repeat('x', 9000)", 2000}};
  // How many rows the server has given, which counts them in a sequence.
  std::optional<Owned<DbLogonInfo>> returned;
  // A connection of its own, so that asking for the count doesn't disturb the rowset being
  // measured. Values taken from a sequence show at once to other sessions, even within an open
  // transaction.
  DbHandle observer = 0;
  expectNoError(driver_->DbLogonServer(*logonTo(connectionString()), returned, false, u"", observer, &error_));
  const auto given = [&] {
    DbHandle rowset = 0;
    expectNoError(driver_->DbExecuteQuery(observer, 3, nullptr, nullptr, u"SELECT last_value::integer FROM given", {},
                                          rowset, nullptr, &error_));
    // The shown value has the form "3:2000", and the first two characters are the type and the
    // colon.
    return std::stoi(show(readAll(rowset)[0][0]).substr(2));
  };
  for (const auto& [column, mostAtATime] : cases) {
    SCOPED_TRACE(toUtf8(column));
    run(u"CREATE SEQUENCE given");
    const DbHandle rowset =
        open(u"SELECT nextval('given')::integer, " + std::u16string(column) + u" FROM generate_series(1, 30000)");
    int before = 0;
    int most = 0;
    for (int read = 1; read <= 30'000; ++read) {
      ASSERT_EQ(move(rowset, DbRead_Next), DbErr_NoError);
      // Rows up to before had already been given at the last look. The server is asked again just
      // when reading goes beyond them, which is when a new portion has come.
      if (read <= before) continue;
      const int now = given();
      // A portion may be no larger than the number of rows read so far, or 2000 at the start.
      // After 4000 rows at most 4000 more may come, so a host that stops early has caused little
      // needless work.
      EXPECT_LE(now - before, std::max(2000, before)) << before;
      most = std::max(most, now - before);
      before = now;
    }
    EXPECT_EQ(most, mostAtATime);
    driver_->DbCloseRowset(rowset);
    // Dropped after the rowset that uses it is closed, and made anew so that the next case counts
    // from the start.
    run(u"DROP SEQUENCE given");
  }
  // Rows that take long are waited for more often, so that a host can show them and cancel the rest.
  run(u"CREATE SEQUENCE given");
  const DbHandle rowset = open(u"SELECT nextval('given')::integer, pg_sleep(0.0005) FROM generate_series(1, 4000)");
  // One row more than 2000, so that if the first portion was that large, the next one has begun.
  // Another 2000 would bring the count to 4000, at two seconds or more of sleep for the whole.
  for (int read = 1; read <= 2001; ++read) ASSERT_EQ(move(rowset, DbRead_Next), DbErr_NoError);
  EXPECT_LT(given(), 3000);
  driver_->DbCloseRowset(rowset);
  run(u"DROP SEQUENCE given");
  driver_->DbLogoffServer(observer);
}

// To ask a distant server for fewer rows at a time would only take longer.
TEST_F(DriverRowsets, ComeInFewPortionsWhenTheWayGetsLonger) {
  using namespace std::chrono_literals;
  const std::uint16_t port = serverPort();
  if (!isPostgres() || !port) GTEST_SKIP() << "needs a server on this machine that gives rows in portions";
  Relay relay(port);
  const DbHandle connection = logOnThrough(relay);
  // Set after the logon, which should not be slowed, and before the query, whose portions are to
  // be measured.
  relay.delay(300ms);
  // If a portion takes at least 300 ms, no more than 33 of them fit into ten seconds. Portions of
  // 500 rows would need 40 for the 20,000, and the count would fall short.
  const auto deadline = std::chrono::steady_clock::now() + 10s;
  DbHandle rowset = 0;
  expectNoError(driver_->DbExecuteQuery(connection, 3, nullptr, nullptr, u"SELECT * FROM generate_series(1, 20000)", {},
                                        rowset, nullptr, &error_));
  int count = 0;
  while (move(rowset, DbRead_Next) == DbErr_NoError && std::chrono::steady_clock::now() < deadline) ++count;
  EXPECT_EQ(count, 20'000);
  driver_->DbCloseRowset(rowset);
  driver_->DbLogoffServer(connection);
}

TEST_F(DriverRowsets, SourceThatGoesAway) {
  makeTable(u"big", u"n INTEGER, t VARCHAR(1000)");
  // Gives 900 * 20 = 18,000 rows of 900 characters, some 16 million bytes, so that much is still
  // unread when the source goes away after the first row.
  run(u"INSERT INTO big WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r WHERE n < 900) SELECT r.n, '" +
      std::u16string(900, u'x') + u"' FROM r, r AS more WHERE more.n <= 20");
  // A connection of its own, for it breaks.
  const auto logOn = [&] {
    std::optional<Owned<DbLogonInfo>> returned;
    DbHandle connection = 0;
    expectNoError(driver_->DbLogonServer(*logonTo(connectionString()), returned, false, u"", connection, &error_));
    return connection;
  };
  // Returns the status instead of expecting success, because a query on the broken connection is
  // meant to fail.
  const auto openOn = [&](DbHandle connection, const std::u16string& command, DbHandle& rowset) {
    return driver_->DbExecuteQuery(connection, 3, nullptr, nullptr, command, {}, rowset, nullptr, &error_);
  };
  const DbHandle broken = logOn();
  DbHandle rowset = 0;
  if (!isSqlite()) {
    expectNoError(openOn(broken, isMariaDb() ? u"SELECT connection_id()" : u"SELECT pg_backend_pid()", rowset));
    std::u16string id = fromUtf8(show(readAll(rowset)[0][0]));
    // Drops the type that show puts before the colon and leaves the bare number of the session,
    // which connection_ then ends from outside.
    id.erase(0, id.find(u':') + 1);
    expectNoError(openOn(broken, u"SELECT n, t FROM big", rowset));
    ASSERT_EQ(move(rowset, DbRead_First), DbErr_NoError);
    run(isMariaDb() ? u"KILL " + id : u"SELECT pg_terminate_backend(" + id + u")");
  } else {
    expectNoError(openOn(broken, u"SELECT n, t FROM big", rowset));
    ASSERT_EQ(move(rowset, DbRead_First), DbErr_NoError);
    // SQLite has no session to end. Cutting its file down to a small part of its size makes the
    // pages of the later rows unreadable.
    std::filesystem::resize_file(directory_.path() / "test.db", 100'000);
  }
  // Starts at 1 for the row that First has read, so a count of 18,000 means that nothing was lost
  // and the end is a true one.
  int count = 1;
  DbErr status = move(rowset, DbRead_Next);
  for (; status == DbErr_NoError; ++count) status = move(rowset, DbRead_Next);
  if (!isMariaDb() || count != 18'000) {  // its driver may have them all already
    EXPECT_NE(status, DbErr_NoMoreRecords);
    EXPECT_NE(texts(), "");
  }
  // An error has to be repeated. If a second Next reported the end, a host could take the rows so
  // far for the full result.
  EXPECT_EQ(move(rowset, DbRead_Next), status);  // not the end of the rows
  DbHandle other = 0;
  EXPECT_NE(openOn(broken, u"SELECT MAX(t) FROM big", other), DbErr_NoError);
  // The advice to open the connection again is expected from the servers but not from SQLite,
  // where a new connection would find the same damaged file.
  EXPECT_EQ(texts().find("Close it and open it again.") == std::string::npos, isSqlite()) << texts();
  // The connection is logged off before its rowset is closed, and both have to succeed although
  // the source is gone.
  EXPECT_EQ(driver_->DbLogoffServer(broken), DbErr_NoError);
  EXPECT_EQ(driver_->DbCloseRowset(rowset), DbErr_NoError);

  if (isSqlite()) return;  // its file stays broken
  const DbHandle again = logOn();
  expectNoError(openOn(again, u"SELECT n FROM big", rowset));
  EXPECT_EQ(readAll(rowset).size(), 18'000u);
  driver_->DbLogoffServer(again);
}

TEST_F(DriverRowsets, ConnectionThatBreaksAmidThem) {
  const std::uint16_t port = serverPort();
  if (!port) GTEST_SKIP() << "needs a server on a port of this machine";
  makeTable(u"big", u"n INTEGER, t VARCHAR(1000)");
  run(u"INSERT INTO big WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r WHERE n < 900) SELECT r.n, '" +
      std::u16string(900, u'x') + u"' FROM r, r AS more WHERE more.n <= 20");
  // The limits are far below the roughly 16 million bytes of the table, so the relay breaks off at
  // different points while rows are still to come.
  for (const std::size_t bytes : {1'000'000, 4'000'000, 9'000'000}) {
    SCOPED_TRACE(bytes);
    const Relay relay(port, bytes);
    const DbHandle connection = logOnThrough(relay);
    DbHandle rowset = 0;
    // The break may already show in this call or not before a later move, so one status is carried
    // through both. In the first case there may be no rowset to close.
    DbErr status =
        driver_->DbExecuteQuery(connection, 3, nullptr, nullptr, u"SELECT n, t FROM big", {}, rowset, nullptr, &error_);
    while (status == DbErr_NoError) status = move(rowset, DbRead_Next);
    EXPECT_NE(status, DbErr_NoMoreRecords);
    EXPECT_NE(texts().find("Close it and open it again."), std::string::npos) << texts();
    if (rowset) driver_->DbCloseRowset(rowset);
    EXPECT_EQ(driver_->DbLogoffServer(connection), DbErr_NoError);
  }
}

// The queries would take longer than any test may. The second one can't begin before the first has ended.
TEST_F(DriverRowsets, CanceledFromAnotherThread) {
  using namespace std::chrono_literals;
  const std::u16string forever =
      isSqlite()    ? u"WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r) SELECT COUNT(*) FROM r"
      : isMariaDb() ? u"SELECT sleep(1000)"
                    : u"SELECT pg_sleep(1000)";
  std::latch areCalled{2};
  const auto query = [&] {
    areCalled.count_down();
    DbHandle rowset = 0;
    // No error record is passed, since error_ belongs to the fixture and two threads would write
    // to it at once.
    return driver_->DbExecuteQuery(connection_, 3, nullptr, nullptr, forever, {}, rowset, nullptr);
  };
  auto first = std::async(std::launch::async, query), second = std::async(std::launch::async, query);
  areCalled.wait();
  // The latch tells that both threads are about to call, not that they are within the driver. The
  // pause gives them time to get there, one running its query and the other waiting for it.
  std::this_thread::sleep_for(300ms);
  // One cancel has to end both calls, the waiting one as well, or the second would start its
  // endless query once the first is gone.
  EXPECT_EQ(driver_->DbCancelQuery(connection_, 0), DbErr_NoError);
  EXPECT_EQ(first.get(), DbErr_Canceled);
  EXPECT_EQ(second.get(), DbErr_Canceled);
  // The cancel must not linger: the next query on the same connection has to run as usual.
  EXPECT_EQ(rows(u"SELECT 1").size(), 1u);
}

}  // namespace
}  // namespace tv
