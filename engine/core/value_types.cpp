#include "core/value_types.h"

#include <tvplatform/datetime.h>
#include <tvqe/range_value.h>

#include <algorithm>

#include "core/getters.h"
#include "core/logging.h"
#include "core/numbers.h"
#include "core/variants.h"
#include "driverkit/dates.h"
#include "driverkit/variant_dates.h"

namespace tv {
namespace {

struct ValueTypeTraits {
  QEValueTypeEnum type;
  VARTYPE varType;
  std::int32_t byteSize;
};

constexpr std::int32_t variableSize = -1;
constexpr std::int32_t stringSize = 65535 * sizeof(char16_t);

constexpr ValueTypeTraits valueTypes[] = {
    {QEInt8sValue, VT_I1, 1},
    {QEInt8uValue, VT_UI1, 1},
    {QEInt16sValue, VT_I2, 2},
    {QEInt16uValue, VT_UI2, 2},
    {QEInt32sValue, VT_I4, 4},
    {QEInt32uValue, VT_UI4, 4},
    {QENumberValue, VT_R8, 8},
    {QECurrencyValue, VT_CY, 8},
    {QEBooleanValue, VT_BOOL, 2},
    {QEDateValue, VT_DATE, 8},
    {QETimeValue, VT_DATE, 8},
    {QEStringValue, VT_BSTR, stringSize},
    {QEMemoValue, VT_BSTR, variableSize},
    {QEBlobValue, VT_ARRAY | VT_UI1, variableSize},
    {QEDatetimeValue, VT_DATE, 8},
    {QEDecimalValue, VT_DECIMAL, 16},
    {QEInt64sValue, VT_DECIMAL, 16},
    {QEInt64uValue, VT_DECIMAL, 16},
    {QEPointerValue, VT_VOID, 8},
    {QEInterfacePtrValue, VT_UNKNOWN, 8},
};

const ValueTypeTraits& traitsOf(QEValueTypeEnum type) {
  static constexpr ValueTypeTraits none{QEUnknownValue, VT_EMPTY, 0};
  const auto traits = std::ranges::find(valueTypes, type, &ValueTypeTraits::type);
  TV_ASSERT(traits != std::end(valueTypes));
  return traits != std::end(valueTypes) ? *traits : none;
}

void changeType(Variant& value, VARTYPE type) {
  if (const HRESULT result = VariantChangeType(&value, &value, 0, type); FAILED(result)) throw ResultError(result);
}

DATE today() {
  const SYSTEMTIME now = localTime();
  return DbDateToVariantDate({.date = MakeDbDate(now.wYear, now.wMonth, now.wDay), .time = 0});
}

Variant convertScalar(QEValueTypeEnum type, Variant value) {
  const VARTYPE target = ValueTypeToVarType(type);
  if (VariantGetType(value) == VT_R4)
    value = Variant(RoundFloatToSevenDigits(static_cast<float>(VariantGetDouble(value))));
  if (target == VT_DATE) {
    // A date and time can also come packed into a decimal.
    if (VariantGetType(value) == VT_DECIMAL) return value;
    if (const auto date = ParseDateTimeText(VariantGetString(value))) return Variant::fromDate(*date);
  }
  if (VariantGetType(value) == target) return value;
  if (type == QEBlobValue) return {};
  changeType(value, target);
  return value;
}

Variant convertArray(QEValueTypeEnum type, Variant value) {
  const VARTYPE target = ValueTypeToVarType(type);
  if (VariantGetArrayElementType(value) == target) return value;
  SAFEARRAY* array = VariantGetArray(value);
  if (!array) return value;

  const SafeArrayElements elements(array);
  SafeArray converted(VT_VARIANT, elements.size());
  const ArrayAccess<VARIANT> targets(converted.get());
  for (std::size_t i = 0; i < elements.size(); ++i) targets[i] = ConvertRangeValue(type, Variant(elements[i])).detach();
  return Variant(std::move(converted), VT_VARIANT);
}

void convertRange(QEValueTypeEnum type, IQERangeValue& range) {
  const Variant start = ask(&range, &IQERangeValue::get_StartValue);
  const Variant end = ask(&range, &IQERangeValue::get_EndValue);
  // An object stays as it is, also a range that would lead back here.
  const auto convertEnd = [type](const Variant& value) {
    return VariantIsInterface(value) ? value : ConvertRangeValue(type, value);
  };
  const Variant newStart = convertEnd(start);
  const Variant newEnd = convertEnd(end);
  if (newStart.vt != start.vt) range.put_StartValue(newStart);
  if (newEnd.vt != end.vt) range.put_EndValue(newEnd);
}

}  // namespace

VARTYPE ValueTypeToVarType(QEValueTypeEnum type) { return traitsOf(type).varType; }
std::int32_t ValueTypeByteSize(QEValueTypeEnum type) { return traitsOf(type).byteSize; }

QEValueTypeEnum VarTypeToValueType(VARTYPE type) {
  switch (type) {
    case VT_EMPTY:
    case VT_NULL:
      return QEUnknownValue;
    case VT_I1:
      return QEInt8sValue;
    case VT_UI1:
      return QEInt8uValue;
    case VT_I2:
      return QEInt16sValue;
    case VT_UI2:
      return QEInt16uValue;
    case VT_I4:
    case VT_ERROR:
    case VT_INT:
      return QEInt32sValue;
    case VT_UI4:
    case VT_UINT:
      return QEInt32uValue;
    case VT_R4:
    case VT_R8:
      return QENumberValue;
    case VT_CY:
      return QECurrencyValue;
    case VT_BOOL:
      return QEBooleanValue;
    case VT_DATE:
      return QEDatetimeValue;
    case VT_BSTR:
    case VT_VARIANT:
      return QEStringValue;
    case VT_DECIMAL:
    case VT_I8:
    case VT_UI8:
      return QEDecimalValue;
    case VT_DISPATCH:
    case VT_UNKNOWN:
      return QEInterfacePtrValue;
    default:
      TV_ASSERT(!"a VARTYPE without a value type");
      return QEUnknownValue;
  }
}

Variant MakeDefaultValue(QEValueTypeEnum type) {
  switch (ValueTypeToVarType(type)) {
    case VT_EMPTY:
    case VT_VOID:
    case VT_UNKNOWN:
    case VT_ARRAY | VT_UI1:
      return {};
    case VT_DATE:
      return Variant::fromDate(today());
    case VT_BSTR:
      return Variant(u"");
    default:
      return ConvertRangeValue(type, Variant(std::int32_t{0}));
  }
}

Variant ConvertRangeValue(QEValueTypeEnum type, Variant value) {
  const VARTYPE source = VariantGetType(value);
  if (source == VT_EMPTY || source == VT_NULL) return value;
  if (VariantIsInterface(value)) {
    if (const auto range = query<IQERangeValue>(VariantGetInterface(value))) convertRange(type, *range);
    return value;
  }
  if (VariantIsArray(value) && !VariantIsByteArray(value)) return convertArray(type, std::move(value));
  return convertScalar(type, std::move(value));
}

std::optional<DATE> ParseDateTimeText(std::u16string_view text) {
  constexpr std::u16string_view form = u"0000/00/00 00:00:00.00";
  const auto fits = [](char16_t character, char16_t model) {
    return model == u'0' ? character >= u'0' && character <= u'9' : character == model;
  };
  if (!std::ranges::equal(text, form, fits)) return std::nullopt;

  const auto number = [&](std::size_t position, std::size_t length) {
    std::int32_t value = 0;
    for (const char16_t digit : text.substr(position, length)) value = value * 10 + (digit - u'0');
    return value;
  };
  const std::int32_t year = number(0, 4);
  const std::int32_t month = number(5, 2);
  const std::int32_t day = number(8, 2);
  if (year == 0 || month == 0 || day == 0) return std::nullopt;
  return DbDateToVariantDate({.date = MakeDbDate(year, month, day),
                              .time = MakeDbTime(number(11, 2), number(14, 2), number(17, 2)),
                              .nanoseconds = static_cast<std::uint32_t>(number(20, 2)) * 10'000'000});
}

}  // namespace tv
