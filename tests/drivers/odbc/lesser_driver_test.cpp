// ODBC drivers that lack what the others have.

#include <dlfcn.h>
#include <tvplatform/text.h>

#include "drivers/query_parts.h"
#include "drivers/source_under_test.h"
#include "odbc/odbc_api.h"

// While this is set, the source's driver stands for one that can do less. The functions below are found before those of
// the driver manager.
static bool canDoLess = false;

// RTLD_NEXT skips the definitions in this program and finds the driver manager's. The first
// argument is there only for its type.
template <class Function>
static Function* real(Function*, const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

#pragma GCC visibility push(default)

// Looks up the real function once, at the first call, and passes everything on unless canDoLess is
// set.
SQLRETURN SQL_API SQLNumParams(SQLHSTMT statement, SQLSMALLINT* count) {
  static const auto next = real(SQLNumParams, "SQLNumParams");
  return canDoLess ? SQL_ERROR : next(statement, count);
}

// Only the array for the status of rows is refused. Other attributes still get through, so
// statements keep working.
SQLRETURN SQL_API SQLSetStmtAttr(SQLHSTMT statement, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length) {
  static const auto next = real(SQLSetStmtAttr, "SQLSetStmtAttr");
  return canDoLess && attribute == SQL_ATTR_ROW_STATUS_PTR ? SQL_ERROR : next(statement, attribute, value, length);
}

// Refuses just 64-bit integers, so a caller has to fetch the number as another type.
SQLRETURN SQL_API SQLGetData(SQLHSTMT statement, SQLUSMALLINT column, SQLSMALLINT type, SQLPOINTER value, SQLLEN size,
                             SQLLEN* length) {
  static const auto next = real(SQLGetData, "SQLGetData");
  return canDoLess && type == SQL_C_SBIGINT ? SQL_ERROR : next(statement, column, type, value, size, length);
}

#pragma GCC visibility pop

namespace tv {
namespace {

// The flag is set after the base class is constructed and cleared before it is destroyed, so the
// fixture's own setup and cleanup meet the full driver. Clearing it also keeps later tests in the
// process unaffected.
struct LesserDriver : SourceUnderTest {
  LesserDriver() { canDoLess = true; }
  ~LesserDriver() override { canDoLess = false; }
};

// Each call has to succeed in spite of the refusals, by doing without what is refused and not by
// reporting it.
TEST_F(LesserDriver, TellsItsTablesAndGivesTheirRows) {
  makeTable(u"modest", u"id INTEGER PRIMARY KEY, name VARCHAR(20)");
  run(u"INSERT INTO modest VALUES (1, 'a'), (2, 'b'), (3, 'c')");
  std::optional<Owned<DbTableInfo>> table;
  expectNoError(driver_->DbFetchTableInfo(connection_, u"modest", {}, table, &error_));
  ASSERT_TRUE(table);
  std::vector<Owned<DbFieldInfo>> fields;
  expectNoError(driver_->DbFetchTableFields(connection_, **table, 0, nullptr, nullptr, fields, &error_));
  ASSERT_EQ(fields.size(), 2u);
  // The size is the 20 of VARCHAR(20), so the details of a column still arrive.
  EXPECT_EQ(fields[1]->fieldSize, 20u);
  std::vector<Owned<DbIndexInfo>> indexes;
  expectNoError(driver_->DbFetchTableIndexes(connection_, **table, indexes, &error_));
  // The one index is that of the primary key, as the table declares no other.
  ASSERT_EQ(indexes.size(), 1u);
  EXPECT_TRUE(indexes[0]->isPrimaryKey);

  QueryDefinition query;
  DbTableInfo* const modest = query.addTable(u"modest");
  query.select(field(modest, u"id"));
  // Of a, b and c only the last two are greater than a, hence two rows. The text in the criterion
  // also leads the query past the refused count of parameters.
  query.where(criterion(field(modest, u"name", QEStringValue), greater, text(u"a")));
  DbHandle rowset = 0;
  expectNoError(driver_->DbExecuteQuery(connection_, 2, &*query, nullptr, u"", {}, rowset, nullptr, &error_));
  ASSERT_TRUE(rowset);
  EXPECT_EQ(readAll(rowset).size(), 2u);
}

}  // namespace
}  // namespace tv
