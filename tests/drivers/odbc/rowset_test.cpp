#include "odbc/rowset.h"

#include <gtest/gtest.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>

namespace tv::odbc {
namespace {

// Some drivers let SQLGetData read only what isn't bound, and only from left to right.
TEST(OdbcRowset, ReadsLongValuesOfSourcesThatReadThemOnce) {
  const auto source = std::make_shared<Source>(u"DRIVER=SQLite3;Database=:memory:;StepAPI=1;BigInt=1");
  const auto statement = std::make_shared<Statement>(source);
  statement->prepare(
      u"SELECT 1 AS a, 'first' AS b, 5 AS c, x'0102' AS d UNION ALL SELECT 2, NULL, 6, NULL UNION ALL "
      u"SELECT 3, printf('%.*c', 9000, 'x'), 7, zeroblob(5000)");
  statement->execute();
  Rowset rowset(statement, {.types = {QEInt32sValue, QEStringValue, QEInt32sValue, QEBlobValue}});

  std::string read;
  for (DbErr status = rowset.readRecord(DbRead_First, 0, true); status == DbErr_NoError;
       status = rowset.readRecord(DbRead_Next, 0, false)) {
    for (DbHandle column = 1; column <= 4; ++column) {
      Variant value;
      rowset.readColumnValue(column, QEUnknownValue, 0, value);
      if (value.vt == (VT_ARRAY | VT_UI1)) {
        std::int32_t last = 0;
        SafeArrayGetUBound(value.parray, 1, &last);
        read += std::to_string(last + 1) + " bytes";
      } else if (value.vt == VT_BSTR) {
        read += std::to_string(SysStringLen(value.bstrVal)) + " characters";
      } else {
        read += value.vt == VT_EMPTY ? "null" : std::to_string(value.lVal);
      }
      read += ", ";
    }
  }
  EXPECT_EQ(read, "1, 5 characters, 5, 2 bytes, 2, null, 6, null, 3, 9000 characters, 7, 5000 bytes, ");
}

}  // namespace
}  // namespace tv::odbc
