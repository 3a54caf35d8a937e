/*
 * Tests how rowsets give out records and long values, with an in-memory SQLite database behind the
 * ODBC driver manager. A definition of SQLGetInfo in the test program stands before the driver
 * manager's own and looks into a shared map first, so that one driver can pose as several with
 * fewer abilities. A test fills that map before it opens its source, then runs statements and
 * compares the values of a rowset as short texts. The fixture empties the map when the test ends.
 */
#include "odbc/rowset.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>

#include <map>
#include <thread>

#include "odbc/stored_values.h"

// What a test has SQLite say of itself, to stand for sources that can do less.
static std::map<SQLUSMALLINT, SQLUINTEGER> answers;

SQLRETURN SQL_API SQLGetInfo(SQLHDBC connection, SQLUSMALLINT information, SQLPOINTER answer, SQLSMALLINT size,
                             SQLSMALLINT* length) {
  if (const auto given = answers.find(information); given != answers.end()) {
    *static_cast<SQLUINTEGER*>(answer) = given->second;
    return SQL_SUCCESS;
  }
  // RTLD_NEXT finds the definition that comes after this one in the search order. A call by name
  // would end up here again and recurse without end.
  static const auto real = reinterpret_cast<decltype(&SQLGetInfo)>(dlsym(RTLD_NEXT, "SQLGetInfo"));
  return real(connection, information, answer, size, length);
}

namespace tv::odbc {
namespace {

class OdbcRowset : public testing::Test {
 protected:
  // The map outlives the fixture, so answers left in it would change what the next test's source
  // can do.
  ~OdbcRowset() override { answers.clear(); }

  static std::shared_ptr<Source> open() {
    // Each connection to :memory: has a database of its own, so tables are shared just by
    // statements that run on the same source.
    return std::make_shared<Source>(u"DRIVER=SQLite3;Database=:memory:;StepAPI=1;BigInt=1");
  }
  static std::shared_ptr<Statement> run(const std::shared_ptr<Source>& source, std::u16string_view text) {
    auto statement = std::make_shared<Statement>(source);
    statement->prepare(text);
    statement->execute();
    return statement;
  }
  // Turns a value into a text that is easy to compare: long values are given by their size, so
  // 5000 zero bytes read "5000 bytes".
  static std::string value(Rowset& rowset, DbHandle column) {
    Variant value;
    rowset.readColumnValue(column, QEUnknownValue, 0, value);
    if (value.vt == VT_EMPTY) return "null";
    if (value.vt == VT_BSTR) return std::to_string(SysStringLen(value.bstrVal)) + " characters";
    if (value.vt != (VT_ARRAY | VT_UI1)) return std::to_string(value.lVal);
    std::int32_t last = 0;
    SafeArrayGetUBound(value.parray, 1, &last);
    // The upper bound is the last index, counted from 0, hence the one added.
    return std::to_string(last + 1) + " bytes";
  }
};

// Some drivers let SQLGetData read only what isn't bound, and only from left to right.
TEST_F(OdbcRowset, ReadsLongValuesOfSourcesThatReadThemOnce) {
  // The same rows must come out whether the source claims none of the extensions or the three of
  // them.
  for (const SQLUINTEGER extensions :
       {SQLUINTEGER{0}, SQLUINTEGER{SQL_GD_ANY_COLUMN | SQL_GD_ANY_ORDER | SQL_GD_BOUND}}) {
    answers = {{SQL_GETDATA_EXTENSIONS, extensions}};
    Rowset::Options options;
    // Short and long columns alternate, so a long value has to be read with another column still
    // behind it. The rows alternate too: a null after a value shows that nothing of the former row
    // is left over.
    options.types = {QEInt32sValue, QEStringValue, QEInt32sValue, QEBlobValue};
    Rowset rowset(run(open(),
                      u"SELECT 1 AS a, 'first' AS b, 5 AS c, x'0102' AS d UNION ALL SELECT 2, NULL, 6, NULL UNION ALL "
                      u"SELECT 3, printf('%.*c', 9000, 'x'), 7, zeroblob(5000) UNION ALL SELECT 4, 'last', 8, NULL"),
                  options);
    std::string read;
    while (rowset.readRecord(DbRead_Next, 0, false) == DbErr_NoError) {
      for (DbHandle column = 1; column <= 4; ++column) read += value(rowset, column) + ", ";
    }
    EXPECT_EQ(read,
              "1, 5 characters, 5, 2 bytes, 2, null, 6, null, 3, 9000 characters, 7, 5000 bytes, "
              "4, 4 characters, 8, null, ");
  }
}

// Where only one statement can run, its rows are read to their end before the next one does.
TEST_F(OdbcRowset, KeepsItsRowsWhileAnotherStatementRuns) {
  constexpr int count = 5000;
  answers = {{SQL_MAX_CONCURRENT_ACTIVITIES, 1}};
  const auto source = open();
  run(source,
      u"CREATE TABLE t AS WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r WHERE n < 5000) "
      u"SELECT n, CASE n % 7 WHEN 0 THEN NULL WHEN 1 THEN zeroblob(n) ELSE x'00' END AS b FROM r");
  // From before the first row, over a few and many rows, to the point where all rows were read but
  // their end wasn't yet met.
  for (const int rowsBefore : {0, 1, 8, 300, count}) {
    for (const bool scrolls : {false, true}) {
      SCOPED_TRACE(rowsBefore);
      // Can be created anew in each round because the round before has dropped it.
      run(source, u"CREATE TABLE copy AS SELECT n, b FROM t");
      Rowset::Options options;
      options.types = {QEInt32sValue, QEBlobValue};
      options.scrolls = scrolls;
      Rowset rowset(run(source, u"SELECT n, b FROM copy ORDER BY n"), options);
      for (int i = 0; i < rowsBefore; ++i) ASSERT_EQ(rowset.readRecord(DbRead_Next, 0, false), DbErr_NoError);
      run(source, u"DROP TABLE copy");  // which SQLite refuses while its rows are being read

      const auto expectRow = [&](int n) {
        // Rows whose number leaves 1 when divided by 7 hold as many bytes as their number: 8 gives
        // "8 bytes", 14 gives "null" and 2501, which leaves 2, gives "1 bytes".
        ASSERT_EQ(value(rowset, 1), std::to_string(n));
        ASSERT_EQ(value(rowset, 2), n % 7 == 0 ? "null" : n % 7 == 1 ? std::to_string(n) + " bytes" : "1 bytes");
      };
      // The current row must still be readable after the other statement, not just those that
      // follow.
      if (rowsBefore) expectRow(rowsBefore);
      for (int i = rowsBefore + 1; i <= count; ++i) {
        ASSERT_EQ(rowset.readRecord(DbRead_Next, 0, false), DbErr_NoError);
        expectRow(i);
      }
      EXPECT_EQ(rowset.readRecord(DbRead_Next, 0, false), DbErr_NoMoreRecords);
      if (!scrolls) continue;
      // Bookmarks are row numbers from 1. These go back and forth, and to rows of short and of
      // long values.
      for (const int n : {1, 4999, 8, 2501}) {
        ASSERT_EQ(rowset.readRecord(DbRead_Bookmark, n, false), DbErr_NoError);
        expectRow(n);
      }
    }
  }
}

// A driver manager that pools connections gives them back with their temporary tables.
TEST_F(OdbcRowset, FindsValuesOverAConnectionThatWasUsedBefore) {
  const auto source = open();
  StoredValues::makeTable(source);
  // The second call meets the table of the first one on the same connection and has to cope with
  // it.
  EXPECT_NO_THROW(StoredValues::makeTable(source));
}

TEST_F(OdbcRowset, GivesItsRowsWhileOtherThreadsUseTheSource) {
  constexpr int count = 6000;
  answers = {{SQL_MAX_CONCURRENT_ACTIVITIES, 1}};
  const auto source = open();
  run(source,
      u"CREATE TABLE t AS WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r WHERE n < 6000) "
      u"SELECT n, zeroblob(n % 2000) AS b FROM r");
  const auto readAll = [&] {
    Rowset::Options options;
    options.types = {QEInt32sValue, QEBlobValue};
    // Held until the rowset has its statement, so that no thread waiting for this lock can run its
    // own in between. The reading is done without it, as that is what the test is about.
    auto lock = source->lock();
    auto statement = run(source, u"SELECT n, b FROM t ORDER BY n");
    Rowset rowset(std::move(statement), options);
    lock.unlock();
    int n = 0;
    while (rowset.readRecord(DbRead_Next, 0, false) == DbErr_NoError) {
      ++n;
      ASSERT_EQ(value(rowset, 1), std::to_string(n));
      // Every 2000th row has a blob of no bytes, which is expected as "null".
      ASSERT_EQ(value(rowset, 2), n % 2000 ? std::to_string(n % 2000) + " bytes" : "null");
    }
    EXPECT_EQ(n, count);
  };
  // Declared last and so destroyed first: the threads are joined while the source and the lambda
  // they refer to still exist, and before the fixture clears the answers.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) threads.emplace_back(readAll);
}

}  // namespace
}  // namespace tv::odbc
