// What a source holds arrives as it is.

#include <tvplatform/text.h>

#include <limits>

#include "driverkit/dates.h"
#include "driverkit/variant_dates.h"
#include "drivers/source_under_test.h"

namespace tv {
namespace {

// Pairs literals of SQL with the Variant that each must come back as. The expected values are
// built by the helpers below, and the tests compare them as the texts that show makes, so a
// difference of type counts as much as one of content.
class DriverValues : public SourceUnderTest {
 protected:
  struct Value {
    // Goes into the INSERT as it stands, so texts and dates carry their quotes here.
    std::u16string literal;
    Variant expected;
  };
  struct Column {
    std::u16string type;
    std::vector<Value> values;
  };

  // The sign is kept apart from the digits, as DECIMAL has it: decimal(12345678905000, 4) is
  // 1234567890.5, and a negative number is its magnitude with isNegative set. Hi32 stays zero, so
  // magnitudes end at 64 bits.
  static Variant decimal(std::uint64_t magnitude, std::uint8_t scale, bool isNegative = false) {
    DECIMAL value{};
    value.Lo64 = magnitude;
    value.scale = scale;
    value.sign = isNegative ? 0x80 : 0;
    return Variant(value);
  }
  // The time is in seconds since midnight, and noDbTime makes a date alone. The milliseconds are
  // scaled to nanoseconds: 86399 and 123 give 23:59:59.123.
  static Variant date(std::int32_t year, std::int32_t month, std::int32_t day, std::int32_t time = noDbTime,
                      std::uint32_t milliseconds = 0) {
    return Variant::fromDate(DbDateToVariantDate({MakeDbDate(year, month, day), time, milliseconds * 1'000'000}));
  }
  static Variant time(std::int32_t seconds) { return Variant::fromDate(DbDateToVariantDate({noDbDate, seconds, 0})); }
  // The length comes from the view and not from a closing zero, so content may hold zero bytes, as
  // the blob 00ff7f does.
  static Variant bytes(std::string_view content) {
    SafeArray array(VT_UI1, static_cast<std::uint32_t>(content.size()));
    // The temporary ArrayAccess lives until the end of this statement and so covers the whole
    // copy.
    content.copy(ArrayAccess<char>(array.get()).data(), content.size());
    return Variant(std::move(array), VT_UI1);
  }

  // Not static, because the types, literals and expected values depend on the database under test.
  // Each call builds the list anew.
  std::vector<Column> columns() const {
    // SQLite has one type of integer.
    const auto integer = [&](std::int32_t value) {
      // Widened before std::abs, as the magnitude of INT32_MIN doesn't fit 32 bits: -2147483648
      // becomes 2147483648 with the sign set.
      return isSqlite() ? decimal(std::abs(std::int64_t{value}), 0, value < 0) : Variant(value);
    };
    // MariaDB's is a number of one byte.
    const auto boolean = [&](bool value) {
      if (!isMariaDb()) return Variant(value);
      Variant number(std::int32_t{value});
      // Converts in place from 32 bits to VT_I1, since the expected type must match and not just
      // the number.
      VariantChangeType(&number, &number, 0, VT_I1);
      return number;
    };
    // Limits of each type stand beside ordinary values. The DECIMAL(18,4) is expected with all
    // four decimals, 12345678905000 at scale 4, but from SQLite as 12345678905 at scale 1. On
    // MariaDB, BIT(1) gives a true boolean where BOOLEAN gives a number.
    return {
        {u"INTEGER", {{u"0", integer(0)}, {u"-2147483648", integer(INT32_MIN)}, {u"2147483647", integer(INT32_MAX)}}},
        {u"BIGINT",
         {{u"9223372036854775807", decimal(INT64_MAX, 0)}, {u"-9223372036854775807", decimal(INT64_MAX, 0, true)}}},
        {u"DOUBLE PRECISION",
         {{u"0.5", Variant(0.5)},
          {u"-1e300", Variant(-1e300)},
          {u"1e-300", Variant(1e-300)},
          {u"-1.7976931348623157e308", Variant(std::numeric_limits<double>::lowest())}}},
        {u"DECIMAL(18,4)", {{u"1234567890.5", decimal(isSqlite() ? 12345678905 : 12345678905000, isSqlite() ? 1 : 4)}}},
        {u"VARCHAR(200)",
         {{u"''", Variant(u"")},
          {u"'It''s \"so\" -- ; {x} [y] %'", Variant(u"It's \"so\" -- ; {x} [y] %")},
          {u"'\U0001F600 Käse \u4E16'", Variant(u"\U0001F600 Käse \u4E16")},
          {u"' \n\t '", Variant(u" \n\t ")}}},
        {u"DATE",
         {{u"'2026-12-31'", date(2026, 12, 31)},
          {u"'1850-02-03'", date(1850, 2, 3)},
          {u"'9999-12-31'", date(9999, 12, 31)}}},
        {u"TIME", {{u"'00:00:00'", time(0)}, {u"'23:59:59'", time(86399)}}},
        {isMariaDb() ? u"DATETIME(3)" : u"TIMESTAMP",
         {{u"'2026-12-31 23:59:59.123'", date(2026, 12, 31, 86399, 123)},
          {u"'1850-02-03 06:00:00'", date(1850, 2, 3, 21600)}}},
        {u"BOOLEAN", {{u"true", boolean(true)}, {u"false", boolean(false)}}},
        {isMariaDb() ? u"BIT(1)" : u"BOOLEAN", {{u"true", Variant(true)}, {u"false", Variant(false)}}},
        {blobType(), {{blob(u"00ff7f"), bytes({"\0\xFF\x7F", 3})}, {blob(u"20"), bytes(" ")}}},
    };
  }
};

// Each type goes through its values and null at a pace of its own.
TEST_F(DriverValues, RowsOfEveryType) {
  // A column of n values repeats after n + 1 rows, which is 2 to 5 here. All columns together
  // repeat after 60 rows, so 1000 rows hold each combination that can occur many times over.
  constexpr std::size_t rowCount = 1000;
  const std::vector<Column> columns = this->columns();
  // Used both for writing and for checking, so the two can't disagree. A null pointer stands for
  // NULL, and comes after the last value: with three values, row 3 is null and row 4 starts again.
  const auto valueAt = [&](std::size_t row, std::size_t column) -> const Value* {
    const std::vector<Value>& values = columns[column].values;
    const std::size_t index = row % (values.size() + 1);
    return index == values.size() ? nullptr : &values[index];
  };

  std::u16string types = u"id INTEGER";
  for (std::size_t i = 0; i < columns.size(); ++i) types += u", c" + toText(std::int64_t(i)) + u" " + columns[i].type;
  makeTable(u"every_type", types);
  std::u16string rows;
  for (std::size_t row = 0; row < rowCount; ++row) {
    rows += (row ? u", (" : u"(") + toText(std::int64_t(row));
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const Value* value = valueAt(row, i);
      rows += u", " + (value ? value->literal : u"NULL");
    }
    rows += u")";
  }
  // One statement carries all the rows, so its text is long as well.
  run(u"INSERT INTO every_type VALUES " + rows);

  const std::vector<Row> read = this->rows(u"SELECT * FROM every_type ORDER BY id");
  ASSERT_EQ(read.size(), rowCount);
  for (std::size_t row = 0; row < rowCount; ++row) {
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const Value* value = valueAt(row, i);
      // The id is column 0 of the result, so column i of the list is found at i + 1.
      EXPECT_EQ(show(read[row][i + 1]), value ? show(value->expected) : "empty")
          << "row " << row << ", " << toUtf8(columns[i].type);
    }
  }
}

TEST_F(DriverValues, DatesThatAreNoneOfAVariantAreTexts) {
  if (!isPostgres()) GTEST_SKIP() << "has no such dates";
  // Ordinary and extreme dates share one row, so each value has to choose its own type. The query
  // ends in a remark with a semicolon in it, which must not be taken for the end of a command.
  const Row row = rows(
                      u"SELECT DATE 'infinity', TIMESTAMP '-infinity', DATE '0144-03-15 BC', "
                      u"TIMESTAMP '0144-03-15 10:11:12 BC', DATE '12026-03-15', DATE '2026-02-28', "
                      u"TIMESTAMPTZ '9999-12-31 23:59:59' -- a remark;")
                      .at(0);
  const std::u16string_view texts[] = {u"infinity", u"-infinity", u"0144-03-15 BC", u"0144-03-15 10:11:12 BC",
                                       u"12026-03-15"};
  for (std::size_t i = 0; i < std::size(texts); ++i) EXPECT_EQ(show(row[i]), show(Variant(texts[i])));
  // Dates within a Variant's range stay dates, even in a row whose other values turned into texts.
  EXPECT_EQ(show(row[5]), show(date(2026, 2, 28)));
  EXPECT_EQ(show(row[6]), show(date(9999, 12, 31, MakeDbTime(23, 59, 59))));
}

TEST_F(DriverValues, OfCommandsThatWriteThem) {
  if (!isPostgres()) GTEST_SKIP() << "has no such commands";
  makeTable(u"dates", u"id SERIAL, d DATE");
  const std::u16string insert = u"INSERT INTO dates (d) VALUES ('infinity') RETURNING ";
  // The dollar quotes let the body hold 'infinity' without doubling its quotes.
  run(u"CREATE FUNCTION write_date() RETURNS SETOF DATE LANGUAGE sql AS $$ " + insert + u"d $$");
  // The number before the colon is the type of the Variant: 8 is a text, 3 a 32-bit integer. Each
  // command inserts exactly one row. The order matters, since the third expects the id 3 that
  // SERIAL gives after two earlier inserts.
  const std::pair<std::u16string, std::string> commands[] = {
      {insert + u"d", "8:infinity"},
      {u"{call write_date()}", "8:infinity"},
      {u"WITH written AS (" + insert + u"id) SELECT id FROM written", "3:3"},
      {u"WITH written AS (" + insert + u"id) SELECT DATE '2026-02-28' FROM written", show(date(2026, 2, 28))},
      {u"WITH \"select\" (d) AS (" + insert + u"d) /* it's */ SELECT d FROM \"select\"", "8:infinity"},
  };
  std::size_t count = 0;
  for (const auto& [command, expected] : commands) {
    SCOPED_TRACE(toUtf8(command));
    // Opened here but read only after the count below, so the count shows what opening alone has
    // done.
    const DbHandle rowset = open(command);
    // The changes are there before the rows are read, for others, too.
    std::optional<Owned<DbLogonInfo>> returned;
    DbHandle other = 0, counted = 0;
    expectNoError(driver_->DbLogonServer(*logonTo(connectionString()), returned, false, u"", other, &error_));
    // Asks through a second connection, which sees only what is committed.
    expectNoError(
        driver_->DbExecuteQuery(other, 3, nullptr, nullptr, u"SELECT id FROM dates", {}, counted, nullptr, &error_));
    // The nth command must leave n rows: one that ran twice, or not yet, would be noticed here.
    EXPECT_EQ(readAll(counted).size(), ++count);
    driver_->DbLogoffServer(other);
    EXPECT_EQ(show(readAll(rowset).at(0)[0]), expected);
  }
  // The CREATE above doesn't replace, so it would fail if the function were still there.
  run(u"DROP FUNCTION write_date");
}

TEST_F(DriverValues, LongOnesBesideShortOnes) {
  makeTable(u"long_values", u"id INTEGER, t " + std::u16string(isMariaDb() ? u"LONGTEXT" : u"TEXT") + u", b " +
                                blobType() + u", s VARCHAR(10)");
  std::u16string text;
  // The literal has four UTF-16 units: a, é and the two halves of the emoji. As 70,000 is
  // divisible by four, the text ends with a whole character. In UTF-8 it takes 122,500 bytes.
  for (int i = 0; i < 70'000; ++i) text += u"aé\U0001F600"[i % 4];
  // 300,000 digits of 7 make 150,000 bytes of 0x77, which is the letter w. The third row is one
  // character longer than the second and has no blob, so nothing of the row before may show
  // through.
  run(u"INSERT INTO long_values VALUES (1, 'short', " + blob(u"01") + u", 'x'), (2, '" + text + u"', " +
      blob(std::u16string(300'000, u'7')) + u", 'y'), (3, '" + text + u"!', NULL, 'z')");

  const std::vector<Row> rows = this->rows(u"SELECT id, t, b, s FROM long_values ORDER BY id");
  ASSERT_EQ(rows.size(), 3u);
  EXPECT_EQ(show(rows[0][1]), "8:short");
  // EXPECT_TRUE doesn't print both texts when they differ, which EXPECT_EQ would do at full
  // length.
  EXPECT_TRUE(view(rows[1][1].bstrVal) == text);
  EXPECT_EQ(show(rows[1][2]), show(bytes(std::string(150'000, 'w'))));
  EXPECT_EQ(show(rows[1][3]), "8:y");
  EXPECT_TRUE(view(rows[2][1].bstrVal) == text + u"!");
  EXPECT_EQ(show(rows[2][3]), "8:z");
}

}  // namespace
}  // namespace tv
