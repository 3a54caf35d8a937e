#pragma once

#include <tvqe/driver_query.h>

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "driverkit/records.h"
#include "odbc/sql/dialect.h"

namespace tv::odbc {

// The field that a value stands for; null for any other kind of value.
const DbFieldInfo* fieldIn(const DbValue* value);

// The type of a field's values in the result. The engine describes a summary by what it summarizes.
std::uint32_t resultTypeOf(const DbFieldInfo& field);

// Whether the field has a value for each record: neither a summary of many records nor an expression that needs none.
bool belongsToRecord(const DbFieldInfo& field);

// Gives the SQL that stands for `count` parameters from number `first` on, counted from 0. Several are a list, which
// stands behind IN. Without such a function, parameters are question marks.
using ParameterText = std::function<std::u16string(std::size_t first, std::size_t count)>;

// Fields and values of one query. Values are collected in the order of writing, so that each text must be
// written where it comes in the statement.
class ExpressionWriter {
 public:
  // `forDisplay` writes literals in place of parameters.
  ExpressionWriter(const Dialect& dialect, const DbQueryDefinition& query, bool forDisplay,
                   ParameterText parameterText);

  // The name that the query knows the table by; no two tables share one.
  std::u16string aliasOf(const DbTableInfo& table);
  // A name that no table has.
  std::u16string newAlias(std::u16string_view wanted);

  // From now on, what belongs to each record is written as the greatest value of a group, in which all are the same.
  // Only these columns, as field() writes them, stay plain. Without a list, all is written as it is.
  void summarizeAllBut(std::optional<std::vector<std::u16string>> columns) { plainColumns_ = std::move(columns); }
  std::u16string field(const DbFieldInfo& field);
  // Like field(), but in parentheses where it needs them to be part of a larger expression.
  std::u16string operand(const DbFieldInfo& field);
  // What is equal for equal values of the field, and sorts as they do: the field itself or, where dates
  // are texts of many forms, one of these forms.
  std::u16string key(const DbFieldInfo& field);
  std::u16string value(const DbValue& value);
  // The inside of a list of single values.
  std::u16string values(std::span<const DbValue* const> values);
  // Null when the query has no value for the parameter.
  const DbValue* valueOf(const DbParameterInfo& parameter) const;

  std::vector<Owned<DbValue>> takeValues() { return std::move(values_); }

 private:
  std::u16string expression(const DbFieldInfo& field) const;
  bool isLiteral(const DbValue& value) const;
  std::u16string jsonValues(std::span<const DbValue* const> values) const;
  bool isFull(std::size_t more) const;  // `more` parameters are too many, and have to be literals

  const Dialect& dialect_;
  const DbQueryDefinition& query_;
  const bool forDisplay_;
  const bool hasDateTexts_;
  const ParameterText parameterText_;
  std::optional<std::vector<std::u16string>> plainColumns_;
  std::vector<std::pair<const DbTableInfo*, std::u16string>> aliases_;
  std::vector<Owned<DbValue>> values_;
};

}  // namespace tv::odbc
