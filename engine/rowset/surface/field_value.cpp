/*
 * Decides the type in which a field's values are read and converts a source's values to it.
 */
#include "rowset/surface/field_value.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <cmath>

#include "core/getters.h"
#include "core/numbers.h"
#include "driverkit/values.h"

namespace tv {

namespace {

// Arrays have no scalar form: they become empty, except in text fields, where bytes turn into hex
// digits and other arrays stay.
void convertArray(Variant& value, VARTYPE type) {
  if (type != VT_BSTR) value.clear();
  else if (VariantIsByteArray(value)) value = Variant(ByteArrayToHexString(value));
}

// For VT_I4, 2.5 differs from its whole part 2 and counts as rounded; 3.0 doesn't.
bool wouldBeRounded(const VARIANT& value, VARTYPE type) {
  constexpr VARTYPE wholeTypes[] = {VT_I1, VT_UI1, VT_I2, VT_UI2, VT_I4, VT_UI4};
  if (std::ranges::find(wholeTypes, type) == std::end(wholeTypes)) return false;
  Variant number;
  return SUCCEEDED(VariantChangeType(&number, &value, 0, VT_R8)) && number.dblVal != std::trunc(number.dblVal);
}

void trimEnd(Variant& value) {
  const std::u16string_view text = view(value.bstrVal);
  const std::u16string_view trimmed = trimRight(text);
  if (trimmed.size() < text.size()) value = Variant(trimmed);
}

}  // namespace

QEValueTypeEnum typeOfValues(IQEField& field) {
  const QEValueTypeEnum type = ask(&field, &IQEField::get_DataType, QEUnknownValue);
  const auto summary = query<IQESummaryField>(&field);
  const bool isAverage = ask(summary.get(), &IQESummaryField::get_SummaryOperation) == QESummaryOp_Average;
  // The average of the whole numbers 1 and 2 is 1.5, which a whole type would lose.
  return isAverage && isWholeNumber(type) ? QENumberValue : type;
}

void ConvertToFieldType(Variant& value, VARTYPE type) {
  if (HasFieldType(value, type)) return;
  // Widened to a double as it is, the float 0.1 would show as 0.10000000149.
  if (value.vt == VT_R4) value = Variant(RoundFloatToSevenDigits(value.fltVal));
  if (value.vt != type) {
    if (value.vt & VT_ARRAY) convertArray(value, type);
    else if (!wouldBeRounded(value, type)) VariantChangeType(&value, &value, 0, type);
  }
  // Comes last to catch texts made by the conversion as well as those it left alone.
  if (value.vt == VT_BSTR) trimEnd(value);
}

}  // namespace tv
