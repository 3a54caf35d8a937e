#pragma once

#include <tvqe/criteria.h>

#include <optional>
#include <vector>

#include "odbc/sql/expression_writer.h"
#include "odbc/sql/intervals.h"

namespace tv::odbc {

// Indexed by QERangeOperatorEnum - 1.
inline constexpr std::u16string_view comparisonTexts[] = {u"=", u"<>", u"<", u">=", u">", u"<="};

// What is asked of a field.
struct FieldTest {
  const DbFieldInfo& field;
  std::u16string operand;       // the field's text
  std::uint32_t rangeOperator;  // one that isn't negated; the number after it is its negation
  bool isNegated;
};

// Compares fields so that a value which was read finds its row again, though the source may keep it more
// exactly, as another type or as one of many texts.
class ComparisonWriter {
 public:
  // `forDisplay` writes what is meant, not what the source needs.
  ComparisonWriter(const Dialect& dialect, ExpressionWriter& expressions, bool forDisplay)
      : dialect_(dialect), expressions_(expressions), forDisplay_(forDisplay) {}

  // Compares the field with another field or a single value, as equal, less or greater.
  std::u16string compare(const FieldTest& test, const DbValue& value);
  // Whether the field equals one of some single values.
  std::u16string isAmong(const FieldTest& test, const std::vector<const DbValue*>& values);

 private:
  std::u16string compareWith(const FieldTest& test, std::u16string_view comparison, const DbValue& value);
  bool mayHoldNumbers(const DbFieldInfo& field) const;
  bool mayBeTruthText(const DbValue& value) const;
  bool mayBeRounded(const DbFieldInfo& field, const DbValue& value) const;
  std::u16string isWithin(const FieldTest& test, const Interval& interval);
  const DbDateTime* dateTextIn(const FieldTest& test, const DbValue& value) const;
  std::optional<Interval> intervalAround(const FieldTest& test, const DbValue& value) const;
  Owned<DbValue> comparable(const DbFieldInfo& field, const DbValue& value) const;

  const Dialect& dialect_;
  ExpressionWriter& expressions_;
  const bool forDisplay_;
};

}  // namespace tv::odbc
