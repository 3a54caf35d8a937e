/*
 * Checks which SQL texts are accepted as reading only. The decision rests on the words alone,
 * without a server, so a text that merely might write has to be refused. Quoted texts and comments
 * are the hard part, since they can hide words or seem to.
 */
#include "core/read_only_command.h"

#include <gtest/gtest.h>
#include <tvplatform/text.h>

namespace tv {
namespace {

TEST(ReadOnlyCommands, AreKnownByTheirWords) {
  // Words inside quotes or comments don't count: 'update; f(x)' is just text. A final semicolon is
  // allowed when at most a comment follows.
  for (const char16_t* text : {u"SELECT * FROM a", u" select max(x), (1 + 2) * 3 from a where b in (1, 2);",
                               u"WITH a AS (SELECT 1) SELECT * FROM a", u"-- it's all\r\n/* f(x) */ SELECT 1; -- end",
                               u"--all\n((SELECT 1) UNION (SELECT 2))", u"SELECT 'update; f(x)', \"delete\" FROM a",
                               u"SELECT a / (b + 1) -- in all\nFROM c"})
    EXPECT_TRUE(IsReadOnlyCommand(text)) << toUtf8(text);
  // A call to a function that isn't known to only read is enough for refusal. So is a text that
  // SQL dialects split differently: in '\', f(1), '' the call is real where a backslash is an
  // ordinary character, but part of the text where it escapes the quote.
  for (const char16_t* text : {u"",
                               u"INSERT INTO a VALUES (1) RETURNING *",
                               u"WITH a AS (DELETE FROM b RETURNING *) SELECT * FROM a",
                               u"SELECT 1; DROP TABLE a",
                               u"SELECT nextval('a')",
                               u"SELECT log('a')",
                               u"SELECT convert(1)",
                               u"SELECT printf('a')",
                               u"SELECT truncate('a')",
                               u"SELECT \"f\" (1)",
                               u"SELECT f/**/(1)",
                               u"SELECT * INTO a FROM b",
                               u"EXEC p",
                               u"-- SELECT",
                               u"/* SELECT */ DROP TABLE a",
                               u"SELECT 1 -- a\r, f(1)",
                               u"SELECT 1 --f(1)",
                               u"SELECT '\\'', f(1), ''",
                               u"SELECT '\\', f(1), ''",
                               u"SELECT $$'$$, f(1), ''",
                               u"SELECT 1 /*!, f(1) */",
                               u"SELECT 1 /* /* */ ' */, f(1), ''",
                               u"SELECT 1 ['], f(1), ''",
                               u"SELECT 1 # '\n, f(1), ''",
                               u"SELECT f -- a\n(1)",
                               u"SELECT nextval --+\n('a')",
                               u"SELECT nextval # max\n('a')",
                               u"SELECT [nextval] ('a')"})
    EXPECT_FALSE(IsReadOnlyCommand(text)) << toUtf8(text);
}

}  // namespace
}  // namespace tv
