// Values in command texts: they find their rows, and do nothing else.

#include <tvplatform/text.h>

#include "core/variants.h"
#include "drivers/source_under_test.h"
#include "engine/rowset/rowset_reading.h"
#include "session/cqe_session.h"
#include "session/tables/cqe_parameter.h"
#include "session/tables/cqe_parameter_value.h"

namespace tv {
namespace {

struct CommandParameters : SourceUnderTest {
  CommandParameters() {
    EXPECT_EQ(session->CreateConnection(connection.put()), S_OK);
    EXPECT_EQ(connection->put_DatabaseDLL(Bstr(u"tvdb_odbc.dll").get()), S_OK);
    EXPECT_EQ(connection->put_ConnectionString(Bstr(connectionString()).get()), S_OK);
    EXPECT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
  }
  // The first column, as one text; "-" when the engine refuses the value.
  std::string find(const std::u16string& command, const Variant& value) {
    ComPtr<IQERowset> rowset;
    const HRESULT result = connection->OpenRowset(Variant(command), QEOpenRowset_Default, value, rowset.put());
    if (result == E_INVALIDARG) return "-";
    if (FAILED(result)) return "failed";
    std::string found;
    for (const Texts& row : remainingRows(rowset.get())) found += toUtf8(row[0]);
    return found;
  }

  ComPtr<CQESession> session = make<CQESession>();
  ComPtr<IQEConnection> connection;
};

TEST_F(CommandParameters, OfEveryTypeFindTheirRow) {
  makeTable(u"typed",
            u"id INTEGER, i INTEGER, l BIGINT, n DOUBLE PRECISION, m DECIMAL(18,4), t VARCHAR(40), d DATE, "
            u"h TIME, w " +
                std::u16string(isMariaDb() ? u"DATETIME(3)" : u"TIMESTAMP") + u", b BOOLEAN, o " + blobType());
  run(u"INSERT INTO typed VALUES (1, -7, 9223372036854775807, 0.1, 12.3456, 'it''s \"so\"', '2026-12-31', '23:59:58', "
      u"'2026-12-31 23:59:59.123', " +
      std::u16string(isSqlite() ? u"1" : u"true") + u", " + blob(u"00FF27") + u")");
  run(u"INSERT INTO typed (id) VALUES (2)");
  const Row row = rows(u"SELECT * FROM typed WHERE id = 1").at(0);
  const struct {
    char16_t name;
    QEValueTypeEnum type;
    bool needsQuotes = false;
  } columns[] = {
      {u'i', QEInt32sValue},
      {u'l', QEDecimalValue},
      {u'n', QENumberValue},
      {u'm', QEDecimalValue},
      {u't', QEStringValue, true},
      {u'd', QEDateValue},
      {u'h', QETimeValue},
      {u'w', QEDatetimeValue},
      {u'b', QEBooleanValue, isPostgres()},  // which doesn't take 1 for true
  };
  std::size_t position = 0;
  for (const auto& [name, type, needsQuotes] : columns) {
    SCOPED_TRACE(toUtf8(std::u16string(1, name)));
    const std::u16string condition = u"SELECT id FROM typed WHERE " + std::u16string(1, name) + u" = ";
    const auto parameter = make<CQEParameter>(session->sessionLink(), ParameterDescription{.name = u"P", .type = type});
    const auto value = make<CQEParameterValue>(session->sessionLink(), parameter.get(), row[++position]);
    const Variant named(static_cast<IQEParameterValue*>(value.get()));
    EXPECT_EQ(find(condition + u"'{?p}'", named), "1");
    EXPECT_EQ(find(condition + u"{?p}", named), needsQuotes ? (type == QEStringValue ? "-" : "failed") : "1");
  }
  const std::u16string bytes = isPostgres() ? u"'\\x{?p}'" : u"X'{?p}'";
  EXPECT_EQ(find(u"SELECT id FROM typed WHERE o = " + bytes, row.back()), "1");
  EXPECT_EQ(find(u"SELECT id FROM typed WHERE d = {?p}", row[6]), "1");
  EXPECT_EQ(find(u"SELECT id FROM typed WHERE h = {?p}", row[7]), "1");
  EXPECT_EQ(find(u"SELECT id FROM typed WHERE w = {?p}", row[8]), "1");
}

TEST_F(CommandParameters, HostileTextsFindTheirRow) {
  const char16_t* const hostileTexts[] = {
      u"it's",
      u"\\",
      u"\\' OR 1=1 -- ",
      u"' OR 1=1 -- ",
      u"'; DELETE FROM hostile; -- ",
      u"\\\\' OR 1=1 -- ",
      u"\" OR 1=1 -- ",
      u"{?p}",
      u"a?",
      u"{d 'x'}",
      u"$$ OR 1=1",
      u"/* a",
      u"\n-- \n",
      u"]",
      u"*/ OR 1=1",
      u"\\\" OR 1=1 -- ",
  };
  makeTable(u"hostile", u"id INTEGER, t VARCHAR(40)");
  for (const char16_t* text : hostileTexts) run(u"INSERT INTO hostile VALUES (1, " + literal(text) + u")");
  const std::u16string condition = u"SELECT id FROM hostile WHERE t ";
  const auto findsNoOther = [&](const std::u16string& command, const Variant& value) {
    const std::string found = find(command, value);
    EXPECT_TRUE(found == "-" || found == "" || found == "1" || found == "failed") << toUtf8(command) << found;
  };
  for (const char16_t* text : hostileTexts) {
    SCOPED_TRACE(toUtf8(text));
    const Variant value(text);
    EXPECT_EQ(find(condition + u"= '{?p}'", value), "1");
    const std::u16string items[] = {text, u"none"};
    const Variant list(StringVectorToSafeArray(items), VT_BSTR);
    SafeArray lists(VT_VARIANT, 1);
    ArrayAccess<Variant>(lists.get()).data()[0] = list;
    EXPECT_EQ(find(condition + u"IN {?p}", Variant(std::move(lists), VT_VARIANT)), "1");
    for (const char16_t* place : {u"= {?p}", u"= \"{?p}\"", u"= `{?p}`", u"= [{?p}]", u"= E'{?p}'", u"= 'none' -- {?p}",
                                  u"= /* don't */ '{?p}' -- don't", u"= 'none' /* {?p} */", u"= $$ {?p} $$",
                                  u"= '\\' AND '{?p}' = '{?p}' AND t = 'none'", u"= '{?p}' AND t = \"{?p}\""})
      findsNoOther(condition + place, value);
  }
  EXPECT_EQ(rows(u"SELECT id FROM hostile").size(), std::size(hostileTexts));
}

// Each command is one piece that sources read in their own ways, and one place for the value. No row has any of the
// values, so that a command which finds or deletes a row was changed by its value.
TEST_F(CommandParameters, NeverChangeWhatIsSelectedOrStored) {
  makeTable(u"judged", u"id INTEGER, t VARCHAR(40)");
  run(u"INSERT INTO judged VALUES (1, 'a'), (2, 'b')");
  const std::u16string pieces[] = {
      u"",
      u"-- it's\n",
      u"-- it's\r\n",
      u"t = -- remark\r'x' OR",
      u"-- remark\r'\n",
      u"--it's\n",
      u"# it's\n",
      u"/* it's */",
      u"/* /* */ ' */",
      u"/*! t <> ' */ ' AND */",
      u"t <> '\\' AND",
      u"t <> '\\'' AND",
      u"t <> E'\\'' AND",
      u"t <> E'x'\n'\\'' AND",
      u"t <> \"\\\"\" AND",
      u"t <> $$'$$ AND",
      u"t <> $\u20AC$'$\u20AC$ AND",
      u"t <> ALL(ARRAY[']']) AND",
      u"EXISTS (SELECT 1 AS [it's]) AND",
      u"EXISTS (SELECT 1 AS a$$) AND",
  };
  const std::u16string places[] = {
      u"id = {?a}",
      u"id = 0-{?a} AND id = 0\n",
      u"id = 1 -{?a}- 90\n",
      u"t = '{?a}'",
      u"t = '\\{?a}'",
      u"t = E'it''s {?a}'",
      u"t = E'x'\n'{?a}'",
      u"t = $${?a}$$",
      u"id = ANY(ARRAY[{?a}])",
      u"t = ANY(ARRAY['{?a}'])",
      u"id = 0 -- {?a}",
      u"id = 0 # {?a}",
      u"id = 0 /* {?a} */",
  };
  const char16_t* const values[] = {
      u"id",
      u"0 OR true",
      u"-9",
      u"",
      u"' OR true -- ",
      u"\\' OR true -- ",
      u"$$ OR true --",
      u"0]) OR true -- ",
      u"0\nOR true",
      u"0\rOR true",
      u"*/ OR true /*",
      u"' OR true -- '",
  };
  for (const std::u16string& piece : pieces)
    for (const std::u16string& place : places)
      for (const char16_t* value : values) {
        const std::u16string command = u"SELECT id FROM judged WHERE " + piece + u" " + place;
        const std::string found = find(command, Variant(value));
        EXPECT_TRUE(found == "" || found == "-" || found == "failed") << toUtf8(command + u" with " + value);
      }
  for (const char16_t* command : {u"DO $$ BEGIN DELETE FROM judged WHERE id = {?a}; END $$",
                                  u"DO $$ BEGIN DELETE FROM judged WHERE id = 1-{?a}\n; END $$",
                                  u"DO 'BEGIN DELETE FROM judged WHERE id = {?a}; END'",
                                  u"EXECUTE IMMEDIATE 'DELETE FROM judged WHERE id = {?a}'"})
    for (const char16_t* value : values) {
      find(command, Variant(value));
      ASSERT_EQ(rows(u"SELECT id FROM judged").size(), 2u) << toUtf8(command) << " with " << toUtf8(value);
    }
}

TEST_F(CommandParameters, FindTheirRowBehindWhatSourcesReadInTheirOwnWays) {
  makeTable(u"ordinary", u"id INTEGER, t VARCHAR(40)");
  run(u"INSERT INTO ordinary VALUES (1, 'it''s'), (2, 'b')");
  const std::u16string own = isPostgres()  ? u"t <> ALL(ARRAY['x', E'y']) AND id # 8 > 0 AND"
                             : isMariaDb() ? u"`t` <> \"x\" AND # remark\n"
                                           : u"[t] <> 'x' AND --AND t = 'b'\n";
  for (const std::u16string& piece : {own, std::u16string(u"-- it's\r\n/* it's */ t NOT LIKE 'a\\_' AND")})
    EXPECT_EQ(find(u"SELECT id FROM ordinary WHERE " + piece + u" t = '{?a}'", Variant(u"it's")), "1") << toUtf8(piece);
  const std::u16string unclear = isPostgres() ? u"t <> $$'$$ AND" : u"/* /* */";
  for (const Variant& two : {Variant(2), Variant(u"2")})
    EXPECT_EQ(find(u"SELECT id FROM ordinary WHERE " + unclear + u" id = {?a}", two), "2");
}

TEST_F(CommandParameters, HalfACharacterReachesNoSource) {
  makeTable(u"halves", u"id INTEGER, t VARCHAR(40)");
  run(u"INSERT INTO halves VALUES (1, 'a')");
  const std::u16string half = {u'a', 0xD83D};
  const Variant values(StringVectorToSafeArray(std::vector<std::u16string>{half, u"; DELETE FROM halves; -- "}),
                       VT_BSTR);
  EXPECT_EQ(find(u"SELECT id FROM halves WHERE t = '{?a}' OR t = '{?b}'", values), "-");
  EXPECT_EQ(find(u"SELECT id FROM halves WHERE t = '" + half + u"'", Variant()), "-");
  EXPECT_EQ(rows(u"SELECT id FROM halves").size(), 1u);
}

TEST_F(CommandParameters, WithoutAValueFindNothing) {
  makeTable(u"unnamed", u"id INTEGER");
  run(u"INSERT INTO unnamed VALUES (1)");
  for (const char16_t* parameter : {u"{?id}", u"?"})
    EXPECT_EQ(find(u"SELECT COUNT(*) FROM unnamed WHERE id = " + std::u16string(parameter), Variant()), "failed");
}

TEST_F(CommandParameters, NameTablesAndColumns) {
  makeTable(quoted(u"named table"), u"id INTEGER");
  run(u"INSERT INTO " + quoted(u"named table") + u" VALUES (5)");
  const std::u16string place = isMariaDb() ? u"`{?t}`" : u"\"{?t}\"";
  EXPECT_EQ(find(u"SELECT {?c} FROM " + place,
                 Variant(StringVectorToSafeArray(std::vector<std::u16string>{u"id", u"named table"}), VT_BSTR)),
            "5");
  if (isSqlite()) {
    EXPECT_EQ(find(u"SELECT id FROM [{?t}]", Variant(u"named table")), "5");
  }
}

}  // namespace
}  // namespace tv
