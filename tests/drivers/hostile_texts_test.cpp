// Names and values do nothing but name and be compared, whatever is in them.

#include <tvplatform/text.h>

#include "driverkit/values.h"
#include "drivers/query_parts.h"
#include "drivers/source_under_test.h"

namespace tv {
namespace {

constexpr std::uint32_t tablesQuery = 2;

// Each of these has to fit the VARCHAR(40) columns below, since it is stored there as a value as
// well as used as a name.
const std::u16string hostileTexts[] = {u"a b",
                                       u"it's",
                                       u"say \"no\"",
                                       u"x; DROP TABLE canary; --",
                                       u"\"; DROP TABLE canary; --",
                                       u"'; DROP TABLE canary; --",
                                       u"{d 1}",
                                       u"{",
                                       u"a?",
                                       u"[b]",
                                       u"/* c",
                                       u"\\' OR 1=1 --",
                                       u"select",
                                       u"\\",
                                       u"``",
                                       u"caf\u00e9 \U0001F600",
                                       u"\u00D8rsted \u4ED8"};

using HostileTexts = SourceUnderTest;

TEST_F(HostileTexts, NameAndAreCompared) {
  makeTable(u"canary", u"n INTEGER");
  for (const std::u16string& hostile : hostileTexts) {
    // U+1F600 is the pair D83D DE00 in UTF-16, so its first half alone finds the one text that has
    // such a character.
    if (isMariaDb() && hostile.find(u'\xD83D') != hostile.npos) continue;  // not in its names
    SCOPED_TRACE(toUtf8(hostile));
    // Only the commands written here get their names quoted. The query below is given the bare
    // text, so there the quoting is up to the driver.
    const std::u16string name = quoted(hostile);
    makeTable(name, name + u" VARCHAR(40)");

    QueryDefinition query;
    DbTableInfo* table = query.addTable(hostile, hostile + u" again");
    // The formula has the same name as the column, so the value is read further down by its
    // position, 0, and not by name.
    Owned<DbFieldInfo> named = expression(hostile, u"1");
    query.select(field(table, hostile, QEStringValue));
    query.select(named);
    query.where(criterion(field(table, hostile, QEStringValue), equal, text(hostile)));
    query.sortBy(field(table, hostile, QEStringValue));

    run(u"INSERT INTO " + name + u" VALUES (" + literal(hostile) + u")");
    run(u"INSERT INTO " + name + u" VALUES ('another')");
    DbHandle rowset = 0;
    expectNoError(
        driver_->DbExecuteQuery(connection_, tablesQuery, &*query, nullptr, u"", {}, rowset, nullptr, &error_));
    // A query without a rowset ends the work on this text only; the remaining texts are still
    // tried.
    if (!rowset) continue;
    const std::vector<Row> rows = readAll(rowset);
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_EQ(toUtf8(view(rows[0][0].bstrVal)), toUtf8(hostile));
  }
  EXPECT_TRUE(rows(u"SELECT n FROM canary").empty());
}

// Whatever lies behind it in memory.
TEST_F(HostileTexts, CommandIsReadToItsEndOnly) {
  const std::u16string letters(50, u'\u00D8');
  std::u16string command = u"SELECT '" + letters + u"'";
  const std::size_t size = command.size();
  // The command has 59 units, but 109 bytes as UTF-8. Growing it to 177 units and cutting it back
  // leaves the buffer in place, with low surrogates behind the terminator, so a reader that took
  // 109 for the number of units would run into them.
  command.append(2 * size, u'\xDC00');
  command.resize(size);
  const std::vector<Row> found = rows(command);
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(toUtf8(view(found[0][0].bstrVal)), toUtf8(letters));
}

TEST_F(HostileTexts, AreFoundByAList) {
  std::vector<std::u16string> texts(std::begin(hostileTexts), std::end(hostileTexts));
  for (const char16_t* other : {u"a\nb\tc\u0001\u007F", u"%00", u"\\u0041", u"\u2028\uFFFD", u"{\"a\": [1]}"})
    texts.emplace_back(other);
  makeTable(u"canary", u"x VARCHAR(40)");
  std::vector<Owned<DbValue>> values;
  for (const std::u16string& hostile : texts) {
    run(u"INSERT INTO canary VALUES (" + literal(hostile) + u")");
    values.push_back(text(hostile));
  }
  // None of the three may be found: the first two aren't in the list in either letter case, and
  // NULL equals nothing.
  run(u"INSERT INTO canary VALUES ('another'), ('A'), (NULL)");
  QueryDefinition query;
  const auto x = field(query.addTable(u"canary"), u"x", QEStringValue);
  query.select(x);
  query.where(criterion(x, equal, makeListValue(QEStringValue, std::move(values))));
  DbHandle rowset = 0;
  expectNoError(driver_->DbExecuteQuery(connection_, tablesQuery, &*query, nullptr, u"", {}, rowset, nullptr, &error_));
  std::vector<std::u16string> found;
  for (const Row& row : readAll(rowset)) found.emplace_back(view(row[0].bstrVal));
  // The query has no order, so this also relies on the rows coming back as they were inserted, all
  // 22 texts and nothing else.
  EXPECT_EQ(found, texts);
}

}  // namespace
}  // namespace tv
