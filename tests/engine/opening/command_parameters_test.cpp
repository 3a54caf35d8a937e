/*
 * Puts parameter values into the text of a command and checks the result. A placeholder such as
 * {?Region} takes the value of that name, then the next unnamed value, then a default, and
 * otherwise stays as it is. How a value is written depends on its type and on where it stands:
 * bare, in quotes, in brackets or in a remark. Text that could change what the command does is
 * refused with E_INVALIDARG.
 */
#include "opening/command_parameters.h"

#include <tvplatform/text.h>

#include "engine/opening/opening_fixture.h"

namespace tv {
namespace {

struct CommandParameters : OpeningTest {
  // Turns the exception into a word, so that a test can compare refusals and finished commands in
  // the same way.
  std::u16string substitute(std::u16string_view text, const Variant& values, const Variant& defaults = Variant()) {
    try {
      return SubstituteCommandParameters(*engineObject<CQEConnection>(connection.get()), text, values, defaults);
    } catch (const QEException& exception) {
      return exception.result() == E_INVALIDARG ? u"refused" : u"failed";
    }
  }
  Variant text(const char16_t* name, const char16_t* value) {
    return named(parameterOf(name, QEStringValue), Variant(value));
  }
};

TEST_F(CommandParameters, StandWhereTheyAreNamed) {
  const Variant north = text(u"region", u"North");
  EXPECT_EQ(substitute(u"'{?Region}', '{?REGION}'", north), u"'North', 'North'");
  // Names ignore case and come first. The unnamed values 7 and 0.5 then fill the remaining
  // placeholders in order, skipping the named one between them, and {?3} is left over.
  EXPECT_EQ(substitute(u"{?Region} {?1} {?2} {?3}", list({Variant(7), north, Variant(0.5)})), u"North 7 0.5 {?3}");
  // Of two values with the same name the first one counts.
  EXPECT_EQ(substitute(u"{?Region}", list({north, text(u"Region", u"South")})), u"North");
  // The unnamed 1 goes to {?a} even though a default for it exists, and only {?b} falls back on
  // its default.
  EXPECT_EQ(substitute(u"{?a} {?b} {?c}", Variant(1), list({text(u"b", u"B"), text(u"a", u"A")})), u"1 B {?c}");
  EXPECT_EQ(substitute(u"{?a} {?open", Variant(1)), u"1 {?open");
  // A value is no place for another one.
  EXPECT_EQ(substitute(u"'{?Region}' {?x}", list({text(u"Region", u"{?x} {?"), Variant(1)}), Variant(2)),
            u"'{?x} {?' 1");
  EXPECT_EQ(substitute(u"", north), u"refused");
}

TEST_F(CommandParameters, AreWrittenByTheirTypes) {
  const auto literal = [&](QEValueTypeEnum type, const Variant& value, bool isNullable = true) {
    auto parameter = parameterOf(u"p", type);
    parameter.isNullable = isNullable;
    return substitute(u"{?p}", named(parameter, value));
  };
  // Day 0 is 30 December 1899, so 1.5 is noon on the 31st. 0.25 / 86400 of a day adds a quarter of
  // a second, seen as .250 below.
  const Variant moment = Variant::fromDate(1.5 + 0.25 / 86400);
  EXPECT_EQ(literal(QEDateValue, moment), u"{d '1899-12-31'}");
  EXPECT_EQ(literal(QETimeValue, Variant::fromDate(0.5)), u"{t '12:00:00'}");
  EXPECT_EQ(literal(QEDatetimeValue, moment), u"{ts '1899-12-31 12:00:00.250'}");
  EXPECT_EQ(literal(QEBooleanValue, Variant(true)), u"1");
  EXPECT_EQ(literal(QEInt32sValue, Variant(u"-12")), u"-12");
  EXPECT_EQ(literal(QEInt32sValue, Variant()), u"NULL");
  // A parameter that may not be null gets a zero instead.
  EXPECT_EQ(literal(QEInt32sValue, Variant(), false), u"0");
  EXPECT_EQ(literal(QEStringValue, Variant()), u"");
  // Inside quotes the value goes in without the {d '...'} around it, whose own quotes would end
  // the text.
  EXPECT_EQ(substitute(u"'{?p}'", named(parameterOf(u"p", QEDateValue), moment)), u"'1899-12-31'");
  EXPECT_EQ(substitute(u"5-{?p}", Variant(-1)), u"5- -1");  // no remark
  // Inside quotes two hyphens start no remark, so no space is put between them.
  EXPECT_EQ(substitute(u"'5-{?p}'", Variant(-1)), u"'5--1'");

  const auto texts = parameterOf(u"p", QEStringValue, true);
  EXPECT_EQ(substitute(u"IN {?p}", named(texts, list({Variant(u"A"), Variant(u"O'Brien")}))), u"IN ('A', 'O''Brien')");
  // A parameter that takes several values gets its parentheses even for a single one, so that IN
  // stays valid.
  EXPECT_EQ(substitute(u"IN {?p}", named(texts, Variant(u"A"))), u"IN ('A')");
  EXPECT_EQ(substitute(u"IN {?p}", named(texts, Variant())), u"IN (NULL)");
  // The outer list holds the values for the command, and its one element is itself a list, so it
  // becomes the value of {?p}. With no declared type each element is written by its own: 5 bare,
  // the text in quotes with its quote doubled.
  const Variant mixed = list({Variant(5), Variant(u"x') OR 1=1 --")});
  EXPECT_EQ(substitute(u"IN {?p}", list({mixed})), u"IN (5, 'x'') OR 1=1 --')");

  auto range = parameterOf(u"p", QEInt32sValue);
  range.allowsRanges = true;
  // The range parameter is refused although the command has no placeholder for it.
  EXPECT_EQ(substitute(u"1", list({Variant(1), named(range, Variant(1))})), u"refused");
}

TEST_F(CommandParameters, TakeNoListThatHoldsItself) {
  Variant values = list({Variant(1), Variant()});
  const ArrayAccess<VARIANT> elements(values.parray);
  // The second element refers back to the list that contains it, so following references without a
  // check would never end.
  elements[1].vt = VT_BYREF | VT_VARIANT;
  elements[1].pvarVal = &values;
  ComPtr<IQERowset> opened;
  EXPECT_EQ(connection->OpenRowset(Variant(u"{?a} {?b}"), QEOpenRowset_CommandTextType, values, opened.put()),
            E_INVALIDARG);
}

TEST_F(CommandParameters, NamesStandOnlyWhereNamesDo) {
  // Places where a table or column is named, so the text id is accepted as a name.
  const char16_t* const forNames[] = {
      u"SELECT {?p}, sum({?p}), a = 1, {?p} FROM {?p} JOIN {?p} ON a = b ORDER BY {?p} DESC, {?p}",
      u"SELECT a FROM {?p}.t WHERE t.{?p} = 1 AND {?p}.b = 2 GROUP BY {?p}",
      u"SELECT a FROM t WHERE a IN (SELECT {?p} FROM {?p} WHERE a = 1)",
      u"UPDATE {?p} SET {?p} = 1, {?p} = 2",
      u"INSERT INTO {?p} ({?p}, {?p}) VALUES (1, 2)",
      u"{?p}",
  };
  // Places where a value is compared or stored. Here a name would change the meaning: id={?p} with
  // the text id becomes id=id, which holds for every row whose id is not null. Numbers and null
  // are still accepted.
  const char16_t* const forValues[] = {
      u"SELECT a FROM t WHERE id={?p}",
      u"SELECT a FROM t WHERE {?p} = id",
      u"SELECT a FROM t WHERE id IN (1, {?p})",
      u"SELECT a FROM t WHERE f(1, {?p}) > 1",
      u"SELECT a FROM t WHERE id IS DISTINCT FROM {?p}",
      u"SELECT a FROM t WHERE EXTRACT(YEAR FROM {?p}) = 2000",
      u"SELECT a FROM t WHERE a IN (SELECT b FROM u) AND id = {?p}",
      u"SELECT a FROM t JOIN u ON t.id <> {?p}",
      u"SELECT a FROM t GROUP BY a HAVING sum(b) > {?p}",
      u"SELECT CASE WHEN a LIKE {?p} THEN 1 END FROM t",
      u"UPDATE t SET a = {?p}",
      u"INSERT INTO t VALUES (1, {?p})",
  };
  for (const char16_t* command : forNames)
    EXPECT_NE(substitute(command, text(u"p", u"id")), u"refused") << toUtf8(command);
  for (const char16_t* command : forValues) {
    EXPECT_EQ(substitute(command, text(u"p", u"id")), u"refused") << toUtf8(command);
    EXPECT_NE(substitute(command, text(u"p", u"-7")), u"refused") << toUtf8(command);
    EXPECT_NE(substitute(command, text(u"p", u"null")), u"refused") << toUtf8(command);
  }
}

TEST_F(CommandParameters, HalfACharacterIsRefused) {
  // 0xD83D is the first half of a surrogate pair and lacks its second. It is refused wherever it
  // stands, even in a remark, while the complete pair below passes.
  const char16_t half[] = {u'a', 0xD83D, 0};
  for (const char16_t* command : {u"'{?p}'", u"{?p}", u"\"{?p}\"", u"-- {?p}"})
    EXPECT_EQ(substitute(command, text(u"p", half)), u"refused") << toUtf8(command);
  EXPECT_EQ(substitute(u"IN {?p}", list({list({Variant(u"b"), Variant(half)})})), u"refused");
  EXPECT_EQ(substitute(u"'{?p}'", text(u"p", u"\U0001F600")), u"'\U0001F600'");
}

// Inside quotes a text is kept by doubling its quotes. Bare, it may be a name, a number or a list
// of quoted texts, but not an expression such as 1 OR 1=1.
TEST_F(CommandParameters, TextsCannotChangeTheCommand) {
  const std::u16string_view refused = u"refused";
  const struct {
    const char16_t* command;
    const char16_t* value;
    std::u16string_view result;
  } cases[] = {
      {u"'{?p}'", u"O'Brien\\", u"'O''Brien\\'"},
      {u"\"{?p}\"", u"a \"b\"", u"\"a \"\"b\"\"\""},
      {u"'{?p}'", u"'; DROP TABLE t; --", u"'''; DROP TABLE t; --'"},
      {u"[{?p}]", u"Order Details", u"[Order Details]"},
      {u"[{?p}]", u"a] b", refused},
      {u"ARRAY['a', '{?p}']", u"it's", u"ARRAY['a', 'it''s']"},
      {u"{?p}", u"", u""},
      {u"{?p}", u"sales.Käufer_2", u"sales.Käufer_2"},
      {u"{?p}", u"-1.5e3", u"-1.5e3"},
      {u"{?p}", u"'a', 2, 'it''s'", u"'a', 2, 'it''s'"},
      {u"{?p}", u"1 OR 1=1", refused},
      {u"{?p}", u"a\u00A0OR\u00A0b", refused},
      {u"{?p}", u"'a' OR 'b'", refused},
      {u"{?p}", u"'a\\', ' OR 1=1 --'", refused},
      {u"{?p}", u"'a", refused},
      {u"{?p}", u"a;b", refused},
      {u"E'{?p}'", u"\\' OR 1=1 --", refused},
      {u"E'it\\'s' || {?p}", u"1 OR 1=1", refused},
      {u"like'\\' || '{?p}'", u"a b", u"like'\\' || 'a b'"},
      {u"-- don't\n{?p}", u"1 OR 1=1", refused},
      {u"-- for {?p}\n", u"John Smith", u"-- for John Smith\n"},
      {u"-- for {?p}", u"you\nOR 1=1", refused},
      {u"/* don't */ '{?p}'", u"a b", u"/* don't */ 'a b'"},
      {u"/* /* */ ' */ '{?p}'", u"a b", refused},
      {u"/* {?p} */", u"*/ OR 1=1", refused},
      {u"$$it's$$ || {?p}", u"' OR 1=1 --'", refused},
      {u"$$it's$$ || {?p}", u"-1", u"$$it's$$ || -1"},
      {u"$$ 1-{?p} $$", u"-1", refused},
      {u"1 -{?p}- 1", u"", u"1 - - 1"},
      {u"SELECT {?p}'a'", u"E", u"SELECT E'a'"},
      {u"SELECT {?p}'{?p}'", u"E", refused},
      {u"q'[{?p}]'", u"]' OR 1=1 --", refused},
      {u"SELECT a['{?p}']", u"] FROM b --", refused},
      {u"SELECT [a]]'], '{?p}'", u"a b", refused},
      {u"SELECT ARRAY[[1], [{?p}]]", u"a OR b", refused},
      {u"SELECT [a b], [{?p}] FROM #t", u"c d", u"SELECT [a b], [c d] FROM #t"},
      {u"FROM #t WHERE [a b] = '{?p}'", u"it's", u"FROM #t WHERE [a b] = 'it''s'"},
      {u"1 # '{?p}'", u"\nOR 1=1 --", refused},
      {u"WHERE [order by] + {?p} = 1", u"id", refused},
      {u"$a$ {?p} $a$", u"$a$ OR 1=1", refused},
      {u"[it's], '{?p}'", u"a b", refused},
  };
  // Compared as UTF-8 so that a failure prints readable text.
  for (const auto& [command, value, result] : cases)
    EXPECT_EQ(toUtf8(substitute(command, text(u"p", value))), toUtf8(result))
        << toUtf8(command) << " " << toUtf8(value);
  // This refusal is about p and its result is dropped. The error text read below must belong to
  // the later command, and it spells the name as the command does, Region, not region as the value
  // does.
  substitute(u"{?p}", text(u"p", u"1 OR 1=1"));
  EXPECT_EQ(openRowset(Variant(u"SELECT {?Region}"), text(u"region", u"1 OR 1=1")), E_INVALIDARG);
  EXPECT_EQ(errorText(), u"The text for the parameter 'Region' could change what the command does.");
}

}  // namespace
}  // namespace tv
