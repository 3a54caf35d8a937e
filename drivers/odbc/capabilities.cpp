#include "odbc/capabilities.h"

#include <tvplatform/text.h>
#include <tvqe/driver_api.h>
#include <tvqe/tables.h>

#include "odbc/catalogue.h"
#include "odbc/statement.h"

namespace tv::odbc {
namespace {

constexpr std::uint32_t allLinks = QEAndLink | QEOrLink | QEEqualLink | QENotEqualLink | QELessThanLink |
                                   QELessThanOrEqualLink | QEGreaterThanLink | QEGreaterThanOrEqualLink;

// SQLite's driver knows nothing of the joins that came with version 3.39.
bool hasAllJoins(const Source& source) {
  if (!source.isSqlite()) return false;
  const std::u16string version = source.text(SQL_DBMS_VER);
  const std::vector<std::u16string_view> numbers = splitWords(version, u'.');
  return numbers.size() > 1 && numbers[0] == u"3" && leadingInteger(numbers[1]).value_or(0) >= 39;
}

std::uint32_t joinTypes(const Source& source) {
  if (hasAllJoins(source)) return QEInnerJoin | QELeftOuterJoin | QERightOuterJoin | QEFullOuterJoin;
  const SQLUINTEGER joins = source.number(SQL_OJ_CAPABILITIES);
  std::uint32_t types = QEInnerJoin;
  if (joins & SQL_OJ_LEFT) types |= QELeftOuterJoin;
  if (joins & SQL_OJ_RIGHT) types |= QERightOuterJoin;
  if (joins & SQL_OJ_FULL) types |= QEFullOuterJoin;
  return types;
}

// Sources without quotes for names answer with a blank.
std::uint32_t quotes(const Source& source) {
  const std::u16string quote = source.text(SQL_IDENTIFIER_QUOTE_CHAR);
  if (quote.empty() || quote[0] == u' ') return 0;
  const char16_t closing = quote[0] == u'[' ? u']' : quote[0];
  return std::uint32_t{quote[0]} << 16 | closing;
}

// The value of a query that gives a single one; nothing when the source refuses the query.
std::optional<std::u16string> ask(std::shared_ptr<Source> source, std::u16string_view query) try {
  Statement statement(std::move(source));
  statement.prepare(query);
  statement.execute();
  return statement.fetch() ? statement.text(1) : std::nullopt;
} catch (const DriverError&) {
  return std::nullopt;
}

}  // namespace

bool comparesTextsByLetter(const std::shared_ptr<Source>& source) {
  const bool isPostgres = source->isPostgres();
  if (!source->isSqlite() && !isPostgres) return false;
  // Users may have brought collations of their own. Turkish has two letters "i", each with a case of its own.
  const std::u16string_view query =
      isPostgres
          ? u"SELECT (SELECT count(*) FROM pg_collation c WHERE to_jsonb(c) ->> 'collisdeterministic' = 'false') "
            u"+ (SELECT count(*) FROM pg_database d WHERE datname = current_database() AND concat_ws(' ', "
            u"datctype, to_jsonb(d) ->> 'daticulocale', to_jsonb(d) ->> 'datlocale') ~* '\\m(tr|az)')"
          : u"SELECT count(*) FROM pragma_collation_list WHERE name NOT IN ('BINARY', 'NOCASE', 'RTRIM')";
  return ask(source, query) == u"0";
}

std::optional<std::uint32_t> capability(const Source* source, std::uint32_t code) {
  switch (code) {
    case DbInfo_CanOpenDataFiles:
    case DbInfo_CanUseConnectionStrings:
    case DbInfo_CanShowSqlQuery:
    case DbInfo_ResourceVersion:
      return 1;
    case DbInfo_CanConnectAsync:
    case DbInfo_CanAttachToRowsets:
    case DbInfo_LinksAreReadOnly:
    case DbInfo_TablesAreTableJoined:
    case DbInfo_ExternalIndexesAreSupported:
    case DbInfo_AnswersBeforeLogon:
      return 0;
  }
  if (!source) return std::nullopt;
  switch (code) {
    case DbInfo_CanPushDownSorting:
    case DbInfo_CanPushDownSelection:
    case DbInfo_CanPushDownSelectIsNull:
    case DbInfo_CanPushDownOrSelections:
    case DbInfo_CanPushDownAggregation:
    case DbInfo_ExpressionsSupported:
    case DbInfo_CanDoSelectDistinct:
    case DbInfo_CanExecuteCommand:
    case DbInfo_CanVerifyLightly:
    case DbInfo_CanScrollRowsets:
    case DbInfo_CanUseBookmarks:
      return 1;
    case DbInfo_CanPushDownGrouping:
      return source->number(SQL_GROUP_BY) != SQL_GB_NOT_SUPPORTED;
    case DbInfo_SupportedJoinTypes:
      // A right join is a left one with its sides exchanged.
      return joinTypes(*source) | (joinTypes(*source) & QELeftOuterJoin ? QERightOuterJoin : 0);
    case DbInfo_SupportedLinkTypes:
      return allLinks;
    case DbInfo_Quotes:
      return quotes(*source);
    default:
      return std::nullopt;
  }
}

Dialect describeDialect(const std::shared_ptr<Source>& shared) {
  const Source& source = *shared;
  Dialect dialect;
  dialect.identifierQuote = source.text(SQL_IDENTIFIER_QUOTE_CHAR);
  if (dialect.identifierQuote == u" ") dialect.identifierQuote.clear();
  dialect.catalogSeparator = source.text(SQL_CATALOG_NAME_SEPARATOR);
  dialect.hasCatalogAtEnd = source.number(SQL_CATALOG_LOCATION) == SQL_CL_END;
  dialect.levels = tableLevels(source);
  dialect.joinTypes = joinTypes(source);
  dialect.maximumIdentifierLength = source.number(SQL_MAX_IDENTIFIER_LEN);
  dialect.hasColumnAliases = source.text(SQL_COLUMN_ALIAS) == u"Y";
  dialect.isSqlite = source.isSqlite();
  dialect.readsJson = dialect.isSqlite && ask(shared, u"SELECT value FROM json_each('[\"\\u0027\"]')") == u"'";
  dialect.infersTypes = !dialect.isSqlite && ask(shared, u"SELECT 1 WHERE CAST('0.5' AS MONEY) = '0.5'").has_value();
  // A literal that ends too early would let a value add to the command, so the source is asked what it makes of two
  // backslashes. Without an answer, a backslash is a plain character, as in standard SQL.
  dialect.hasBackslashEscapes = ask(shared, u"SELECT '\\\\'") == u"\\";
  dialect.losesGroups = source.isMariaDbOrMySql();
  dialect.hasStatistics = !source.isSqlite();
  return dialect;
}

}  // namespace tv::odbc
