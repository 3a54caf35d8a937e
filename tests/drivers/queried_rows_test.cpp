// The rows that hosts get for their queries, over one connection or several.

#include "drivers/queried_rows.h"

#include <clocale>

#include "core/messages.h"

namespace tv {
namespace {

// A value that the column's type can't hold must not be rounded or clipped to fit. With 1.5 taken
// as 2, "greater than" would lose row 2 and "equal" would find it.
TEST_F(QueriedRows, NumbersAreComparedAsNumbers) {
  makeTable(u"numbers", u"b INTEGER, s SMALLINT, d DECIMAL(10,2)");
  run(u"INSERT INTO numbers VALUES (1, 1, 1), (2, 2, 2), (3, 3, 3)");
  for (const std::u16string column : {u"b", u"s", u"d"})
    run(u"CREATE INDEX numbers_" + column + u" ON numbers (" + column + u")");
  // Only b is shown, whichever column is tested, so the same expected rows serve all three.
  require({u"numbers.b"});
  for (const char16_t* name : {u"numbers.b", u"numbers.s", u"numbers.d"}) {
    SCOPED_TRACE(toUtf8(name));
    const auto is = [&](QERangeOperatorEnum test, const Variant& value) { return where(condition(name, test, value)); };
    EXPECT_EQ(is(QESelectIfGreaterThan, Variant(1.5)), (Rows{"2", "3"}));
    EXPECT_EQ(is(QESelectIfEqual, Variant(1.5)), Rows());
    EXPECT_EQ(is(QESelectIfEqual, Variant(1.999)), Rows());
    // The same value twice makes a list that holds one value in effect, and that one must not
    // become 2 either.
    EXPECT_EQ(is(QESelectIfEqual, list({Variant(1.999), Variant(1.999)})), Rows());
    EXPECT_EQ(is(QESelectIfNotEqual, Variant(1.5)), (Rows{"1", "2", "3"}));
    EXPECT_EQ(is(QESelectIfLessThan, Variant(1.5)), Rows{"1"});
    EXPECT_EQ(is(QESelectIfGreaterThan, Variant(u"1.5")), (Rows{"2", "3"}));
    // 70000 is beyond a SMALLINT, whose largest value is 32767. It is still a number that 1, 2 and
    // 3 are less than, not an error.
    EXPECT_EQ(is(QESelectIfLessThan, Variant(70000)), (Rows{"1", "2", "3"}));
    EXPECT_EQ(is(QESelectIfEqual, Variant(70000)), Rows());
    // 1e10 is beyond an INTEGER and a DECIMAL(10,2), and 1e30 in the next line is beyond 64 bits
    // as well.
    EXPECT_EQ(is(QESelectIfLessThan, Variant(1e10)), (Rows{"1", "2", "3"}));
    EXPECT_EQ(is(QESelectIfNotEqual, Variant(1e30)), (Rows{"1", "2", "3"}));
    // 1.5 and 1e10 equal no row and drop out of the list, and the text "2.0" counts as the number
    // 2.
    EXPECT_EQ(is(QESelectIfEqual, list({Variant(1.5), Variant(u"2.0"), Variant(1e10)})), Rows{"2"});
    EXPECT_EQ(is(QESelectIfEqual, range(Variant(1.5), Variant(2.5))), Rows{"2"});
    for (const VARTYPE type : {VT_I8, VT_UI8}) {
      const auto number = [&](const char16_t* text) {
        // The text is changed in place to the wanted 64-bit type, so the same digits are tested as
        // VT_I8 and as VT_UI8.
        Variant value(text);
        EXPECT_EQ(VariantChangeType(&value, &value, 0, type), S_OK);
        return value;
      };
      const Variant two = number(u"2");
      // The first exceeds 32 bits. The second is the largest VT_I8, which a double can't hold
      // exactly: it would become 9223372036854775808.
      for (const Variant& large : {number(u"5000000000"), number(u"9223372036854775807")}) {
        EXPECT_EQ(is(QESelectIfLessThan, large), (Rows{"1", "2", "3"}));
        EXPECT_EQ(is(QESelectIfEqual, large), Rows());
        EXPECT_EQ(is(QESelectIfNotEqual, large), (Rows{"1", "2", "3"}));
        // A large value in a list must not take the 2 beside it along: "equal" still finds 2, "not
        // equal" leaves out 2 alone, and the range from 2 upwards keeps 2 and 3.
        EXPECT_EQ(is(QESelectIfEqual, list({two, large})), Rows{"2"});
        EXPECT_EQ(is(QESelectIfNotEqual, list({two, large})), (Rows{"1", "3"}));
        EXPECT_EQ(is(QESelectIfEqual, range(two, large)), (Rows{"2", "3"}));
      }
    }
  }
}

// SQLite knows no type of what a view computes.
TEST_F(QueriedRows, NumbersWithoutATypeAreComparedAsNumbers) {
  if (!isSqlite()) return;
  // The column is declared without a type, so it keeps numbers as numbers and texts as texts side
  // by side.
  makeTable(u"loose", u"v");
  run(u"INSERT INTO loose VALUES (6), (14), (20.5), ('6'), ('x'), (NULL)");
  require({u"loose.v"});
  const auto is = [&](QERangeOperatorEnum test, const Variant& value) {
    return where(condition(u"loose.v", test, value));
  };
  // Numbers are compared as numbers and texts as texts. The text '6' comes before '9' and is left
  // out, while 'x' comes after it. Were 6 and 14 compared as texts, 14 would be missing.
  EXPECT_EQ(is(QESelectIfGreaterThan, Variant(9)), (Rows{"14", "20.5", "x"}));
  // The text "14.0" counts as 14 for the number 6. The text '6' comes after "14.0" and is not
  // found, hence a single row.
  EXPECT_EQ(is(QESelectIfLessThan, Variant(u"14.0")), (Rows{"6"}));
  // The "6" here is the text, which comes after '14'. The number 6 is less than 14 and stays out.
  EXPECT_EQ(is(QESelectIfNotLessThan, Variant(14)), (Rows{"14", "20.5", "6", "x"}));
  // This time both are found: the number equals 6, and the text equals '6'.
  EXPECT_EQ(is(QESelectIfNotGreaterThan, Variant(6)), (Rows{"6", "6"}));
  EXPECT_EQ(is(QESelectIfEqual, range(Variant(10), Variant(30))), (Rows{"14", "20.5"}));

  // In a column of texts the digits stay texts: '10' and '8' come after '007' because '1' and '8'
  // come after '0', and the zeros in front count.
  makeTable(u"codes", u"v VARCHAR(10)");
  run(u"INSERT INTO codes VALUES ('001'), ('007'), ('10'), ('8')");
  startQuery();
  require({u"codes.v"});
  EXPECT_EQ(where(condition(u"codes.v", QESelectIfLessThan, Variant(u"007"))), (Rows{"001"}));
}

TEST_F(QueriedRows, NumbersOfOtherTypesMeetInLinks) {
  makeTable(u"fractions", u"x DOUBLE PRECISION");
  makeTable(u"wholes", u"n INTEGER");
  run(u"INSERT INTO fractions VALUES (0.5), (1), (10000000000)");
  run(u"INSERT INTO wholes VALUES (0), (1)");
  // The comparison belongs to the link, so each one needs a query of its own.
  const auto rows = [&](QELinkOperatorEnum comparison) {
    startQuery();
    // The second connection keeps the source from joining the two tables in one statement.
    require({u"fractions.x", u"2:wholes.n"});
    link(u"fractions.x", u"2:wholes.n", QEInnerJoin, comparison);
    return rowsOfQuery();
  };
  // 0.5 must not be rounded to 0 or 1 on its way to the INTEGER column, and 10000000000 doesn't
  // fit there and simply meets nothing.
  EXPECT_EQ(rows(QEEqualLink), Rows{"1 1"});
  EXPECT_EQ(rows(QELessThanOrEqualLink), (Rows{"0.5 1", "1 1"}));
  // Three fractions and two wholes make six pairs, and only (1, 1) is equal, which leaves five.
  EXPECT_EQ(rows(QENotEqualLink), (Rows{"0.5 0", "0.5 1", "1 0", "10000000000 0", "10000000000 1"}));

  // In MariaDB REAL is a double unless its SQL mode says otherwise, so the single precision type
  // has to be named FLOAT there.
  makeTable(u"singles", u"s " + std::u16string(isMariaDb() ? u"FLOAT" : u"REAL"));
  run(u"INSERT INTO singles VALUES (0.1), (0.2)");
  run(u"INSERT INTO fractions VALUES (0.1)");
  startQuery();
  require({u"singles.s", u"2:fractions.x"});
  // As a single, 0.1 is about 0.1000000015 and not the double 0.1. Compared bit by bit the two
  // would miss each other; they have to meet by the digits that the single stands for.
  link(u"singles.s", u"2:fractions.x");
  EXPECT_EQ(rowsOfQuery(), Rows{"0.1 0.1"});

  makeTable(u"longs", u"n BIGINT");
  run(u"INSERT INTO longs VALUES (1), (3000000000)");  // more than the other table's column can hold
  startQuery();
  require({u"longs.n", u"2:wholes.n"});
  // The outer join shows that 3000000000 is kept without a partner and neither fails nor wraps
  // round to another number.
  link(u"longs.n", u"2:wholes.n", QELeftOuterJoin);
  EXPECT_EQ(rowsOfQuery(), (Rows{"1 1", "3000000000 -"}));
}

TEST_F(QueriedRows, DatesAndNumbersThatCantBeTheOtherMeetInNoLink) {
  makeTable(u"days", u"day DATE");
  makeTable(u"counts", u"small SMALLINT, large DOUBLE PRECISION");
  run(u"INSERT INTO days VALUES ('2026-01-05')");
  run(u"INSERT INTO counts VALUES (5, 10000000000)");
  // The date is once the side the link starts from and once the side it leads to, and the number
  // is once small and once beyond an INTEGER.
  for (const auto& [from, to] : {std::pair(u"days.day", u"counts.small"), {u"counts.large", u"days.day"}}) {
    const auto rows = [&](QELinkOperatorEnum comparison) {
      const std::u16string other = std::u16string(u"2:") + to;
      startQuery();
      require({from, other});
      link(from, other, QEInnerJoin, comparison);
      return rowsOfQuery();
    };
    SCOPED_TRACE(toUtf8(from));
    EXPECT_EQ(rows(QEEqualLink), Rows());
    // Each table has one row, so the single pair is unequal.
    EXPECT_EQ(rows(QENotEqualLink).size(), 1u);
    // Equality has an answer for values of different kinds, but order has none, so the query
    // fails. The message names the field without the prefix of its connection.
    EXPECT_TRUE(rows(QELessThanLink).at(0).starts_with("failed: A link compares the field '" + toUtf8(to)));
  }
}

// SQLite keeps any text in a column. Rows that a key finds are compared with it as their source would.
TEST_F(QueriedRows, TextsAmongDatesAndNumbersMeetOthersInLinks) {
  if (!isSqlite()) GTEST_SKIP();
  makeTable(u"plain", u"k INTEGER, day DATE, n INTEGER");
  makeTable(u"odd", u"k INTEGER, day DATE, n INTEGER");
  run(u"INSERT INTO plain VALUES (1, '2026-03-01', 5)");
  // The empty text, 'soon' and 'many' stand in columns declared DATE and INTEGER, next to proper
  // values on either side of the one in the other table.
  run(u"INSERT INTO odd VALUES (1, '2026-02-01', 4), (1, '2026-04-01', 6), (1, '', ''), (1, 'soon', 'many')");
  for (const std::u16string name : {u"day", u"n"}) {
    for (const QELinkOperatorEnum comparison : {QELessThanLink, QEGreaterThanOrEqualLink, QENotEqualLink}) {
      const auto rows = [&](bool hasKey) {
        startQuery();
        require({u"plain.k", u"plain." + name, u"2:odd." + name, u"2:odd.k"});
        link(u"plain." + name, u"2:odd." + name, QEInnerJoin, comparison);
        // k is 1 in every row of both tables, so this link leaves nothing out. It only adds a key
        // by which rows can be found.
        if (hasKey) link(u"plain.k", u"2:odd.k");
        return rowsOfQuery();
      };
      // No rows are spelled out here. What matters is that both ways agree on where '', 'soon' and
      // 'many' stand in relation to a date or a number.
      EXPECT_EQ(rows(true), rows(false)) << toUtf8(name) << ", comparison " << comparison;
    }
  }
}

// A source may fill a CHAR(10) with blanks, so that 'a' has nine of them behind it. It must still
// meet the plain 'a', and the blanks must not show in the row.
TEST_F(QueriedRows, TextsOfFixedLengthMeetOthersInLinks) {
  makeTable(u"fixed_texts", u"x CHAR(10)");
  makeTable(u"free_texts", u"y VARCHAR(10)");
  run(u"INSERT INTO fixed_texts VALUES ('a'), ('b')");
  run(u"INSERT INTO free_texts VALUES ('a'), ('c')");
  // Both directions are tried, so each of the two types is once the one that the link starts from.
  for (const auto& [from, to] :
       {std::pair(u"fixed_texts.x", u"2:free_texts.y"), {u"free_texts.y", u"2:fixed_texts.x"}}) {
    startQuery();
    require({from, to});
    link(from, to);
    EXPECT_EQ(rowsOfQuery(), Rows{"a a"});
  }
}

TEST_F(QueriedRows, DatesAtMidnightMeetTheirTextsWithATimeOrWithout) {
  makeTable(u"moments", u"at " + std::u16string(isMariaDb() ? u"DATETIME" : u"TIMESTAMP"));
  makeTable(u"notes", u"day VARCHAR(20)");
  run(u"INSERT INTO moments VALUES ('2026-01-05 00:00:00'), ('2026-01-06 10:00:00')");
  run(u"INSERT INTO notes VALUES ('2026-01-05 00:00:00'), ('2026-01-05'), ('2026-01-06 10:00:00'), ('2026-01-06')");
  // Counting pairs is enough and keeps the test free of how a source writes a moment.
  const auto count = [&](std::u16string_view from, std::u16string_view to, QELinkOperatorEnum comparison) {
    startQuery();
    require({from, to});
    link(from, to, QEInnerJoin, comparison);
    return rowsOfQuery().size();
  };
  // Midnight of the 5th meets its text with the time and the one without, which makes two. 10:00
  // on the 6th meets only its full text, since '2026-01-06' means midnight.
  EXPECT_EQ(count(u"moments.at", u"2:notes.day", QEEqualLink), 3u);
  // Two moments and four texts make eight pairs, and the three equal ones are left out.
  EXPECT_EQ(count(u"moments.at", u"2:notes.day", QENotEqualLink), 5u);
  EXPECT_EQ(count(u"2:notes.day", u"moments.at", QEEqualLink), 3u);
}

// Whichever of the two is looked up, and though each has its own form for a value.
TEST_F(QueriedRows, MeetThoseOfASqliteFile) {
  constexpr int rowCount = 1000;
  std::u16string values;
  for (int i = 0; i < rowCount; ++i) {
    char text[100];
    // The milliseconds are i itself, so no two rows share a clock: 61 gives '10:00:01.061'.
    // Seventeen digits are enough to bring a double back unchanged, even for sevenths, which have
    // no finite form.
    std::snprintf(text, sizeof text, "%s(%d, '10:00:%02d.%03d', %.17g)", i ? ", " : "", i, i % 60, i, (i + 1) / 7.0);
    values += fromUtf8(text);
  }
  // A plain TIME in MariaDB drops fractions of a second, and then many rows would share one clock.
  makeTable(u"here",
            u"id INTEGER, clock " + std::u16string(isSqlite() ? u"TIME" : u"TIME(3)") + u", x DOUBLE PRECISION");
  run(u"INSERT INTO here VALUES " + values);
  // The file gets the very same texts, so each row has exactly one partner there.
  runInFile({u"CREATE TABLE there (id INTEGER, clock TIME, x DOUBLE)", u"INSERT INTO there VALUES " + values});
  for (const std::u16string column : {u"clock", u"x"}) {
    for (const auto& [from, to] :
         {std::pair<std::u16string, std::u16string>(u"here.", u"f:there."), {u"f:there.", u"here."}}) {
      startQuery();
      // The two tables' fields come in the same order, and the linked ones are among them, so both
      // halves of a row must read the same.
      require({from + u"id", from + column, to + u"id", to + column});
      link(from + column, to + column);
      const Rows rows = rowsOfQuery();
      EXPECT_EQ(rows.size(), rowCount) << toUtf8(from + column);
      for (const std::string& row : rows) {
        // The halves have equal length with one blank between them: in a row of 7 characters, half
        // is 3, and the second half starts at 4.
        const std::size_t half = row.size() / 2;
        ASSERT_EQ(row.substr(0, half), row.substr(half + 1));
      }
    }
  }
}

TEST_F(QueriedRows, HaveDatesBesideOneOfThousandsOfValues) {
  makeTable(u"visits", u"name VARCHAR(10), place VARCHAR(10), day DATE");
  run(u"INSERT INTO visits VALUES ('7999', 'here', '2026-01-05'), ('8000', 'there', '2026-01-06')");
  std::vector<std::u16string> names;
  // The list runs from '0' to '7999'. Its last value is in the table, and so is the first one
  // beyond it, so a list that is cut short or not applied shows at once.
  for (std::int64_t i = 0; i < 8000; ++i) names.push_back(toText(i));
  const Variant list(StringVectorToSafeArray(names), VT_BSTR);
  require({u"visits.place", u"visits.day"});
  const Rows rows = where(condition(u"visits.name", QESelectIfEqual, list));
  // An assertion, because the next line reads rows[0].
  ASSERT_EQ(rows.size(), 1);
  // Only the place is compared, since the form of the date is not what this test is about.
  EXPECT_TRUE(rows[0].starts_with("here ")) << rows[0];
}

TEST_F(QueriedRows, ByBinaryValuesFailWithAReason) {
  makeTable(u"pictures", u"content " + blobType());
  run(u"INSERT INTO pictures VALUES (" + blob(u"00fe") + u")");
  require({u"pictures.content", u"2:pictures.content"});
  // The table is linked with itself over two connections, so the engine would have to compare the
  // binary values. It refuses with a message instead of returning no rows.
  link(u"pictures.content", u"2:pictures.content");
  EXPECT_EQ(rowsOfQuery(), Rows{"failed: " + toUtf8(loadMessage(message::binaryValue))});
}

TEST_F(QueriedRows, HaveTheSameNumbersInEveryLocale) {
  makeTable(u"prices", u"id INTEGER, x DECIMAL(10, 2), y DOUBLE PRECISION");
  run(u"INSERT INTO prices VALUES (1, 1.25, 1.25), (2, 2.5, 2.5)");
  // Copied into a string, because later calls of setlocale may overwrite the text that the pointer
  // leads to.
  const std::string before = std::setlocale(LC_ALL, nullptr);
  // German and French write a comma in 1,5. Such a comma must not get into a statement, nor end a
  // number early when a value is read.
  for (const char* locale : {"C", "de_DE.UTF-8", "fr_FR.UTF-8"}) {
    if (!std::setlocale(LC_ALL, locale)) continue;  // not installed
    for (const std::u16string_view column : {u"prices.x", u"prices.y"}) {
      startQuery();
      require({u"prices.x", u"prices.y"});
      // 1.25 and 2.5 lie on either side of 1.5. Were the fractions cut off, 1 would be compared
      // with 2 and the limit would be 1.
      query->put_RangeInfo(condition(column, QESelectIfGreaterThan, Variant(1.5)).get());
      EXPECT_EQ(rowsOfQuery(), Rows{"2.5 2.5"}) << locale;
    }
    startQuery();
    // The average of the ids 1 and 2 is 1.5, a fraction that comes out of a calculation and not
    // out of a column.
    ComPtr<IQESummaryField> average;
    session->CreateSummaryField(average.put());
    average->put_SummaryOperation(QESummaryOp_Average);
    average->put_SummarizedField(field(u"prices.id").get());
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(average.get());
    EXPECT_EQ(rowsOfQuery(), Rows{"1.5"}) << locale;
  }
  // The locale belongs to the whole process, so later tests would run in the last one tried.
  std::setlocale(LC_ALL, before.c_str());
}

// A UUID is no text to a source that has such a type, and a CHAR(5) may be filled up with blanks.
// Patterns have to work on the text that the host sees.
TEST_F(QueriedRows, AreFoundByTheBeginningOfWhatIsReadAsAText) {
  makeTable(u"documents", u"id UUID, mark CHAR(5)");
  run(u"INSERT INTO documents VALUES ('a0000000-0000-4000-8000-000000000001', 'a'), "
      u"('b0000000-0000-4000-8000-000000000002', 'b')");
  // Each condition leaves only the second row. "b00" begins its id, "a*1" describes the whole
  // first id and so excludes it, and "b" without a star must match a mark that may be stored as
  // 'b' and four blanks.
  for (const auto& [name, is, value] : {std::tuple(u"documents.id", QESelectIfStartWith, u"b00"),
                                        {u"documents.id", QESelectIfNotLike, u"a*1"},
                                        {u"documents.mark", QESelectIfLike, u"b"}}) {
    startQuery();
    require({u"documents.mark"});
    query->put_RangeInfo(condition(name, is, Variant(value)).get());
    EXPECT_EQ(rowsOfQuery(), Rows{"b"});
  }
}

TEST_F(QueriedRows, AreFoundByPatternsInAnyLetterCaseWhereTheColumnIgnoresIt) {
  // citext is an extension that a PostgreSQL server may not offer.
  if (!isPostgres() || rows(u"SELECT 1 FROM pg_available_extensions WHERE name = 'citext'").empty()) GTEST_SKIP();
  run(u"CREATE EXTENSION IF NOT EXISTS citext");
  makeTable(u"people", u"name CITEXT, mark VARCHAR(10)");
  run(u"INSERT INTO people VALUES ('Ann', 'Ann'), ('bob', 'bob')");
  require({u"people.name"});
  // The same pattern finds 'Ann' in the CITEXT column and nothing in the VARCHAR one below. The
  // letter case follows the column and is neither forced nor ignored for both.
  EXPECT_EQ(where(condition(u"people.name", QESelectIfLike, Variant(u"a*"))), Rows{"Ann"});
  EXPECT_EQ(where(condition(u"people.mark", QESelectIfLike, Variant(u"a*"))), Rows());
}

// SQLite ends a right join when a table is made before the join has come to the rows without a match.
TEST_F(QueriedRows, OuterJoinsGoOnWhileOthersLookForValues) {
  makeTable(u"few", u"t VARCHAR(10)");
  makeTable(u"many", u"t VARCHAR(10)");
  run(u"INSERT INTO few VALUES ('a')");
  std::u16string rows = u"('a')";
  // This gives 2,000 rows with 'a' and 1,000 with 'b'. The 'b' rows have no match in the other
  // table, so they are what a right join that ends early would lose.
  for (int i = 1; i < 3'000; ++i) rows += i < 2'000 ? u", ('a')" : u", ('b')";
  run(u"INSERT INTO many VALUES " + rows);
  require({u"few.t", u"many.t"});
  link(u"few.t", u"many.t", QERightOuterJoin);
  ComPtr<IQERowset> joined;
  // Opened but not read yet: the rowset stays in the middle of its join while the next query runs
  // on the same connection.
  ASSERT_EQ(query->OpenRowset(QEOpenRowset_Default, joined.put()), S_OK);
  // Only the member is replaced; the open rowset goes on with the query it came from.
  startQuery();
  require({u"few.t"});
  EXPECT_EQ(where(condition(u"few.t", QESelectIfEqual, Variant(u"a"))), Rows{"a"});
  // All 3,000 rows must still arrive, the matched ones and those without a match.
  EXPECT_EQ(rowsOf(joined).size(), 3'000u) << reason();
}

// One source has truth values, another one writes numbers for them.
TEST_F(QueriedRows, OnlyOneIsTrueAndOnlyZeroIsFalse) {
  makeTable(u"numbers", u"n INTEGER");
  // BOOLEAN is a TINYINT in MariaDB, so BIT(1) is used for a column of truth values.
  makeTable(u"truths", u"t " + std::u16string(isMariaDb() ? u"BIT(1)" : u"BOOLEAN"));
  run(u"INSERT INTO numbers VALUES (0), (1), (5), (NULL)");
  run(u"INSERT INTO truths VALUES (TRUE), (FALSE), (NULL)");
  // 5 is neither true nor false and meets nothing, and a null doesn't meet the other null.
  const Rows pairs{"0 False", "1 True"};
  for (const bool startsWithNumbers : {true, false}) {
    startQuery();
    require({u"numbers.n", u"2:truths.t"});
    if (startsWithNumbers) link(u"numbers.n", u"2:truths.t");
    else link(u"2:truths.t", u"numbers.n");
    // The fields are required in the same order both times, yet the truth value comes first when
    // the link starts from it.
    EXPECT_EQ(rowsOfQuery(), startsWithNumbers ? pairs : (Rows{"False 0", "True 1"}));
  }
  for (const bool startsWithNumbers : {true, false}) {
    startQuery();
    require({u"numbers.n", u"2:truths.t"});
    if (startsWithNumbers) link(u"numbers.n", u"2:truths.t", QEInnerJoin, QENotEqualLink);
    else link(u"2:truths.t", u"numbers.n", QEInnerJoin, QENotEqualLink);
    // 5 differs from both truth values and so appears twice. The nulls stay out here too, since
    // they are not unequal to anything.
    EXPECT_EQ(rowsOfQuery(), startsWithNumbers ? (Rows{"0 True", "1 False", "5 False", "5 True"})
                                               : (Rows{"False 1", "False 5", "True 0", "True 5"}));
  }
  startQuery();
  require({u"numbers.n", u"2:truths.t"});
  // With a field as its value the condition does the work of a link: the query has none, and the
  // rows are the same pairs.
  EXPECT_EQ(where(condition(u"numbers.n", QESelectIfEqual, Variant(field(u"2:truths.t").get()))), pairs);
  EXPECT_EQ(where(condition(u"2:truths.t", QESelectIfEqual, Variant(field(u"numbers.n").get()))), pairs);
}

TEST_F(QueriedRows, AreOnlySummarizedByOneSource) {
  makeTable(u"buyers", u"id INTEGER");
  makeTable(u"sales", u"buyer INTEGER, amount INTEGER");
  run(u"INSERT INTO buyers VALUES (1), (2)");
  run(u"INSERT INTO sales VALUES (1, 10), (1, 20), (2, 30)");
  // This starts a new query, so links and conditions have to be added after it.
  const auto startSumOf = [&](const ComPtr<IQEField>& amount) {
    startQuery();
    ComPtr<IQESummaryField> sum;
    session->CreateSummaryField(sum.put());
    sum->put_SummarizedField(amount.get());
    sum->put_SummaryOperation(QESummaryOp_Sum);
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(sum.get());
  };
  const auto sumOver = [&](std::u16string_view id) {
    startSumOf(field(u"sales.amount"));
    link(id, u"sales.buyer");
    return where(condition(id, QESelectIfGreaterThan, Variant(0)));
  };
  // Over one connection the source joins and adds up: 10 + 20 + 30 = 60.
  EXPECT_EQ(sumOver(u"buyers.id"), Rows{"60"});
  // With the buyers on a second connection no single source sees all the rows, so the sum is
  // refused with a reason.
  EXPECT_TRUE(sumOver(u"2:buyers.id").at(0).starts_with("failed: Grouping/summaries"));

  // The field of a command is refused in the same way, although just one connection takes part.
  startSumOf(fieldsOfCommand(u"SELECT amount FROM sales").at(0));
  EXPECT_TRUE(rowsOfQuery().at(0).starts_with("failed: Grouping/summaries"));
}

TEST_F(QueriedRows, SummariesAreChosenByWhetherTheyHaveADeviation) {
  if (isSqlite()) GTEST_SKIP() << "has no deviations";
  makeTable(u"marks", u"mark INTEGER");
  run(u"INSERT INTO marks VALUES (1), (2)");
  const auto summary = [&](QESummaryOpTypeEnum operation) {
    ComPtr<IQESummaryField> summary;
    session->CreateSummaryField(summary.put());
    summary->put_SummarizedField(field(u"marks.mark").get());
    summary->put_SummaryOperation(operation);
    return summary;
  };
  // Only the count is required. The deviation appears in the condition alone, so the source has to
  // work it out without showing it.
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(summary(QESummaryOp_Count).get());
  const auto deviation = summary(QESummaryOp_PopStandardDev);
  // The condition is on the group and not on its rows. The marks 1 and 2 have a population
  // deviation of 0.5, so the group stays and its count is 2.
  query->put_GroupRangeInfo(condition(deviation, QESelectIfNotIsNull).get());
  EXPECT_EQ(rowsOfQuery(), Rows{"2"});
  query->put_GroupRangeInfo(condition(deviation, QESelectIfIsNull).get());
  // With the opposite condition the only group goes, and no row with a count of 0 takes its place.
  EXPECT_EQ(rowsOfQuery(), Rows{});
}

// A source that groups, sorts and joins tests them itself; those of a procedure or a command are the engine's to test.
TEST_F(QueriedRows, ConditionsThatStateNothingLeaveNothingOut) {
  makeTable(u"stated", u"x INTEGER");
  run(u"INSERT INTO stated VALUES (1), (2), (3)");
  require({u"stated.x"});
  // Nodes as they are created, with neither a field nor children.
  Node empty, appended;
  session->CreateRangeInfoNode(empty.put());
  session->CreateRangeInfoNode(appended.put());
  // Appending to a node that states nothing leaves just the appended condition in force.
  appended->AppendANDedCriteria(condition(u"stated.x", QESelectIfGreaterThan, Variant(1)).get());
  EXPECT_EQ(where(empty), (Rows{"1", "2", "3"}));
  EXPECT_EQ(where(appended), (Rows{"2", "3"}));
  // The empty node is skipped. If it counted as true, the OR would let all three rows through.
  EXPECT_EQ(where(join(QERange_OrNode, {empty, condition(u"stated.x", QESelectIfEqual, Variant(1))})), Rows{"1"});
  // An AND of no conditions holds for every row, and an OR of none, in the next line, for no row.
  // The latter is not the same as an empty node.
  EXPECT_EQ(where(join(QERange_AndNode, {})), (Rows{"1", "2", "3"}));
  EXPECT_EQ(where(join(QERange_OrNode, {})), Rows());
}

TEST_F(QueriedRows, ConditionsWithoutAColumnAreDecided) {
  makeTable(u"decided", u"x INTEGER, y INTEGER");
  run(u"INSERT INTO decided VALUES (1, 10), (2, 20), (3, 30)");
  require({u"decided.x"});
  // The parameter's value is 5 for this query, so comparing it with 5 or 6 has the same answer for
  // every row and needs no column.
  const auto five = parameter(Variant(5));
  const Node isFive = condition(five, QESelectIfEqual, Variant(5));
  const Node isSix = condition(five, QESelectIfEqual, Variant(6));
  const Node isOne = condition(u"decided.x", QESelectIfEqual, Variant(1));
  const Rows all{"1", "2", "3"};
  EXPECT_EQ(where(isFive), all);
  EXPECT_EQ(where(isSix), Rows());
  // A false part leaves the decision to the other one in an OR; in the AND further down it rules
  // out all rows.
  EXPECT_EQ(where(join(QERange_OrNode, {isSix, isOne})), Rows{"1"});
  EXPECT_EQ(where(join(QERange_OrNode, {isFive, isOne})), all);
  EXPECT_EQ(where(join(QERange_AndNode, {isFive, isOne})), Rows{"1"});
  EXPECT_EQ(where(join(QERange_AndNode, {isSix, isOne})), Rows());

  // Fields as values: the parameter stands on the left and the column on the right, the reverse of
  // the usual condition.
  const Variant y(field(u"decided.y").get()), x(field(u"decided.x").get());
  const auto twenty = parameter(Variant(20));
  EXPECT_EQ(where(condition(twenty, QESelectIfEqual, y)), Rows{"2"});
  // The sides must not be swapped without turning the comparison round: 20 < y holds for y = 30
  // only.
  EXPECT_EQ(where(condition(twenty, QESelectIfLessThan, y)), Rows{"3"});
  // The ends come from each row: 20 lies within 2 to 20 and 3 to 30, but not within 1 to 10.
  EXPECT_EQ(where(condition(twenty, QESelectIfEqual, range(x, y))), (Rows{"2", "3"}));
  EXPECT_EQ(where(condition(twenty, QESelectIfNotEqual, range(x, y))), Rows{"1"});
  // A list may mix fixed values and columns. 20 is not 1, so y = 20 decides.
  EXPECT_EQ(where(condition(twenty, QESelectIfEqual, list({Variant(1), y}))), Rows{"2"});
  EXPECT_EQ(where(condition(u"decided.y", QESelectIfEqual, Variant(twenty.get()))), Rows{"2"});
  // Of 10, 20 and 30 only the last is in neither place of the list.
  EXPECT_EQ(where(condition(u"decided.y", QESelectIfNotEqual, list({Variant(twenty.get()), Variant(10)}))), Rows{"3"});
}

// Whatever else the same range is compared with.
TEST_F(QueriedRows, RangesAreComparedAsTheirFieldIs) {
  makeTable(u"ranged", u"n INTEGER, t VARCHAR(10)");
  run(u"INSERT INTO ranged VALUES (1, '1'), (2, '2'), (3, '3'), (10, '10'), (20, '20')");
  require({u"ranged.n"});
  // The range is the value of a parameter, so the two conditions below share one value and must
  // not change it for each other.
  const Variant twoToTen(parameter(range(Variant(2), Variant(10))).get());
  const Variant oneToTwenty(parameter(range(Variant(1), Variant(20))).get());
  // The text column and the number column hold the same numbers. The text condition comes first,
  // so treating its range as texts could spoil the number condition after it.
  const auto both = [&](const Variant& value) {
    return where(join(QERange_AndNode, {condition(u"ranged.t", QESelectIfEqual, value),
                                        condition(u"ranged.n", QESelectIfEqual, value)}));
  };
  EXPECT_EQ(both(twoToTen), Rows());  // no text lies between '2' and '10'
  // As numbers all five lie between 1 and 20, but as a text '3' comes after '20' and drops out.
  EXPECT_EQ(both(oneToTwenty), (Rows{"1", "10", "2", "20"}));
  // The 3 comes back as a single value of the list, next to the range.
  EXPECT_EQ(both(list({Variant(3), oneToTwenty})), (Rows{"1", "10", "2", "20", "3"}));
  EXPECT_EQ(both(range(Variant(1), Variant(20))), (Rows{"1", "10", "2", "20"}));
}

TEST_F(QueriedRows, NothingIsEqualToNothing) {
  makeTable(u"missing", u"x INTEGER");
  run(u"INSERT INTO missing VALUES (1), (2), (NULL)");
  require({u"missing.x"});
  // Three ways to give no value: none at all, a list without elements, and a list whose one
  // element is empty.
  const Variant nothings[] = {Variant(), list({}), list({Variant()})};
  for (const Variant& nothing : nothings) {
    EXPECT_EQ(where(condition(u"missing.x", QESelectIfEqual, nothing)), Rows());
    // The null row is missing here as well. "Not equal to nothing" means having a value.
    EXPECT_EQ(where(condition(u"missing.x", QESelectIfNotEqual, nothing)), (Rows{"1", "2"}));
  }
  const Variant one = list({Variant(1), Variant()});
  EXPECT_EQ(where(condition(u"missing.x", QESelectIfEqual, one)), Rows{"1"});
  // The empty element is passed over. Handed to SQL as NOT IN (1, NULL), it would leave no rows at
  // all.
  EXPECT_EQ(where(condition(u"missing.x", QESelectIfNotEqual, one)), Rows{"2"});
  EXPECT_EQ(where(condition(u"missing.x", QESelectIfIsNull)), Rows{"-"});
}

TEST_F(QueriedRows, TopNBringsItsTable) {
  makeTable(u"sellers", u"id INTEGER, name VARCHAR(10)");
  makeTable(u"sales", u"seller INTEGER, amount INTEGER");
  run(u"INSERT INTO sellers VALUES (1, 'Ann'), (2, 'Bob'), (3, 'Cid')");
  run(u"INSERT INTO sales VALUES (1, 10), (2, 30), (3, 20)");
  // Only the name is required. The sales come in through the link and the sum that the top N is
  // ranked by.
  require({u"sellers.name"});
  link(u"sellers.id", u"sales.seller");
  ComPtr<IQESummaryField> sum;
  session->CreateSummaryField(sum.put());
  sum->put_SummarizedField(field(u"sales.amount").get());
  ComPtr<IQETopNInfo> top;
  session->CreateTopNInfo(top.put());
  top->put_GroupField(field(u"sellers.name").get());
  top->put_SummaryField(sum.get());
  top->put_NumberToDo(1);
  ask(query.get(), &IQEQueryInfo::get_TopNInfos)->Add(top.get());
  // The sums are 10 for Ann, 30 for Bob and 20 for Cid, so the top one is Bob.
  EXPECT_EQ(rowsOfQuery(), Rows{"Bob"});

  // An error of another kind is left in the session as a mark, to show below that nothing was
  // added after it.
  session->report(E_FAIL, message::expressionsNotSupported);
  const std::string earlier = reason();
  top->put_SummaryField(nullptr);
  // Without a summary the group's own value ranks, and 'Cid' is the greatest of the names.
  EXPECT_EQ(rowsOfQuery(), Rows{"Cid"});
  // The query succeeded, so it must not leave behind errors from steps that it took on the way.
  EXPECT_EQ(reason(), earlier);
}

// Tables for joins in which some rows have several partners and others none: id 1 has two rows in
// ja and one in jb, 2 has none in jb, and 3 has none in ja. The query set up here reaches them
// over three connections, and tests that need other fields start their own.
struct JoinedRowsOfQueries : QueriedRows {
  JoinedRowsOfQueries() {
    for (const char16_t* name : {u"jm", u"ja", u"jb", u"jc"}) makeTable(name, u"id INTEGER, x INTEGER");
    run(u"INSERT INTO jm VALUES (1, 1), (2, 2), (3, 3)");
    run(u"INSERT INTO ja VALUES (1, 10), (1, 11), (2, 20)");
    run(u"INSERT INTO jb VALUES (1, 100), (3, 300)");
    // The id of jc refers to the x of ja, and its x to that of jb, so it can close a ring between
    // them.
    run(u"INSERT INTO jc VALUES (10, 1), (20, 300), (11, 100), (10, 100)");
    require({u"jm.id", u"2:ja.x", u"3:jb.x"});
  }
};

TEST_F(JoinedRowsOfQueries, StandSideBySideWhicheverWayTheyAreLinked) {
  link(u"jm.id", u"2:ja.id", QEParallelJoin);
  // This link runs from the child to the parent, the other way round than the one above, and must
  // be read the same way.
  link(u"3:jb.id", u"jm.id", QEParallelJoin);
  // Parallel rows are not multiplied. For id 1, the rows 10 and 11 of ja stand beside the single
  // 100 of jb, which appears once; the second line has "- -" there. The linked ids follow their
  // tables' required fields.
  EXPECT_EQ(rowsOfQuery(), (Rows{"1 10 1 100 1", "1 11 1 - -", "2 20 2 - -", "3 - - 300 3"}));
}

TEST_F(JoinedRowsOfQueries, KeepTheirParentsBesideRowsThatLackTheirOwn) {
  startQuery();
  require({u"jm.id", u"2:ja.x", u"3:jc.x"});
  link(u"jm.id", u"2:ja.id", QEParallelJoin);
  link(u"2:ja.x", u"3:jc.id");
  // The x of ja leads on to jc: 10 finds two rows, 11 and 20 one each. Id 3 has no row in ja and
  // nothing to look up in jc, yet it stays, because the first link is a parallel one.
  EXPECT_EQ(rowsOfQuery(), (Rows{"1 10 1 1 10", "1 10 1 100 10", "1 11 1 100 11", "2 20 2 300 20", "3 - - - -"}));
}

TEST_F(JoinedRowsOfQueries, MeetInARing) {
  startQuery();
  require({u"jm.id", u"2:ja.x", u"3:jb.x", u"4:jc.id"});
  link(u"jm.id", u"2:ja.id");
  link(u"jm.id", u"3:jb.id");
  link(u"2:ja.x", u"4:jc.id");
  // The fourth link closes the ring, so it can't bring in a table and has to act as a condition on
  // rows already joined.
  link(u"3:jb.x", u"4:jc.x");
  // For id 1, ja gives 10 and 11 and jb gives 100. The jc row (10, 1) fits ja but not jb and is
  // dropped. The row (20, 300) would need ids 2 and 3 at once.
  EXPECT_EQ(rowsOfQuery(), (Rows{"1 10 1 100 1 10 100", "1 11 1 100 1 11 100"}));
}

TEST_F(JoinedRowsOfQueries, TellWhyATableWithoutALinkHasNone) {
  ComPtr<IQERowset> rowset;
  query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put());
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_ParameterOutputValues));
  // Without links every row meets every other: 3 * 3 * 2 = 18.
  EXPECT_EQ(rowsOf(rowset).size(), 18u);
  run(u"ALTER TABLE jb RENAME TO jd");
  EXPECT_NE(rowsOfQuery().at(0).find("jb"), std::string::npos) << rowsOfQuery().at(0);
  // The name is restored so that the closed connection is the only reason left for the next
  // failure.
  run(u"ALTER TABLE jd RENAME TO jb");
  // Connection '3' stays in the fixture's map in its closed state, and the query must not open it
  // again by itself.
  connection(u'3')->Close();
  EXPECT_EQ(rowsOfQuery(), Rows{"failed: This operation is not valid for a closed connection."});
}

TEST_F(JoinedRowsOfQueries, RunAProcedureOnceForAllOfThem) {
  if (!isPostgres()) GTEST_SKIP() << "other sources don't list the columns of a procedure";
  makeTable(u"jcalls", u"id INTEGER");
  // Each call leaves a row in jcalls, so counting that table tells how often the function has run.
  run(u"CREATE FUNCTION jcall() RETURNS TABLE (id INTEGER, x INTEGER) LANGUAGE sql AS "
      u"'INSERT INTO jcalls VALUES (1); SELECT id, x FROM ja'");
  const auto open = [&] {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()), S_OK) << reason();
    return rowset;
  };
  // QEUnknownJoin is used here to mean no link at all.
  for (const QEJoinTypeEnum type : {QEInnerJoin, QELeftOuterJoin, QEUnknownJoin}) {
    startQuery();
    require({u"jm.id", u"2:jcall.id", u"2:jcall.x"});
    if (type != QEUnknownJoin) link(u"jm.id", u"2:jcall.id", type);
    // The count starts at zero for each kind of join.
    run(u"DELETE FROM jcalls");
    const auto rowset = open();
    ASSERT_TRUE(rowset);
    const Rows found = rowsOf(rowset);
    if (type == QEInnerJoin) EXPECT_EQ(found, (Rows{"1 1 10", "1 1 11", "2 2 20"}));
    else EXPECT_EQ(found.size(), type == QEUnknownJoin ? 9u : 4u);
    // Going back and reading again must use the rows already fetched. Another call would show as a
    // second row in jcalls, and so would one made for the output values.
    EXPECT_EQ(rowset->MoveFirst(), S_OK) << reason();
    EXPECT_EQ(rowsOf(rowset), found);
    EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_ParameterOutputValues));
    EXPECT_EQ(rows(u"SELECT id FROM jcalls").size(), 1u);
  }
  startQuery();
  require({u"jm.id", u"2:jcall.id", u"2:jcall.x"});
  link(u"jm.id", u"2:jcall.id");
  // The condition on the function's column must still apply, although it is not a table that could
  // be asked with a WHERE.
  EXPECT_EQ(where(condition(u"2:jcall.x", QESelectIfEqual, Variant(11))), Rows{"1 1 11"});
  // CREATE FUNCTION above doesn't replace an existing one, so it would fail in the same database
  // if this one stayed.
  run(u"DROP FUNCTION jcall");
}

TEST_F(QueriedRows, ScrollOnlyWhenAsked) {
  makeTable(u"scrolled", u"x INTEGER");
  run(u"INSERT INTO scrolled VALUES (1), (2), (3)");
  require({u"scrolled.x"});
  // A fixed order, so that 1 is known to be the first value and 3 the last.
  ask(query.get(), &IQEQueryInfo::get_SortFields)->Add(field(u"scrolled.x").get(), VARIANT_TRUE);
  // Detached, so the text is owned by this test and is freed by VariantClear at the end. It must
  // live as long as the reference to it is used.
  const VARIANT text = Variant(u"SELECT x FROM scrolled ORDER BY x").detach();
  VARIANT reference{};
  // Hosts may pass a variant that only points to another one, and the command has to be found
  // behind it.
  reference.vt = VT_BYREF | VT_VARIANT;
  reference.pvarVal = const_cast<VARIANT*>(&text);
  // A query on the fields of a command that was opened for its schema only. The local query hides
  // the member, and the lambda is called at once.
  const auto queryOnCommand = [&] {
    ComPtr<IQERowset> command;
    connection()->OpenRowset(reference, QEOpenRowset_ForSchemaOnly, Variant(), command.put());
    const auto table = ask(command.get(), &IQERowset::BuildTableForRowset);
    ComPtr<IQEQueryInfo> query;
    session->CreateQueryInfo(query.put());
    for (const auto& field : itemsOf<IQEField>(ask(table.get(), &IQETable::get_Fields).get()))
      ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
    return query;
  }();
  for (const int options : {QEOpenRowset_Default, QEOpenRowset_ScrollableCursorRequired}) {
    // The null pointer stands for opening the command directly on the connection, without a query.
    for (IQEQueryInfo* const opened : {query.get(), queryOnCommand.get(), static_cast<IQEQueryInfo*>(nullptr)}) {
      SCOPED_TRACE(testing::Message() << options
                                      << (!opened                 ? " command"
                                          : opened == query.get() ? " query"
                                                                  : " both"));
      ComPtr<IQERowset> rowset;
      const auto wanted = static_cast<QEOpenRowsetOptionEnum>(options);
      const HRESULT result = opened ? opened->OpenRowset(wanted, rowset.put())
                                    : connection()->OpenRowset(reference, wanted, Variant(), rowset.put());
      ASSERT_EQ(result, S_OK) << reason();
      const auto column = itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get()).front();
      // A new rowset already stands on its first row, before any move.
      EXPECT_FALSE(ask(column.get(), &IQERowsetColumn::get_IsCurrentValueNull));
      EXPECT_EQ(rowset->MoveNext(), S_OK);
      const bool scrolls = options != QEOpenRowset_Default;
      // After one MoveNext the rowset is on row 2. Going back works only if scrolling was asked
      // for; otherwise the call is refused with its own code and message.
      EXPECT_EQ(rowset->MovePrevious(), scrolls ? S_OK : QE_E_FORWARD_ONLY);
      if (!scrolls) {
        EXPECT_EQ(reason(), "This rowset does not support moving to the previous or last row.");
      }
      EXPECT_EQ(rowset->MoveLast(), scrolls ? S_OK : QE_E_FORWARD_ONLY);
      // Refused moves must not change the position: without scrolling the row is still 2, with it
      // MoveLast has reached 3.
      EXPECT_EQ(ask(column.get(), &IQERowsetColumn::get_Value).lVal, scrolls ? 3 : 2);
      while (rowset->MoveNext() == S_OK) {
      }
      Variant bookmark;
      // Past the end there is no current row that a bookmark could lead back to.
      EXPECT_EQ(rowset->get_Bookmark(&bookmark), QE_E_PAST_END);
      // Returning to the first row is possible even without scrolling and after the end was
      // reached.
      EXPECT_EQ(rowset->MoveFirst(), S_OK);
      EXPECT_EQ(ask(column.get(), &IQERowsetColumn::get_Value).lVal, 1);
    }
  }
  VariantClear(const_cast<VARIANT*>(&text));
}

TEST_F(QueriedRows, OfAChildFollowItsParentFromBothEnds) {
  makeTable(u"above", u"x INTEGER");
  makeTable(u"below", u"x INTEGER, y INTEGER");
  run(u"INSERT INTO above VALUES (1), (2)");
  run(u"INSERT INTO below VALUES (1, 10), (1, 11), (2, 20), (2, 21)");
  require({u"above.x", u"2:below.y"});
  link(u"above.x", u"2:below.x");
  // Sorting both levels fixes which row of the child is its first and which its last.
  for (const auto name : {u"above.x", u"2:below.y"})
    ask(query.get(), &IQEQueryInfo::get_SortFields)->Add(field(name).get(), VARIANT_TRUE);
  ComPtr<IQERowset> parent;
  // Opened without the composite option, so the rows of "below" come as a child rowset and not
  // beside those of the parent.
  ASSERT_EQ(query->OpenRowset(QEOpenRowset_ScrollableCursorRequired, parent.put()), S_OK) << reason();
  const auto child = itemsOf<IQERowset>(ask(parent.get(), &IQERowset::get_ChildRowsets).get()).at(0);
  const auto number = [&] {
    const auto column = itemsOf<IQERowsetColumn>(ask(child.get(), &IQERowset::get_Columns).get()).front();
    return VariantToString(ask(column.get(), &IQERowsetColumn::get_Value));
  };

  std::vector<std::u16string> numbers;
  // Each move of the child is tried straight after a move of the parent, once to its first row and
  // once on to its second.
  for (const auto move : {&IQERowset::MoveFirst, &IQERowset::MoveNext, &IQERowset::MovePrevious, &IQERowset::MoveLast})
    for (const auto moveParent : {&IQERowset::MoveFirst, &IQERowset::MoveNext}) {
      EXPECT_EQ((parent.get()->*moveParent)(), S_OK);
      EXPECT_EQ((child.get()->*move)(), S_OK);
      numbers.push_back(number());
    }
  // After the parent has moved, the child stands outside its rows: MoveNext enters at the first
  // one, 10 or 20, and MovePrevious at the last one, 11 or 21.
  EXPECT_EQ(numbers, (std::vector<std::u16string>{u"10", u"20", u"10", u"20", u"11", u"21", u"11", u"21"}));

  // Also when a bookmark led back to a row of the parent's former one.
  parent->MoveFirst();
  child->MoveFirst();
  const Variant bookmark = ask(child.get(), &IQERowset::get_Bookmark);
  parent->MoveNext();
  EXPECT_EQ(child->put_Bookmark(bookmark), S_OK);
  // The child stands on 10, a row of parent 1, while the parent is on 2. MoveLast has to go by the
  // parent's present row and reach 21, not 11.
  EXPECT_EQ(child->MoveLast(), S_OK);
  EXPECT_EQ(number(), u"21");

  // Without its links it has all rows.
  parent->MoveFirst();
  child->MoveFirst();
  // The function needs its namespace here because the member of the same name hides it.
  EXPECT_EQ(tv::query<IQERowsetHierarchy>(child)->put_ParentRowsetLinks(nullptr), S_OK);
  EXPECT_EQ(child->MoveNext(), S_OK);
  parent->MoveNext();
  EXPECT_EQ(child->MoveLast(), S_OK);
  EXPECT_EQ(number(), u"21");
}

TEST_F(QueriedRows, NullsAreKnownBeforeTheyAreRead) {
  ComPtr<IQERowset> rowset;
  makeTable(u"nulls", u"x INTEGER");
  run(u"INSERT INTO nulls VALUES (NULL)");
  connection()->OpenRowset(Variant(u"SELECT x FROM nulls"), QEOpenRowset_Default, Variant(), rowset.put());
  ASSERT_TRUE(rowset);
  const auto column = itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get()).front();
  // Asked before any move or reading of the value, so the answer can't come from a value fetched
  // earlier.
  EXPECT_TRUE(ask(column.get(), &IQERowsetColumn::get_IsCurrentValueNull));
}

TEST_F(QueriedRows, OfARowsetsTableAreTheSameEachTime) {
  makeTable(u"orders_now", u"id INTEGER, total INTEGER");
  makeTable(u"lines_now", u"order_id INTEGER, text VARCHAR(10)");
  run(u"INSERT INTO orders_now VALUES (1, 10), (2, 20), (3, 30)");
  run(u"INSERT INTO lines_now VALUES (1, 'a'), (1, 'b'), (2, 'c')");
  require({u"orders_now.id", u"orders_now.total"});
  ComPtr<IQERowset> ofQuery, ofCommand;
  query->OpenRowset(QEOpenRowset_Default, ofQuery.put());
  connection()->OpenRowset(Variant(u"SELECT id, total FROM orders_now"), QEOpenRowset_Default, Variant(),
                           ofCommand.put());
  // The table may come from a query's rowset or a command's, and both have to behave alike.
  for (const auto& rowset : {ofQuery, ofCommand}) {
    ASSERT_TRUE(rowset);
    const auto fields =
        itemsOf<IQEField>(ask(ask(rowset.get(), &IQERowset::BuildTableForRowset).get(), &IQETable::get_Fields).get());
    startQuery();
    for (const auto& field : fields) ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
    // Keeps the first query alive while startQuery() puts another one into the member.
    const auto plain = query;
    EXPECT_EQ(rowsOfQuery(), (Rows{"1 10", "2 20", "3 30"}));

    startQuery();
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(fields[0].get());
    require({u"2:lines_now.text"});
    // Built by hand, since link() takes names and this field has none that table() could find.
    ComPtr<IQELink> link;
    session->CreateLink(link.put());
    link->put_FromField(fields[0].get());
    link->put_ToField(field(u"2:lines_now.order_id").get());
    ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
    query->put_RangeInfo(condition(fields[1], QESelectIfLessThan, Variant(20)).get());
    // Asked three times, because running the query must not use up or alter the table it rests on.
    // Order 1 alone has a total below 20, and its two lines give two rows. The total and the
    // order_id are shown though not required, as the condition and the link use them.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(rowsOfQuery(), (Rows{"1 10 a 1", "1 10 b 1"}));

    query = plain;
    // The condition and link of the other query must not stick to the table they share: all three
    // orders are back.
    EXPECT_EQ(rowsOfQuery(), (Rows{"1 10", "2 20", "3 30"}));
  }
}

TEST_F(QueriedRows, OfARowsetsTableHaveTheFractionsOfAverages) {
  makeTable(u"marks", u"mark SMALLINT");
  run(u"INSERT INTO marks VALUES (1), (2)");
  ComPtr<IQESummaryField> average;
  session->CreateSummaryField(average.put());
  average->put_SummarizedField(field(u"marks.mark").get());
  average->put_SummaryOperation(QESummaryOp_Average);
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(average.get());
  ComPtr<IQERowset> rowset;
  ASSERT_EQ(query->OpenRowset(QEOpenRowset_Default, rowset.put()), S_OK);

  // The new table's field describes the average and not the SMALLINT beneath it. Given the type of
  // the marks, 1.5 would lose its fraction in the second query.
  const auto table = ask(rowset.get(), &IQERowset::BuildTableForRowset);
  startQuery();
  for (const auto& field : itemsOf<IQEField>(ask(table.get(), &IQETable::get_Fields).get()))
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
  EXPECT_EQ(rowsOfQuery(), Rows{"1.5"});
}

}  // namespace
}  // namespace tv
