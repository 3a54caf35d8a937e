/*
 * Quotes names for SQL commands: quoteIdentifier() encloses one name in the source's quotes, and
 * quoteTable() joins the parts of a table's name. Each part is quoted by itself, since quotes
 * around the joined name would make it a single identifier.
 */
#include "odbc/sql/dialect.h"

#include <algorithm>

#include "driverkit/driver.h"

namespace tv::odbc {
namespace {

// Covers ASCII only and wants a letter in front, so 2nd and _id are refused, as is an empty name.
bool isPlain(std::u16string_view name) {
  const auto isLetter = [](char16_t c) { return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z'); };
  const auto isDigit = [](char16_t c) { return c >= u'0' && c <= u'9'; };
  return !name.empty() && isLetter(name.front()) &&
         std::ranges::all_of(name, [&](char16_t c) { return isLetter(c) || isDigit(c) || c == u'_'; });
}

}  // namespace

std::u16string quoteIdentifier(const Dialect& dialect, std::u16string_view name) {
  if (dialect.identifierQuote.empty()) {
    if (isPlain(name)) return std::u16string(name);
    throw DriverError(DbErr_InvalidArgument, u"The data source has no quotes for names, and can't take the name " +
                                                 std::u16string(name) + u". Use letters, digits and underscores.");
  }
  const char16_t opening = dialect.identifierQuote.front();
  const char16_t closing = opening == u'[' ? u']' : opening;
  std::u16string result{opening};
  // A closing quote within the name is doubled, or it would end the name early: a]b becomes
  // [a]]b]. An opening bracket needs no doubling.
  for (const char16_t character : name) result.append(character == closing ? 2 : 1, character);
  return result += closing;
}

std::u16string quoteTable(const Dialect& dialect, const DbTableInfo& table) {
  const TableName name = TableName::of(table, dialect.levels);
  std::u16string result = quoteIdentifier(dialect, name.name);
  if (!name.schema.empty() && table.omitOwner != 1) result = quoteIdentifier(dialect, name.schema) + u"." + result;
  if (name.catalog.empty() || table.omitCatalog == 1) return result;
  const std::u16string catalog = quoteIdentifier(dialect, name.catalog);
  const std::u16string separator = dialect.catalogSeparator.empty() ? u"." : dialect.catalogSeparator;
  return dialect.hasCatalogAtEnd ? result + separator + catalog : catalog + separator + result;
}

}  // namespace tv::odbc
