/*
 * Checks which SQL expressions count as formulas over a single record, whose result depends on
 * that record alone. As with commands, the words of the text decide.
 */
#include "core/record_formula.h"

#include <gtest/gtest.h>
#include <tvplatform/text.h>

namespace tv {
namespace {

TEST(RecordFormulas, AreKnownByTheirWords) {
  // Quotes and comments hide words here too: 'random()' is a constant and sum(b) a remark. Without
  // parentheses, left is just a column.
  for (const char16_t* text : {u"price * (1 + tax)", u"UPPER(\"t\".\"name\") || ' (now)'", u"COALESCE(name, 'unknown')",
                               u"CASE WHEN n IN (1, 2) THEN ROUND(x, 2) ELSE -1 END", u"{fn YEAR(day)}",
                               u"strftime('%Y', day)", u"extract(year from day)", u"CAST(n AS VARCHAR(10))",
                               u"TRUNCATE(LOG(n), 2)", u"t.left + 1", u"'random()'", u"a /* sum(b) */ + 1"})
    EXPECT_TRUE(IsRecordFormula(text)) << toUtf8(text);
  // Refused are aggregates, windows, sequences, random numbers and the current time, also where it
  // hides in an argument: strftime('%Y') lacks the date and so means now. A quoted or qualified
  // upper may be a function of the user's own.
  for (const char16_t* text : {u"SUM(n)",
                               u"SUM(n) OVER ()",
                               u"ROW_NUMBER() OVER (ORDER BY n)",
                               u"lag (n) over w",
                               u"RANDOM()",
                               u"RAND() * n",
                               u"nextval('s')",
                               u"s.nextval",
                               u"NEXT VALUE FOR s",
                               u"my_function(n)",
                               u"\"upper\"(n)",
                               u"own.upper(n)",
                               u"@n := @n + 1",
                               u"(SELECT MAX(x) FROM t)",
                               u"CURRENT_TIMESTAMP",
                               u"day - current_date",
                               u"date()",
                               u"date('now')",
                               u"julianday( 'Now' , 'utc')",
                               u"strftime('%Y')",
                               u"CAST('today' AS DATE)",
                               u"'it\\'s'"})
    EXPECT_FALSE(IsRecordFormula(text)) << toUtf8(text);
}

}  // namespace
}  // namespace tv
