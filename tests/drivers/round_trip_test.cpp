// A value that was read finds its row again, whatever its type: rows of a child are looked up so.

#include <tvplatform/text.h>

#include <algorithm>

#include "core/value_conversion.h"
#include "drivers/query_parts.h"
#include "drivers/source_under_test.h"
#include "odbc/sql/date_texts.h"

namespace tv {
namespace {

// A column to be tested, with SQL literals for it. Each literal gets a row of its own, whose id is
// its place in the list.
struct StoredColumn {
  std::u16string type;
  std::vector<std::u16string> literals;
};

// Helpers that go through the driver as a query of the engine does. fieldOf takes the description
// of a column from the source, found builds a query with one condition on it, and rowsOf runs that
// query. planOf has the command built without running it as a query, and asks SQLite how it would
// go about it.
class RoundTrip : public SourceUnderTest {
 protected:
  // The types that the sources share, followed by those of the source under test. The literals lie
  // at the edges: smallest and largest numbers, fractions that binary numbers can't hold exactly,
  // quotes, blanks and a backslash in texts.
  std::vector<StoredColumn> columns() {
    std::vector<StoredColumn> columns = {
        {u"INTEGER", {u"0", u"-2147483648", u"2147483647"}},
        {u"SMALLINT", {u"0", u"-32768"}},
        {u"BIGINT", {u"9223372036854775807", u"-9223372036854775807", u"5"}},
        {u"DOUBLE PRECISION", {u"0.1", u"-1e300", u"0.3333333333333333", u"5", u"123456789.125"}},
        {u"REAL", {u"0.1", u"0.3333333333", u"5", u"1234567.9", u"1e30"}},
        {u"FLOAT", {u"0.1", u"5"}},
        {u"DECIMAL(18,4)", {u"0.1", u"12345678901234.5678", u"5"}},
        {u"NUMERIC(28,10)", {u"123456789012345678.0123456789", u"0.5"}},
        {u"VARCHAR(40)", {u"''", u"'It''s'", u"'\U0001F600 Käse'", u"' blanks '", u"'5'", u"'a\\b'"}},
        {u"CHAR(10)", {u"'abc'", u"'abcdefghij'"}},
        {u"DATE", {u"'2026-12-31'", u"'1850-02-03'"}},
        {u"TIME", {u"'00:00:00'", u"'23:59:59'"}},
        {u"BOOLEAN", {u"true", u"false"}},
    };
    const auto add = [&](std::vector<StoredColumn> more) { std::ranges::move(more, std::back_inserter(columns)); };
    // SQLite keeps what it is given in a column of another type, so the same moment is stored in
    // several forms, beside numbers and texts that are no dates. The last column has no type at
    // all.
    if (isSqlite()) {
      add({{u"DATETIME",
            {u"'2026-01-05'", u"'2026-01-05 00:00:00'", u"'2026-01-05 00:00:00.000'", u"'2026-01-05T00:00:00'",
             u"'2026-01-05T00:00Z'", u"'2026-01-05 10:20:30.1239'", u"'2026-01-05T10:20:30.123'",
             u"'2026-01-05 23:59:59.9999'", u"'2026-01-06'", u"'no date'", u"20260105", u"1700000000", u"1.5"}},
           {u"TIME", {u"'10:20'", u"'10:20:00'", u"'10:20:00.000Z'", u"'10:20:00.5'", u"'10:20Z'"}},
           {u"NUMERIC",
            {u"12345678901234600", u"12345678901234601", u"123456789012345678", u"12345678901234567890", u"0.1",
             u"5.000000000000001"}},
           {u"REAL",
            {u"1234567890123456.7", u"-1234567890123455.0", u"0.99999999999999996", u"3.3333333333333333e299",
             u"1.7976931348623157e308", u"-1.7976931348623157e308", u"5e-324", u"9e999"}},
           {u"TEXT", {u"'text'", u"5"}},
           {u"BOOLEAN", {u"true", u"'true'", u"'TRUE'", u"'True'", u"false", u"'false'"}},
           {u"INTEGER", {u"5", u"5.5", u"'five'"}},
           {u"", {u"5", u"'5'", u"0.1"}}});
    } else {
      // The fractions of a second go beyond milliseconds here, and some values differ just in
      // those digits: .123, .1235 and .1239.
      add({{u"TIMESTAMP(6)",
            {u"'2026-01-05 00:00:00'", u"'2026-01-05 10:20:30.1239'", u"'2026-01-05 10:20:30.123'",
             u"'2026-01-05 10:20:30.1235'", u"'2026-01-05 23:59:59.9999'"}},
           {u"TIME(6)", {u"'10:20:30'", u"'10:20:30.5'", u"'10:20:30.123456'"}}});
    }
    if (isPostgres()) {
      add({{u"TIMESTAMPTZ", {u"'2026-01-05 10:20:30.123456'"}},
           {u"TIMETZ", {u"'10:20:30.5'"}},
           {u"MONEY", {u"12.5", u"-0.1", u"1234567.89"}},
           {u"NUMERIC", {u"0.1", u"12345678901234567890"}},
           {u"UUID", {u"'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'"}},
           {u"TEXT", {u"'text'"}},
           {u"\"char\"", {u"'x'"}},
           {u"NAME", {u"'x'"}},
           {u"OID", {u"5", u"4294967295"}},
           {u"JSONB", {u"'{\"a\": 1}'"}},
           {u"INET", {u"'10.0.0.1'"}},
           {u"INTERVAL", {u"'1 day 02:00:00'"}},
           {u"BIT(4)", {u"B'1010'"}},
           {u"BIT(1)", {u"B'1'"}},
           {u"INTEGER[]", {u"'{1,2}'"}}});
    }
    // Unsigned types reach past the signed ones: 18446744073709551615 is the largest number of 64
    // bits, about twice the largest BIGINT.
    if (isMariaDb()) {
      add({{u"TINYINT", {u"-5"}},
           {u"TINYINT UNSIGNED", {u"200"}},
           {u"INT UNSIGNED", {u"4000000000"}},
           {u"FLOAT(10,2)", {u"0.1", u"5"}},
           {u"DOUBLE(10,2)", {u"0.1", u"5"}},
           {u"BIGINT UNSIGNED", {u"18446744073709551615"}},
           {u"YEAR", {u"2026"}},
           {u"DATETIME", {u"'2026-01-05 10:20:30'"}},
           {u"DATETIME(6)", {u"'9999-12-31 23:59:59.998'", u"'9999-12-31 23:59:59.999999'"}},
           {u"ENUM('a','b')", {u"'b'"}},
           {u"SET('a','b')", {u"'a,b'"}},
           {u"JSON", {u"'{\"a\": 1}'"}},
           {u"TEXT", {u"'text'"}}});
    }
    return columns;
  }

  // Asks the driver for the fields, so the value type is the one it reports for the column and not
  // one chosen by the test. The name must be a column of the table, since the search result is
  // used without a check.
  Owned<DbFieldInfo> fieldOf(DbTableInfo* table, std::u16string_view name) {
    std::vector<Owned<DbFieldInfo>> fields;
    expectNoError(driver_->DbFetchTableFields(connection_, *table, 0, nullptr, nullptr, fields, &error_));
    const auto isIt = [&](const Owned<DbFieldInfo>& field) { return textOf(field->name) == name; };
    Owned<DbFieldInfo> field = *std::ranges::find_if(fields, isIt);
    // Ties the field to the table record of the query in which it will stand.
    field->table = table;
    return field;
  }
  std::vector<Row> rowsOf(const QueryDefinition& query) {
    DbHandle rowset = 0;
    const DbErr status = driver_->DbExecuteQuery(connection_, 2, &*query, nullptr, u"", {}, rowset, nullptr, &error_);
    expectNoError(status);
    // After an error there is no rowset to read. The failure is already noted, and the caller goes
    // on with no rows.
    return status == DbErr_NoError ? readAll(rowset) : std::vector<Row>();
  }
  // How SQLite goes about a query without values.
  std::string planOf(const QueryDefinition& query) {
    std::u16string command;
    expectNoError(driver_->DbBuildCommand(connection_, &*query, nullptr, false, command, &error_));
    std::string plan;
    // The fourth column of EXPLAIN QUERY PLAN holds the text of a step; the columns before it are
    // numbers.
    for (const Row& row : rows(u"EXPLAIN QUERY PLAN " + command)) plan += show(row[3]) + '\n';
    return plan;
  }
  // The numbers of the rows whose value passes.
  std::string found(const std::u16string& name, Is test, const Owned<DbValue>& value,
                    std::u16string_view column = u"v") {
    QueryDefinition query;
    DbTableInfo* table = query.addTable(name);
    const Owned<DbFieldInfo> id = fieldOf(table, u"id");
    query.select(id);
    query.where(criterion(fieldOf(table, column), test, value));
    // The order by id makes the result a fixed text that can be compared as a whole.
    query.sortBy(id);
    std::string result;
    // Drops what show puts before the colon, so the rows 0 and 1 give ":0 :1 ".
    for (const Row& row : rowsOf(query)) result += show(row[0]).substr(show(row[0]).find(':')) + ' ';
    return result;
  }
};

// Stores the literals of a column, reads them all back and then looks for each value that was
// read, with four kinds of conditions. What was read is the measure, not the literal, since a
// source may round or pad what it stores.
TEST_F(RoundTrip, ValuesFindTheirRows) {
  std::int64_t number = 0;
  for (const StoredColumn& column : columns()) {
    const std::u16string name = u"round_trip_" + toText(number++);
    makeTable(name, u"id INTEGER, v " + column.type);
    std::int64_t id = 0;
    for (const std::u16string& literal : column.literals) {
      run(u"INSERT INTO " + name + u" VALUES (" + toText(id++) + u", " + literal + u")");
    }
    QueryDefinition all;
    DbTableInfo* table = all.addTable(name);
    const Owned<DbFieldInfo> key = fieldOf(table, u"id");
    all.select(key);
    all.select(fieldOf(table, u"v"));
    // Sorted by id, so the row at an index belongs to the literal at the same index.
    all.sortBy(key);
    const std::vector<Row> rows = rowsOf(all);
    ASSERT_EQ(rows.size(), column.literals.size());
    for (std::size_t row = 0; row < rows.size(); ++row) {
      const std::string read = show(rows[row][1]);
      // Rows that read alike must be found together. If rows 0 and 2 of three show the same text,
      // looking for either expects ":0 :2 " with equal and ":1 " with notEqual.
      std::string equalOnes, otherOnes;
      for (std::size_t i = 0; i < rows.size(); ++i) {
        (show(rows[i][1]) == read ? equalOnes : otherOnes) += ':' + std::to_string(i) + ' ';
      }
      Owned<DbValue> value;
      EXPECT_EQ(VariantToDbValue(rows[row][1], value), DbErr_NoError) << toUtf8(column.type) << ' ' << read;
      // Stands on both sides of each comparison, so a failure tells the type, the literal and the
      // value read.
      const std::string label = toUtf8(column.type + u" " + column.literals[row]) + " read as " + read + ", ";
      EXPECT_EQ(label + "=  " + found(name, equal, value), label + "=  " + equalOnes);
      // No literal is NULL, so each row must turn up under either equal or notEqual.
      EXPECT_EQ(label + "<> " + found(name, notEqual, value), label + "<> " + otherOnes);
      // The value is in the list twice, which must not bring a row twice.
      EXPECT_EQ(label + "in " + found(name, equal, list({value, value})), label + "in " + equalOnes);
      if (column.type.empty()) continue;  // where SQLite puts all numbers before all texts
      // A range from a value to itself, both ends included, means the same as equal. It fails if
      // an end is rounded the wrong way.
      EXPECT_EQ(label + "to " + found(name, equal, range(value, true, value, true)), label + "to " + equalOnes);
    }
  }
}

// A number that a user gives equals what is stored of it.
TEST_F(RoundTrip, GivenNumbersFindTheirRows) {
  // The same numbers in four types. In a REAL of single precision, 0.1 is stored as about
  // 0.1000000015, so a plain comparison with the double 0.1 would find it greater and not equal.
  makeTable(u"tenths", u"id INTEGER, a REAL, b FLOAT, c DOUBLE PRECISION, d DECIMAL(10,2)");
  run(u"INSERT INTO tenths VALUES (0, 0.1, 0.1, 0.1, 0.1), (1, 0.2, 0.2, 0.2, 0.2)");
  const double tenth = 0.1;
  const Owned<DbValue> value = makeValue(QENumberValue, &tenth);
  for (const std::u16string_view column : {u"a", u"b", u"c", u"d"}) {
    EXPECT_EQ(found(u"tenths", equal, value, column), ":0 ") << toUtf8(column);
    // Row 0 must not count as greater than the number it was made from, so just 0.2 is left.
    EXPECT_EQ(found(u"tenths", greater, value, column), ":1 ") << toUtf8(column);
  }
}

TEST_F(RoundTrip, WholeNumbersAreComparedWithAnyOthers) {
  makeTable(u"wholes", u"id INTEGER, a SMALLINT, b INTEGER, c BIGINT");
  run(u"INSERT INTO wholes VALUES (0, 0, 0, 0), (1, 1, 1, 1)");
  // The value is the digits divided by ten to the power of scale: 5 with scale 1 is 0.5.
  const auto decimal = [](std::uint64_t digits, std::uint8_t scale) {
    DECIMAL value{};
    value.Lo64 = digits;
    value.scale = scale;
    Owned<DbValue> result;
    VariantToDbValue(Variant(value), result);
    return result;
  };
  // 0.5 lies between the two stored numbers, and the other value is 18446744073709551615, more
  // than a BIGINT can hold.
  const Owned<DbValue> half = decimal(5, 1), many = decimal(UINT64_MAX, 0);
  for (const std::u16string_view column : {u"a", u"b", u"c"}) {
    // Rounding 0.5 to the type of the column would make it 0 or 1 and find a row. Nothing equals
    // it, and 0 alone is less.
    EXPECT_EQ(found(u"wholes", equal, half, column), "") << toUtf8(column);
    EXPECT_EQ(found(u"wholes", less, half, column), ":0 ") << toUtf8(column);
    // The fraction in the list must not spoil the whole number beside it, which still finds row 1.
    EXPECT_EQ(found(u"wholes", equal, list({half, number(1)}), column), ":1 ") << toUtf8(column);
    // Too large for any of the three columns, yet the comparison has to work and find both rows.
    EXPECT_EQ(found(u"wholes", less, many, column), ":0 :1 ") << toUtf8(column);
  }
}

// Looks for rows with lists of 2000 values of four types. Row 0 holds a value from each list:
// 1500, 1500.5, 2030-01-01 10:00 and '1500'. Row 1 holds values outside them.
TEST_F(RoundTrip, LongListsFindTheirRows) {
  makeTable(u"measures", u"id INTEGER, n INTEGER, v DOUBLE PRECISION, d TIMESTAMP, t VARCHAR(10)");
  run(u"INSERT INTO measures VALUES (0, 1500, 1500.5, '2030-01-01 10:00:00', '1500'), "
      u"(1, 5000, 5000.5, '1990-01-01 10:00:00', '5000')");
  std::vector<Owned<DbValue>> numbers, fractions, dates, names;
  for (int i = 0; i < 2000; ++i) {
    const double fraction = i + 0.5;
    numbers.push_back(number(i));
    fractions.push_back(makeValue(QENumberValue, &fraction));
    // Gives 300 different days a year, 25 in each of the twelve months, all at 10:00. For i = 1200
    // that is year 2026 + 4, month 1 and day 1, the date of row 0. The last year is 2032, so the
    // 1990 of row 1 isn't among them.
    dates.push_back(date(2026 + i / 300, 1 + i % 300 / 25, 1 + i % 25, 36000));
    names.push_back(text(toText(std::int64_t{i})));
  }
  EXPECT_EQ(found(u"measures", equal, list(numbers), u"n"), ":0 ");
  EXPECT_EQ(found(u"measures", equal, list(fractions), u"v"), ":0 ");
  EXPECT_EQ(found(u"measures", equal, list(dates), u"d"), ":0 ");
  // The same list turned round: row 0 is in it and drops out, row 1 stays.
  EXPECT_EQ(found(u"measures", notEqual, list(dates), u"d"), ":1 ");
  EXPECT_EQ(found(u"measures", equal, list(names), u"t"), ":0 ");
}

// SQLite may hold anything in a column of dates. What only looks like a plain date isn't taken for one.
TEST_F(RoundTrip, DatesHaveOneKeyInAllTheirForms) {
  if (!isSqlite()) return;
  // An SQL literal, and the key expected for it. Dates without a time, or with a shorter one, are
  // filled up to milliseconds, and the T between date and time becomes a blank. 2026-02-30 keeps
  // its digits and doesn't turn into a day in March, while -4713-11-24 and 2460000.50 come back as
  // they were.
  const std::pair<std::u16string_view, std::string> keys[] = {
      {u"'2026-01-05'", "2026-01-05 00:00:00.000"},
      {u"'2026-01-05 00:00'", "2026-01-05 00:00:00.000"},
      {u"'2026-01-05T00:00:00.000Z'", "2026-01-05 00:00:00.000"},
      {u"'2026-02-30'", "2026-02-30 00:00:00.000"},
      {u"'2026-01-05 '", "2026-01-05 00:00:00.000"},
      {u"'2026-01-0T'", "2026-01-0  00:00:00.000"},
      {u"'2026-01-0Z'", "2026-01-00 00:00:00.000"},
      {u"'-4713-11-24'", "-4713-11-24"},
      {u"'2460000.50'", "2460000.50"}};
  for (const auto& [value, key] : keys) {
    // dateKey gives an SQL expression and not a result, so SQLite has to work it out in a query.
    const auto row = rows(u"SELECT " + odbc::dateKey(value, QEDatetimeValue)).at(0);
    EXPECT_EQ(toUtf8(view(row[0].bstrVal)), key) << toUtf8(value);
  }
}

// In a table of many dates, each condition goes by their index.
TEST_F(RoundTrip, DatesAreSearchedForByTheirIndex) {
  if (!isSqlite()) return;  // others have dates
  // The tables stay empty, as the plans alone are looked at. days gets an index, events has none,
  // and visits is the table that the others are joined to.
  makeTable(u"days", u"id INTEGER, v DATETIME");
  makeTable(u"events", u"id INTEGER, v DATETIME");
  makeTable(u"visits", u"id INTEGER, v DATETIME");
  run(u"CREATE INDEX days_by_date ON days (v)");
  const Owned<DbValue> noon = date(2026, 1, 5, 43200), midnight = date(2026, 1, 6);
  // Single values, a list, comparisons in both directions and a range, at noon and at midnight.
  // Each must leave the column usable for the index.
  const std::pair<Is, Owned<DbValue>> conditions[] = {{equal, noon},
                                                      {equal, midnight},
                                                      {equal, list({noon, midnight})},
                                                      {less, noon},
                                                      {notLess, midnight},
                                                      {greater, midnight},
                                                      {notGreater, noon},
                                                      {equal, range(noon, true, midnight, false)}};
  for (const auto& [test, value] : conditions) {
    QueryDefinition query;
    query.where(criterion(field(query.addTable(u"days"), u"v", QEDatetimeValue), test, value));
    // SEARCH means that the index narrows the rows, where SCAN would read them all. The expected
    // text stops after the v, because the comparison that follows differs between the conditions.
    EXPECT_NE(planOf(query).find("SEARCH days USING COVERING INDEX days_by_date (v"), std::string::npos)
        << planOf(query);
  }
  // Where there is none, SQLite makes one.
  const std::pair<std::u16string_view, std::string> joins[] = {
      {u"days", "SEARCH days USING COVERING INDEX days_by_date (v>? AND v<?)"},
      {u"events", "SEARCH events USING AUTOMATIC COVERING INDEX (date of the link=?)"}};
  // Through the index, days is bounded from both sides. For events, SQLite builds an index for the
  // time of the query and looks the date up by equality.
  for (const auto& [joined, expected] : joins) {
    QueryDefinition query;
    DbTableInfo* first = query.addTable(u"visits");
    DbTableInfo* second = query.addTable(joined);
    const auto dateOf = [](DbTableInfo* table) { return operand(valueOf(field(table, u"v", QEDatetimeValue))); };
    // In a left join SQLite has to go through visits first, so the joined table is the one that is
    // searched.
    query.join(join(left, leaf(first), leaf(second), link(equalTo, dateOf(first), dateOf(second))));
    EXPECT_NE(planOf(query).find(expected), std::string::npos) << planOf(query);
  }
}

// The choice of the ten regions with the largest sums must not depend on the row at hand. SQLite
// marks a subquery that does as CORRELATED in its plan and may work it out again for each row. The
// plan is enough to tell, so the table stays empty.
TEST_F(RoundTrip, TopGroupsAreFoundOnce) {
  if (!isSqlite()) return;
  makeTable(u"sales", u"region INTEGER, amount INTEGER");
  QueryDefinition query;
  DbTableInfo* sales = query.addTable(u"sales");
  query.select(field(sales, u"region"));
  query.keepTop(field(sales, u"region"), field(sales, u"amount", QEInt32sValue, sum), 10);
  EXPECT_EQ(planOf(query).find("CORRELATED"), std::string::npos) << planOf(query);
}

}  // namespace
}  // namespace tv
