/*
 * Picks, among PostgreSQL procedures that share a name, the one whose arguments fit a call best,
 * and gives its argument types. The catalog is asked first for the candidates. Then each candidate
 * is scored by describing a SELECT of typed nulls, which needs no call of the procedure. A
 * DriverError on the way gives the same empty result as a name without a choice.
 */
#include "odbc/overloads.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <span>
#include <utility>

#include "driverkit/values.h"
#include "odbc/column.h"
#include "odbc/parameter.h"
#include "odbc/sql/literals.h"
#include "odbc/statement.h"

namespace tv::odbc {
namespace {

using Types = std::vector<std::u16string>;

// The types of the arguments that go into each procedure of the name, the oldest procedure first. Where an argument may
// have any type, or be followed by others, it is empty.
std::vector<Types> overloadsOf(const std::shared_ptr<Source>& source, const Dialect& dialect,
                               const DbTableInfo& procedure) {
  const TableName name = TableName::of(procedure, dialect.levels);
  const auto literal = [&](std::u16string_view text) {
    return writeLiteral(dialect, *makeTextValue(text), QEStringValue, true);
  };
  // Without a schema only procedures visible through the search path count, as in an unqualified
  // call.
  const bool hasSchema = !name.schema.empty() && procedure.omitOwner != 1;
  Statement statement(source);
  statement.prepare(
      u"SELECT p.oid, CASE WHEN t.typtype <> 'p' AND a.mode <> 'v' THEN format_type(t.oid, -1) END, a.number "
      u"FROM pg_catalog.pg_proc p JOIN pg_catalog.pg_namespace n ON n.oid = p.pronamespace "
      u"LEFT JOIN LATERAL (SELECT type, number, COALESCE(p.proargmodes[number::int], 'i') AS mode "
      u"FROM unnest(COALESCE(p.proallargtypes, p.proargtypes::oid[])) WITH ORDINALITY x (type, number)) a "
      u"ON a.mode NOT IN ('o', 't') LEFT JOIN pg_catalog.pg_type t ON t.oid = a.type "
      u"WHERE p.proname = " +
      literal(name.name) + u" AND " +
      (hasSchema ? u"n.nspname = " + literal(name.schema) : u"pg_catalog.pg_function_is_visible(p.oid)") +
      u" ORDER BY p.oid, a.number");
  statement.execute();
  std::vector<Types> overloads;
  for (std::optional<std::int64_t> last; statement.fetch();) {
    const auto procedureId = statement.number(1);
    // Rows come ordered by procedure, so a new oid opens a new list. The LEFT JOIN gives a
    // procedure without such arguments one row with a null number, which leaves its list empty.
    if (procedureId != std::exchange(last, procedureId)) overloads.emplace_back();
    std::u16string type = statement.text(2).value_or(std::u16string());
    if (statement.number(3)) overloads.back().push_back(std::move(type));
  }
  return overloads;
}

// How well arguments of these types fit the parameters; 0: not at all. The source describes a type that its driver
// doesn't know as a text.
std::size_t closeness(const std::shared_ptr<Source>& source, const Types& types,
                      std::span<const DbParameterInfo* const> parameters) {
  if (types.size() != parameters.size() || types.empty()) return 0;
  std::u16string text;
  for (const std::u16string& type : types)
    text += (text.empty() ? u"SELECT " : u", ") + (type.empty() ? u"NULL" : u"CAST(NULL AS " + type + u")");
  Statement statement(source);
  statement.prepare(text);
  statement.describe();
  const std::vector<Column> columns = columnsOf(statement, {});
  std::size_t sum = 0;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const std::uint32_t wanted = parameters[i]->valueType;
    const std::uint32_t type = columns[i].valueType();
    // The same type counts 3, one kind of text for another 2, and a text wanted where the
    // procedure takes something else 1. One misfit rules the procedure out. An integer and a text
    // against arguments of exactly these types give 3 + 3 = 6; against two such integers 3 + 1 =
    // 4.
    const std::size_t own = type == wanted ? 3 : !isText(wanted) ? 0 : isText(type) ? 2 : 1;
    if (!own) return 0;
    sum += own;
  }
  return sum;
}

}  // namespace

std::vector<std::u16string> argumentTypes(const std::shared_ptr<Source>& source, const Dialect& dialect,
                                          const DbQueryDefinition& call) try {
  if (!source->isPostgres() || !call.parameterCount) return {};
  const std::vector<Types> overloads = overloadsOf(source, dialect, *call.tables[0]);
  if (overloads.size() < 2) return {};
  const std::span parameters(call.parameters, call.parameterCount);
  std::vector<const DbParameterInfo*> inputs;
  std::ranges::copy_if(parameters, std::back_inserter(inputs),
                       [](const auto* parameter) { return isInput(*parameter); });
  std::size_t best = 0;
  Types result;
  for (const Types& types : overloads) {
    const std::size_t found = closeness(source, types, inputs);
    // Only a better score replaces the choice, so of equals the oldest procedure stays.
    if (found <= best) continue;
    best = found;
    // closeness() gave 0 unless there were as many types as inputs, so `type` can't run past the
    // end. Outputs get an empty type and don't advance it.
    auto type = types.begin();
    result.clear();
    for (const DbParameterInfo* parameter : parameters)
      result.push_back(isInput(*parameter) ? *type++ : Types::value_type());
  }
  return result;
} catch (const DriverError&) {
  return {};
}

}  // namespace tv::odbc
