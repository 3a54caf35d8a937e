/*
 * Turns a table's name between separate levels, the engine's parts and one dotted text with
 * quotes. Text is cut from the left, but the parts are given to the levels from the right, so
 * missing outer levels stay empty. Parsed text and the engine's qualifiers both end in
 * fromParts(), and the levels that the source has decide how many parts count.
 */
#include "odbc/table_name.h"

#include <tvplatform/text.h>

#include <span>

namespace tv::odbc {
namespace {

// The last part is the table's name; those before it are its schema and catalogue, as far as the source has them.
TableName fromParts(std::vector<std::u16string> parts, TableLevels levels) {
  // Works from the end of the list, so the calls below must go from the innermost level outwards.
  // A level that the source lacks uses up no part: with catalogues alone, a and t become catalogue
  // a and name t.
  const auto take = [&](bool isThere) {
    if (!isThere || parts.empty()) return std::u16string();
    std::u16string part = std::move(parts.back());
    parts.pop_back();
    return part;
  };
  TableName result;
  result.name = take(true);
  result.schema = take(levels.hasSchemas);
  result.catalog = take(levels.hasCatalogs);
  return result;
}

}  // namespace

std::vector<std::u16string> TableName::qualifiers() const {
  std::vector<std::u16string> result;
  if (!catalog.empty()) result.push_back(catalog);
  if (!schema.empty()) result.push_back(schema);
  return result;
}

std::u16string TableName::qualifiedName() const {
  std::u16string result;
  std::vector<std::u16string> parts = qualifiers();
  parts.push_back(name);
  for (const std::u16string& part : parts) {
    if (!result.empty()) result += u'.';
    const bool isPlain = part.find_first_of(u".\"") == part.npos && trim(part).size() == part.size();
    if (isPlain) {
      result += part;
      continue;
    }
    result += u'"';
    // A quote inside the part is doubled, so that parse() can tell it from the closing one.
    for (const char16_t character : part) result.append(character == u'"' ? 2 : 1, character);
    result += u'"';
  }
  return result;
}

TableName TableName::parse(std::u16string_view text, TableLevels levels) {
  const std::size_t maximumParts = 1 + levels.hasCatalogs + levels.hasSchemas;
  std::vector<std::u16string> parts;
  while (true) {
    std::u16string part;
    if (text.starts_with(u'"')) {
      text.remove_prefix(1);
      for (; !text.empty(); text.remove_prefix(1)) {
        if (text.starts_with(u'"')) {
          // If a second quote follows the one dropped here, it stands for a quote in the name and
          // is appended below; otherwise the quoted text ends.
          text.remove_prefix(1);
          if (!text.starts_with(u'"')) break;
        }
        part += text.front();
      }
    }
    // The last part that the levels allow takes the rest, dots included: with one level, a.b.c
    // gives a and b.c.
    const std::size_t end = parts.size() + 1 < maximumParts ? text.find(u'.') : text.npos;
    parts.push_back(part.append(text.substr(0, end)));
    if (end == text.npos) return fromParts(std::move(parts), levels);
    text.remove_prefix(end + 1);
  }
}

TableName TableName::of(const DbTableInfo& table, TableLevels levels) {
  const std::span qualifiers(table.qualifiers, table.qualifiers ? table.qualifierCount : 0);
  if (qualifiers.empty() || !qualifiers.front()) {
    // The engine repeats the name for a table without a qualified one.
    const std::u16string_view text = textOf(table.qualifiedName);
    if (text.empty() || text == textOf(table.name)) return {{}, {}, std::u16string(textOf(table.name))};
    return parse(text, levels);
  }
  // Qualifiers beyond the source's levels fall away, outermost first: a and b before t leave b.t
  // where there are just schemas.
  std::vector<std::u16string> parts;
  for (const char16_t* qualifier : qualifiers) parts.emplace_back(textOf(qualifier));
  parts.emplace_back(textOf(table.name));
  return fromParts(std::move(parts), levels);
}

}  // namespace tv::odbc
