// The SQL of queries.

#include "odbc/sql/sql_writer.h"

#include <gtest/gtest.h>
#include <tvplatform/text.h>
#include <tvqe/tables.h>

#include <functional>
#include <regex>

#include "driverkit/dates.h"
#include "driverkit/driver.h"
#include "driverkit/values.h"
#include "drivers/query_parts.h"
#include "odbc/sql/literals.h"

namespace tv::odbc {
namespace {

// The dialect that most cases start from; those that need another change a copy. Its short limit
// of 12 characters for identifiers lets a test have an alias that is too long.
Dialect standard() {
  Dialect dialect;
  dialect.identifierQuote = u"\"";
  dialect.catalogSeparator = u".";
  dialect.levels = {true, true};
  dialect.joinTypes = QEInnerJoin | QELeftOuterJoin | QERightOuterJoin | QEFullOuterJoin;
  dialect.maximumIdentifierLength = 12;
  dialect.hasColumnAliases = true;
  return dialect;
}

// The statement with its parameters behind it.
std::string sqlOf(const Dialect& dialect, const QueryDefinition& query, const DbQueryOptionsBlock* options = nullptr) {
  // The parameters follow the text in the order of their marks, each as a literal after a bar. "a
  // = ? | 7" thus shows both where a value goes and which one it is.
  const SqlStatement statement = writeQuery(dialect, *query, options);
  std::u16string text = statement.text;
  for (const Owned<DbValue>& value : statement.parameters) {
    text += u" | " + writeLiteral(dialect, *value, value->valueType, true);
  }
  return toUtf8(text);
}

// Gives the first text of the error. Where nothing fails, the prefix keeps the SQL from being
// taken for a message, and shows it in the test's output.
std::string failureOf(const Dialect& dialect, const QueryDefinition& query) {
  try {
    return "no failure: " + sqlOf(dialect, query);
  } catch (const DriverError& error) {
    return toUtf8(error.texts().at(0));
  }
}

// Several rules meet here. The alias of 23 characters is left out, as the dialect takes 12, while
// "Doubled" stays. The expression amount * 3 is grouped by although the query doesn't ask for it,
// since it stands beside a sum. The second sorting by region is dropped, so the first one's
// descending order holds. The parameters come in the order of their clauses, 2026 for WHERE before
// 7 for HAVING.
TEST(SqlWriter, Clauses) {
  QueryDefinition query;
  DbTableInfo* orders = query.addTable(u"orders");
  query.select(field(orders, u"region"));
  query.select(expression(u"Doubled", u"amount * 2"));
  query.select(expression(u"A name beyond what fits", u"amount * 3"));
  query.select(field(orders, u"amount", QEInt32sValue, sum));
  query.where(criterion(field(orders, u"year"), equal, number(2026)));
  query.groupBy(field(orders, u"region"));
  query.groupBy(expression(u"Doubled", u"amount * 2"));
  query.having(criterion(field(orders, u"amount", QEInt32sValue, distinctCount), greater, number(7)));
  query.sortBy(field(orders, u"region"), false);
  query.sortBy(field(orders, u"region"));
  query.sortBy(field(orders, u"amount", QEInt32sValue, sum));
  query.distinct();
  EXPECT_EQ(sqlOf(standard(), query),
            "SELECT DISTINCT \"orders\".\"region\", amount * 2 AS \"Doubled\", amount * 3, SUM(\"orders\".\"amount\")\n"
            "FROM \"orders\"\n"
            "WHERE \"orders\".\"year\" = ?\n"
            "GROUP BY \"orders\".\"region\", amount * 2, amount * 3\n"
            "HAVING COUNT(DISTINCT \"orders\".\"amount\") > ?\n"
            "ORDER BY \"orders\".\"region\" DESC, SUM(\"orders\".\"amount\") | 2026 | 7");
}

// What stands beside a summary is grouped by, for else it could be any record's.
TEST(SqlWriter, GroupsByWhatIsNotSummarized) {
  // An expression is grouped by if it names a column and doesn't summarize. Looking for the word
  // sum isn't enough to tell: it may stand in a quoted name or a string, a blank may come before
  // its bracket, and MAX with two arguments compares values of one record. Constants and now()
  // name no column and are left out.
  const std::pair<const char16_t*, bool> expressions[] = {
      {u"amount * 2", true},
      {u"upper(\"of sum(s)\")", true},
      {u"MAX(price, (amount))", true},  // of one record
      {u"'sum of ' || region", true},
      {u"Sum (amount) / 2", false},
      {u"round(100 * avg(amount), 2)", false},
      {u"2", false},  // which would mean the second column
      {u"'region'", false},
      {u"now()", false},
  };
  for (const auto& [text, isGrouped] : expressions) {
    QueryDefinition query;
    DbTableInfo* orders = query.addTable(u"orders");
    query.select(field(orders, u"region"));
    query.select(expression(u"e", text));
    // The summary makes grouping necessary. Without it the statement would have no GROUP BY to
    // look at.
    query.select(field(orders, u"amount", QEInt32sValue, maximum));
    const std::string sql = sqlOf(standard(), query);
    // GROUP BY is the last clause here, so the rest of the text from there on is all of it.
    EXPECT_EQ(sql.substr(sql.find("GROUP")),
              "GROUP BY \"orders\".\"region\"" + (isGrouped ? ", " + toUtf8(text) : std::string()));
  }
}

TEST(SqlWriter, Criteria) {
  // The fields belong to a table of this other query. The queries under test have no tables
  // themselves, so their statements are "SELECT 1" with no FROM, and the cases are about the
  // condition alone.
  QueryDefinition other;
  DbTableInfo* t = other.addTable(u"t");
  const auto n = field(t, u"n");
  const auto s = field(t, u"s", QEStringValue);
  // A date without a time is written as a date. With 60 seconds after midnight it has to become a
  // timestamp, or the time would be lost.
  const auto d = field(t, u"d", QEDateValue);
  // A value of no kind. As a bound it leaves that end of a range open, and alone it is a missing
  // value that nothing equals.
  const Owned<DbValue> open;
  Owned<DbParameterInfo> parameter;
  // Written in capitals here and as "year" in the queries below, so the 2026 that is expected
  // shows that case doesn't matter in finding a parameter.
  setText(parameter->name, u"YEAR");
  Owned<DbValue> parameterValue;
  SetDbValueParameter(*parameterValue, parameter.get());

  // In a list the single values come first, then the ranges, then what is missing: from 5 on, 1
  // and a missing value give the parameters 1 and 5. A negation turns each part round and joins
  // them with AND instead of OR, so "from 5 on" becomes < 5. A range from 1 to below 9 is negated
  // to < 1 OR >= 9. Where both ends are open each value fits but null, hence IS NOT NULL, whose
  // negation is 1 = 0.
  struct {
    Criteria criteria;
    std::string expected;  // `n` stands for "t"."n"
  } const cases[] = {
      {criterion(n, notEqual, number(1)), "`n` <> ? | 1"},
      {criterion(n, less, number(1)), "`n` < ? | 1"},
      {criterion(n, notLess, number(1)), "`n` >= ? | 1"},
      {criterion(n, greater, number(1)), "`n` > ? | 1"},
      {criterion(n, notGreater, number(1)), "`n` <= ? | 1"},
      {criterion(n, equal, valueOf(s)), "`n` = `s`"},
      {criterion(n, null), "`n` IS NULL"},
      {criterion(n, notNull, number(1)), "`n` IS NOT NULL"},
      {criterion(n, equal), "1 = 0"},
      {criterion(n, notEqual), "`n` IS NOT NULL"},
      {criterion(n, greater), "1 = 0"},
      {criterion(n, notGreater), "`n` IS NOT NULL"},
      {criterion(n, equal, parameterValue), "`n` = ? | 2026"},
      {criterion(expression(u"e", u"n + 1"), equal, number(1)), "(n + 1) = ? | 1"},

      {criterion(n, equal, list({number(1), number(2)})), "`n` IN (?, ?) | 1 | 2"},
      {criterion(n, notEqual, list({number(1), number(2)})), "`n` NOT IN (?, ?) | 1 | 2"},
      {criterion(n, equal, list({range(number(5), true, open, true), number(1), open})),
       "(`n` = ? OR (`n` >= ?) OR 1 = 0) | 1 | 5"},
      {criterion(n, notEqual, list({range(number(5), true, open, true), number(1), open})),
       "(`n` <> ? AND (`n` < ?) AND `n` IS NOT NULL) | 1 | 5"},
      {criterion(n, equal, list({})), "1 = 0"},

      {criterion(n, equal, range(number(1), true, number(9), false)), "(`n` >= ? AND `n` < ?) | 1 | 9"},
      {criterion(n, notEqual, range(number(1), true, number(9), false)), "(`n` < ? OR `n` >= ?) | 1 | 9"},
      {criterion(n, equal, range(open, true, number(9), true)), "(`n` <= ?) | 9"},
      {criterion(n, equal, range(open, true, open, true)), "`n` IS NOT NULL"},
      {criterion(n, notEqual, range(open, true, open, true)), "1 = 0"},

      {criterion(s, startsWith, text(u"50%*")), "`s` LIKE ? ESCAPE '!' | '50!%*%'"},
      {criterion(s, notStartsWith, text(u"a?")), "`s` NOT LIKE ? | 'a?%'"},
      {criterion(s, like, text(u"a*b?c")), "`s` LIKE ? | 'a%b_c'"},
      {criterion(s, like, text(u"\\*_!\\\\\\")), "`s` LIKE ? ESCAPE '!' | '*!_!!\\'"},
      {criterion(s, notLike, list({text(u"a"), text(u"b")})), "(`s` NOT LIKE ? AND `s` NOT LIKE ?) | 'a' | 'b'"},

      // Dates compare in the form of their field.
      {criterion(d, equal, date(2026, 2, 3)), "`d` = ? | {d '2026-02-03'}"},
      {criterion(d, less, date(2026, 2, 3, 60)), "`d` < ? | {ts '2026-02-03 00:01:00'}"},

      {combine(DbRangeNode_And,
               {criterion(n, null), combine(DbRangeNode_Or, {criterion(n, null), criterion(s, null)})}),
       "`n` IS NULL AND (`n` IS NULL OR `s` IS NULL)"},
      {combine(DbRangeNode_Or, {}), "1 = 0"},
      {combine(DbRangeNode_Or, {criterion(n, null), combine(DbRangeNode_And, {})}), "`n` IS NULL OR 1 = 1"},
      {combine(DbRangeNode_And, {combine(DbRangeNode_And, {})}), ""},
  };
  // An empty OR holds for no record and an empty AND for every one, which is written as 1 = 0 and
  // 1 = 1. If nothing but empty ANDs is left, the whole WHERE is dropped, which the cases show as
  // an empty text.
  for (const auto& [criteria, expected] : cases) {
    QueryDefinition query;
    query.addParameter(u"year", QEInputParameter, number(2026));
    query.where(criteria);
    // The short form `n` is written out as "t"."n", the quoted table and column.
    const std::string clause = std::regex_replace(expected, std::regex("`(.)`"), "\"t\".\"$1\"");
    EXPECT_EQ(sqlOf(standard(), query), clause.empty() ? "SELECT 1" : "SELECT 1\nWHERE " + clause);
  }
}

TEST(SqlWriter, Joins) {
  // Has neither right nor full joins, so the writer must find another way to say them.
  Dialect small = standard();
  small.joinTypes = QEInnerJoin | QELeftOuterJoin;
  QueryDefinition tables;
  const auto a = [](DbTableInfo* table) { return operand(valueOf(field(table, u"x"))); };
  // A link of both tables by their column x, as in t.x = u.x.
  const auto linked = [&](DbTableInfo* from, DbTableInfo* to) { return link(equalTo, a(from), a(to)); };
  using Build = std::function<JoinTree(DbTableInfo*, DbTableInfo*, DbTableInfo*)>;
  // The names are expected without their quotes, which the loop below removes, to keep nested
  // joins readable.
  struct {
    Dialect dialect;
    Build build;
    std::string expected;
  } const cases[] = {
      {standard(),
       [&](auto* t, auto* u, auto* v) {
         // A join on the first side needs no brackets, since joins are read from left to right.
         return join(full, join(inner, leaf(t), leaf(u), linked(t, u)), leaf(v), linked(u, v));
       },
       "t INNER JOIN u ON t.x = u.x FULL OUTER JOIN v ON u.x = v.x"},
      {standard(),
       [&](auto* t, auto* u, auto* v) {
         // On the second side brackets are needed, for else v would be joined to the result of t
         // and u.
         return join(left, leaf(t), join(right, leaf(u), leaf(v), linked(u, v)), linked(t, v));
       },
       "t LEFT OUTER JOIN (u RIGHT OUTER JOIN v ON u.x = v.x) ON t.x = v.x"},
      // A source without right joins gets the sides exchanged.
      {small,
       [&](auto* t, auto* u, auto* v) {
         // With the sides exchanged the inner join stands second and so gets brackets. The link
         // keeps its own order, u.x = v.x, as equality doesn't depend on it.
         return join(right, join(inner, leaf(t), leaf(u), linked(t, u)), leaf(v), linked(u, v));
       },
       "v LEFT OUTER JOIN (t INNER JOIN u ON t.x = u.x) ON u.x = v.x"},
      {standard(),
       [&](auto* t, auto* u, auto* v) {
         // Cross joins at the top become a plain list of tables. A join that lacks its second side
         // counts as its first one alone.
         return join(cross, join(cross, leaf(t), nullptr), join(cross, leaf(u), leaf(v)));
       },
       "t, u, v"},
      // A table that isn't joined stands beside the others.
      {standard(),
       [&](auto* t, auto*, auto* v) { return join(left, leaf(t), leaf(v), link(unknown, nullptr, nullptr)); },
       "t LEFT OUTER JOIN v ON 1 = 1, u"},
      {standard(),
       [&](auto* t, auto* u, auto* v) {
         // Inside a join the cross join can't be a list and is written out. The unknown link adds
         // nothing to the AND and is left out, though alone it would be 1 = 1. The OR gets
         // brackets, as AND binds more strongly, and the number in the sum becomes a parameter.
         return join(inner, leaf(t), join(cross, leaf(u), leaf(v)),
                     link(andAll, link(orAny, linked(t, u), linked(t, v)),
                          link(andAll, link(unknown, nullptr, nullptr),
                               link(lessThan, link(plus, a(t), operand(number(1))), a(v)))));
       },
       "t INNER JOIN (u CROSS JOIN v) ON (t.x = u.x OR t.x = v.x) AND (t.x + ?) < v.x | 1"},
  };
  for (const auto& [dialect, build, expected] : cases) {
    // Each case has a query of its own. The three tables are added before the tree is built, so
    // that one the tree leaves out is still known to the query.
    QueryDefinition query;
    DbTableInfo* t = query.addTable(u"t");
    DbTableInfo* u = query.addTable(u"u");
    DbTableInfo* v = query.addTable(u"v");
    query.join(build(t, u, v));
    std::string sql = sqlOf(dialect, query);
    std::erase(sql, '"');
    EXPECT_EQ(sql, "SELECT 1\nFROM " + expected);
  }
}

TEST(SqlWriter, TableNames) {
  // A source that writes the catalog behind the table, as in "orders"@"base".
  Dialect atEnd = standard();
  atEnd.catalogSeparator = u"@";
  atEnd.hasCatalogAtEnd = true;
  QueryDefinition query;
  for (const char16_t* owner : {u"first", u"second"}) {
    DbTableInfo* table = query.addTable(u"orders");
    // Both tables are called orders and differ just by their owner, so the second one needs the
    // alias orders_2, which its fields must use too.
    setText(table->qualifiedName, u"base." + std::u16string(owner) + u".orders");
    query.select(field(table, u"id"));
  }
  // Tables of one name are told apart.
  EXPECT_EQ(sqlOf(standard(), query),
            "SELECT \"orders\".\"id\", \"orders_2\".\"id\"\n"
            "FROM \"base\".\"first\".\"orders\", \"base\".\"second\".\"orders\" \"orders_2\"");
  // Leaves out one level of each table: the first keeps its catalog and the second its owner. The
  // alias stays, for it depends on the plain name.
  query->tables[0]->omitOwner = 1;
  query->tables[1]->omitCatalog = 1;
  EXPECT_EQ(sqlOf(atEnd, query),
            "SELECT \"orders\".\"id\", \"orders_2\".\"id\"\n"
            "FROM \"orders\"@\"base\", \"second\".\"orders\" \"orders_2\"");
}

// An expression's text can't follow the table that got another alias.
TEST(SqlWriter, ExpressionsMeanTheirOwnTable) {
  // An expression is unclear where it uses orders as a qualifier, in whatever case, quotes or
  // depth of qualification. The word alone isn't enough: as a function, within a string, or beside
  // a dot that belongs to a number it means no table. The alias orders_2 is clear, as just one
  // table has it.
  struct {
    const char16_t* text;
    bool isClear;  // also for the second table
  } const cases[] = {
      {u"Orders.id * 2", false},
      {u"abs(\"orders\" .id)", false},
      {u"[orders].id || 'x'", false},
      {u"`base`.`second`.`orders`.`id`", false},
      {u"id * 2", true},
      {u"orders_2.id", true},
      {u"orders(id) || 'orders.id' || 1.5", true},
  };
  for (const auto& [text, isClear] : cases) {
    // The first table keeps the name orders, so the expression is right for it in any case. The
    // second is called orders_2 in the statement, and there orders.id would read from the wrong
    // table.
    for (const int position : {0, 1}) {
      QueryDefinition query;
      for (const char16_t* owner : {u"first", u"second"})
        setText(query.addTable(u"orders")->qualifiedName, u"base." + std::u16string(owner) + u".orders");
      Owned<DbFieldInfo> half = expression(u"half", text);
      half->table = query->tables[position];
      query.select(half);
      // "no failure" has 10 characters, so the cut beginning tells success from a message.
      EXPECT_EQ(failureOf(standard(), query).substr(0, 10) == "no failure", isClear || position == 0) << toUtf8(text);
      if (!isClear && position == 1) {
        EXPECT_EQ(failureOf(standard(), query),
                  "The expression field half can't say which orders it means: base.first.orders or "
                  "base.second.orders. Give one of them an alias of its own, as a copy of the table can have.");
      }
    }
  }
}

TEST(SqlWriter, NamesOnlyName) {
  // Holds the closing marks of all three quoting styles, and text that would be SQL if the name
  // ended too early.
  const std::u16string evil = u"a\"]'`; DROP TABLE x -- {b}";
  struct {
    std::u16string quote;
    std::string expected;
  } const cases[] = {
      {u"\"", "\"a\"\"]'`; DROP TABLE x -- {b}\""},
      {u"`", "`a\"]'``; DROP TABLE x -- {b}`"},
      {u"[", "[a\"]]'`; DROP TABLE x -- {b}]"},
  };
  QueryDefinition query;
  DbTableInfo* table = query.addTable(evil);
  query.select(field(table, evil));
  query.where(criterion(field(table, evil), equal, text(evil)));
  // Just the mark that closes the name is doubled: with [ that is ], so a"]' becomes [a"]]'] while
  // the double quote stays single. The compared text is the same as the name, but goes into a
  // parameter and so needs no quoting.
  for (const auto& [quote, name] : cases) {
    Dialect dialect = standard();
    dialect.levels = {};
    dialect.identifierQuote = quote;
    EXPECT_EQ(toUtf8(writeQuery(dialect, *query, nullptr).text),
              "SELECT " + name + "." + name + "\nFROM " + name + "\nWHERE " + name + "." + name + " = ?");
  }
  // Without a quote character a name must be refused or written as it is, since nothing could mark
  // its end.
  Dialect plain;
  EXPECT_EQ(failureOf(plain, query), "The data source has no quotes for names, and can't take the name " +
                                         toUtf8(evil) + ". Use letters, digits and underscores.");
  // The empty name, one that starts with a digit or an underscore, one with a blank and one with a
  // letter beyond ASCII are all refused. A_1 passes unchanged.
  for (const char16_t* name : {u"", u"1a", u"a b", u"ä", u"_a"})
    EXPECT_THROW(quoteIdentifier(plain, name), DriverError);
  EXPECT_EQ(quoteIdentifier(plain, u"A_1"), u"A_1");
}

TEST(SqlWriter, ManyEqualitiesBecomeAList) {
  QueryDefinition query;
  const auto n = field(query.addTable(u"t"), u"n", QEStringValue);
  std::vector<Criteria> conditions;
  std::string marks, values;
  // Two hundred nested ORs would make a deep expression, so equalities of one field are gathered
  // in a single IN. Equal values are kept, each with its own mark, and the test for null, which IN
  // can't express, stays beside the list.
  for (int i = 0; i < 200; ++i) {
    conditions.push_back(criterion(n, equal, text(u"a")));
    marks += i ? ", ?" : "?";
    values += " | 'a'";
  }
  conditions.push_back(criterion(n, null));
  query.where(combine(DbRangeNode_Or, std::move(conditions)));
  EXPECT_EQ(sqlOf(standard(), query),
            "SELECT 1\nFROM \"t\"\nWHERE \"t\".\"n\" IN (" + marks + ") OR \"t\".\"n\" IS NULL" + values);
}

TEST(SqlWriter, ValuesBeyondAllLimitsAreLiterals) {
  QueryDefinition query;
  const auto n = field(query.addTable(u"t"), u"n", QEStringValue);
  std::vector<Owned<DbValue>> texts;
  // The 200 values of the test above still get marks, but with 70,000 not one parameter is left:
  // they are all written into the text. The apostrophe shows that they are quoted on the way.
  for (int i = 0; i < 70'000; ++i) texts.push_back(text(u"it's"));
  query.where(criterion(n, equal, makeListValue(QEStringValue, std::move(texts))));
  const SqlStatement sql = writeQuery(standard(), *query, nullptr);
  EXPECT_TRUE(sql.parameters.empty());
  EXPECT_TRUE(sql.text.ends_with(u", 'it''s')"));
}

TEST(SqlWriter, Literals) {
  // As a value of its own it is NULL. A missing text without quotes is an empty string instead, as
  // it goes into a text that is already there.
  const Owned<DbValue> nothing;
  // Beyond the signed range, so a conversion to a signed number would show up as -1.
  const std::uint64_t large = UINT64_MAX;
  // Currency counts ten-thousandths, so -12345 is -1.2345.
  const std::int64_t amount = -12345;
  const double half = 0.5;
  const std::uint16_t yes = 1;
  // 3661 seconds are one hour, one minute and one second, and 250,000,000 nanoseconds are the .250
  // behind them.
  const DbDateTime time{noDbDate, 3661, 250'000'000};
  // Differs in two ways: dates are plain strings without the ODBC escapes such as {d '...'}, and a
  // backslash in a text has to be doubled like the apostrophe.
  Dialect other;
  other.isSqlite = true;
  other.hasBackslashEscapes = true;
  struct {
    Owned<DbValue> value;
    std::uint32_t type;
    bool quoteStrings;
    std::u16string expected, expectedOfOther;
  } const cases[] = {
      {nothing, QEInt32sValue, false, u"NULL", u"NULL"},
      {nothing, QEStringValue, true, u"NULL", u"NULL"},
      {nothing, QEStringValue, false, u"", u""},
      {makeValue(QEInt64uValue, &large), QEInt64uValue, true, u"18446744073709551615", u"18446744073709551615"},
      {makeValue(QECurrencyValue, &amount), QECurrencyValue, true, u"-1.2345", u"-1.2345"},
      {makeValue(QENumberValue, &half), QENumberValue, true, u"0.5", u"0.5"},
      {makeValue(QEBooleanValue, &yes), QEBooleanValue, true, u"1", u"1"},
      {text(u"\\' OR 1=1 --"), QEStringValue, true, u"'\\'' OR 1=1 --'", u"'\\\\'' OR 1=1 --'"},
      {text(u"it's"), QEStringValue, false, u"it''s", u"it''s"},
      {date(2026, 12, 31), QEDateValue, true, u"{d '2026-12-31'}", u"'2026-12-31'"},
      {date(2026, 12, 31), QEDatetimeValue, false, u"{ts '2026-12-31 00:00:00'}", u"'2026-12-31 00:00:00'"},
      {makeValue(QETimeValue, &time), QETimeValue, true, u"{t '01:01:01.250'}", u"'01:01:01.250'"},
      {list({text(u"a'"), nothing, text(u"b")}), QEStringValue, false, u"('a''', NULL, 'b')", u"('a''', NULL, 'b')"},
  };
  // The type decides the form, not the value's own: a date asked for as a date and time gets
  // 00:00:00. Without quoteStrings a text has its apostrophes doubled but no quotes around it.
  // Dates and the items of a list get theirs all the same, as the list would otherwise be no valid
  // SQL.
  for (const auto& [value, type, quoteStrings, expected, expectedOfOther] : cases) {
    EXPECT_EQ(toUtf8(writeLiteral(standard(), *value, type, quoteStrings)), toUtf8(expected));
    EXPECT_EQ(toUtf8(writeLiteral(other, *value, type, quoteStrings)), toUtf8(expectedOfOther));
  }
}

TEST(SqlWriter, DisplayShowsValuesAndOpenParameters) {
  QueryDefinition query;
  DbTableInfo* t = query.addTable(u"t");
  Owned<DbParameterInfo> parameter;
  setText(parameter->name, u"Region");
  Owned<DbValue> value;
  // Refers to a parameter that the query doesn't have, and so has no value.
  SetDbValueParameter(*value, parameter.get());
  query.where(combine(DbRangeNode_And, {criterion(field(t, u"s", QEStringValue), equal, text(u"it's")),
                                        criterion(field(t, u"r", QEStringValue), equal, value)}));
  // For display the values stand in the text and the open parameter appears by its name. The same
  // query can't be run, so writing it as a statement fails.
  EXPECT_EQ(toUtf8(writeQueryForDisplay(standard(), *query, nullptr)),
            "SELECT 1\nFROM \"t\"\nWHERE \"t\".\"s\" = 'it''s' AND \"t\".\"r\" = {?Region}");
  EXPECT_EQ(failureOf(standard(), query), "The parameter Region has no value. Give it one and run the query again.");
}

TEST(SqlWriter, ModificationsStandAroundOrInPlaceOfClauses) {
  QueryDefinition query;
  DbTableInfo* t = query.addTable(u"t");
  // An OR, so that the brackets matter: the added c = 1 AND must hold for both of its conditions,
  // not just for the first.
  query.where(combine(DbRangeNode_Or, {criterion(field(t, u"a"), null), criterion(field(t, u"b"), null)}));
  query.sortBy(field(t, u"a"));
  // The modifications hold pointers into these texts, which therefore have to live until the last
  // statement is written.
  std::u16string texts[] = {u"u,", u"WITH (NOLOCK)", u"c = 1 AND", u"c DESC"};
  DbQueryModifications modifications;
  // With 0 first, the texts are put before and after the clause's own content.
  modifications.from = {0, texts[0].data(), texts[1].data()};
  modifications.where.prefix = texts[2].data();
  // With 1 first, the text takes the place of the clause: c DESC is written and the sorting by a
  // is gone.
  modifications.orderBy = {1, texts[3].data(), nullptr};
  DbQueryOptionsBlock options;
  options.modifications = &modifications;
  EXPECT_EQ(sqlOf(standard(), query, &options),
            "SELECT 1\nFROM u, \"t\" WITH (NOLOCK)\n"
            "WHERE c = 1 AND (\"t\".\"a\" IS NULL OR \"t\".\"b\" IS NULL)\n"
            "ORDER BY c DESC");

  // They may hold a limit of their own.
  options.maximumRecords = 7;
  EXPECT_EQ(toUtf8(writeLimit(*query, &options)), "");
  // With no modifications the limit of 7 records is written again, so it was their presence that
  // held it back.
  options.modifications = nullptr;
  EXPECT_EQ(toUtf8(writeLimit(*query, &options)), "\nLIMIT 7");
}

TEST(SqlWriter, ProceduresAreCalled) {
  QueryDefinition query;
  query.addTable(u"sales")->tableType = QETableType_StoredProc;
  // The result isn't an argument. It gets the mark before the call, and having no value it is
  // passed as NULL.
  query.addParameter(u"result", QEReturnValueParameter, {});
  query.addParameter(u"year", QEInputParameter, number(2026));
  query.addParameter(u"region", QEInputParameter, text(u"north"));
  EXPECT_EQ(sqlOf(standard(), query), "{? = call \"sales\"(?, ?)} | NULL | 2026 | 'north'");
  // One type for each parameter, the result included. An empty one leaves the mark bare, so just
  // the year is cast.
  EXPECT_EQ(toUtf8(writeCall(standard(), *query, {u"", u"integer", u""}).text),
            "{? = call \"sales\"(CAST(? AS integer), ?)}");
}

TEST(SqlWriter, RefusesWhatTheSourceCannotDo) {
  Dialect dialect = standard();
  dialect.joinTypes = QEInnerJoin;
  dialect.hasStatistics = false;
  // Builds each query on a fresh table t and returns the message of its failure. Messages are
  // compared in full, because they tell the user what to do instead.
  const auto failure = [&](auto build) {
    QueryDefinition query;
    build(query, query.addTable(u"t"));
    return failureOf(dialect, query);
  };
  const std::string noJoin =
      "The data source has no such type of join. Choose another type for the links of the query.";
  EXPECT_EQ(failure([](auto& query, auto* t) { query.join(join(left, leaf(t), leaf(query.addTable(u"u")))); }), noJoin);
  // A join type that isn't known at all must give the same message, not a statement with some
  // other join.
  EXPECT_EQ(failure([](auto& query, auto* t) { query.join(join(Join(16), leaf(t), leaf(query.addTable(u"u")))); }),
            noJoin);
  EXPECT_EQ(
      failure([](auto& query, auto* t) { query.select(field(t, u"n", QEInt32sValue, deviation)); }),
      "The data source has no standard deviations and variances. Read the records and summarize them in the report.");
  // A list has a meaning for equality and patterns, but there is no single value that less could
  // compare with.
  EXPECT_EQ(failure([](auto& query, auto* t) {
              query.where(criterion(field(t, u"n"), less, list({number(1), number(2)})));
            }),
            "A list can't be compared with less or greater. Use a single value.");
  EXPECT_EQ(failure([](auto& query, auto* t) { query.where(criterion(field(t, u"n"), like, number(1))); }),
            "Only texts can be searched for by their beginning or a pattern.");
  // A number outside the known tests, as a damaged query might have.
  EXPECT_EQ(failure([](auto& query, auto* t) { query.where(criterion(field(t, u"n"), Is(13), number(1))); }),
            "A condition of the query is incomplete.");
}

}  // namespace
}  // namespace tv::odbc
