#pragma once

#include <tvqe/driver_query.h>

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "driverkit/records.h"
#include "odbc/sql/dialect.h"
#include "odbc/sql/intervals.h"

namespace tv::odbc {

// The type of a field's values in the result. The engine describes a summary by what it summarizes.
std::uint32_t resultTypeOf(const DbFieldInfo& field);

// What stands for a parameter, by its number from 0. A question mark when empty.
using ParameterText = std::function<std::u16string(std::size_t number)>;

// Fields, values and conditions of one query. A condition that always holds is an empty text. Values are
// collected in the order of writing, so that each text must be written where it comes in the statement.
class ExpressionWriter {
 public:
  // `forDisplay` writes literals in place of parameters.
  ExpressionWriter(const Dialect& dialect, const DbQueryDefinition& query, bool forDisplay,
                   ParameterText parameterText);

  // The name that the query knows the table by; no two tables share one.
  std::u16string aliasOf(const DbTableInfo& table);
  // A name that no table has.
  std::u16string newAlias(std::u16string_view wanted);

  std::u16string field(const DbFieldInfo& field);
  // What is equal for equal values of the field, and sorts as they do: the field itself or, where dates
  // are texts of many forms, one of these forms.
  std::u16string key(const DbFieldInfo& field);
  std::u16string value(const DbValue& value);
  std::u16string criteria(const DbRangeInfoNode& node);
  std::u16string links(const DbLinkTreeNode& node);

  std::vector<Owned<DbValue>> takeValues() { return std::move(values_); }

 private:
  struct Test {
    const DbFieldInfo& field;
    std::u16string operand;
    std::uint32_t rangeOperator;  // one that isn't negated
    bool isNegated;
  };

  std::u16string operand(const DbFieldInfo& field);
  std::u16string condition(const DbRangeCondition& condition);
  std::u16string test(const Test& test, const DbValue& value);
  std::u16string testSingle(const Test& test, const DbValue& value);
  std::u16string isAmong(const Test& test, const std::vector<const DbValue*>& values);
  std::u16string testList(const Test& test, const DbValueList& list);
  std::u16string testRange(const Test& test, const DbRangeValue& range);
  std::u16string testPattern(const Test& test, const DbValue& value);
  std::u16string comparison(const DbLinkTreeNode& node);
  std::u16string linkOperand(const DbLinkTreeNode* node);
  const DbDateTime* dateTextIn(std::uint32_t type, const DbValue& value) const;
  std::optional<Interval> intervalAround(std::uint32_t type, const DbValue& value) const;
  // A value in the form that suits what it is compared with.
  Owned<DbValue> comparable(const DbFieldInfo& field, const DbValue& value) const;
  // Null when nobody gave it one.
  const DbValue* valueOf(const DbParameterInfo& parameter) const;

  const Dialect& dialect_;
  const DbQueryDefinition& query_;
  const bool forDisplay_;
  const bool comparesForms_;  // of dates that are texts
  const ParameterText parameterText_;
  std::vector<std::pair<const DbTableInfo*, std::u16string>> aliases_;
  std::vector<Owned<DbValue>> values_;
};

}  // namespace tv::odbc
