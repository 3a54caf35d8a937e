/*
 * Maps value types to VARTYPEs and back, and converts what a host passed to a given type. Both
 * public conversions run convertValue, which passes empty values through, takes lists and ranges
 * apart, and hands single values to the scalar conversion it was given. ConvertRangeValue uses
 * convertScalar, which forces the type; ConvertComparedValue uses convertComparedScalar, which
 * keeps a number that the type would change. Texts in the one fixed date form are parsed here
 * before the general conversion gets them.
 */
#include "core/value_types.h"

#include <tvplatform/datetime.h>
#include <tvqe/range_value.h>

#include <algorithm>
#include <cmath>

#include "core/getters.h"
#include "core/logging.h"
#include "core/numbers.h"
#include "core/variants.h"
#include "driverkit/dates.h"
#include "driverkit/values.h"
#include "driverkit/variant_dates.h"

namespace tv {
namespace {

// Of a floating number 15 digits go into a decimal, but a whole one has more.
Variant withAllDigits(Variant value) {
  // 9007199254740991 has 16 digits and would lose the last one, so it goes by way of VT_I8. 0.5
  // isn't whole and stays a double.
  if (VariantGetType(value) == VT_R8 && std::trunc(VariantGetDouble(value)) == VariantGetDouble(value))
    VariantChangeType(&value, &value, 0, VT_I8);
  return value;
}

void changeType(Variant& value, VARTYPE type) {
  if (type == VT_DECIMAL) value = withAllDigits(std::move(value));
  if (const HRESULT result = VariantChangeType(&value, &value, 0, type); FAILED(result)) throw ResultError(result);
}

DATE today() {
  const SYSTEMTIME now = localTime();
  return DbDateToVariantDate({.date = MakeDbDate(now.wYear, now.wMonth, now.wDay), .time = 0});
}

Variant convertScalar(QEValueTypeEnum type, Variant value) {
  const VARTYPE target = ValueTypeToVarType(type);
  // Sources that keep truth as a number write 1 for it.
  if (isNumber(type) && VariantGetType(value) == VT_BOOL) value = Variant(VariantGetDouble(value) != 0 ? 1 : 0);
  // Widening alone would show the float's error: 0.1 would become 0.10000000149. Rounded to seven
  // digits it is 0.1 again.
  if (VariantGetType(value) == VT_R4)
    value = Variant(RoundFloatToSevenDigits(static_cast<float>(VariantGetDouble(value))));
  if (target == VT_DATE) {
    // A date and time can also come packed into a decimal.
    if (VariantGetType(value) == VT_DECIMAL) return value;
    // A value that isn't text gives an empty string here, which doesn't fit the form, and goes on
    // to the general conversion.
    if (const auto date = ParseDateTimeText(VariantGetString(value))) return Variant::fromDate(*date);
  }
  if (VariantGetType(value) == target) return value;
  // Nothing is converted to bytes: what isn't a byte array by now becomes empty.
  if (type == QEBlobValue) return {};
  changeType(value, target);
  return value;
}

bool isNumberOrText(const VARIANT& value) {
  const VARTYPE type = VariantGetType(value);
  return VariantIsInteger(value) || type == VT_R4 || type == VT_R8 || type == VT_CY || type == VT_DECIMAL ||
         type == VT_BSTR;
}

// 1.5 isn't 2, and 70000 is greater than any number of 16 bits.
Variant convertComparedScalar(QEValueTypeEnum type, Variant value) {
  if (!isNumber(type) || !isNumberOrText(value)) return convertScalar(type, std::move(value));
  Variant number = std::move(value);
  if (VariantGetType(number) == VT_R4) number = convertScalar(QENumberValue, std::move(number));
  // Text becomes a decimal if it can, which keeps its digits exactly. A double is the second
  // choice, for text outside a decimal's range, and text that is no number at all throws here.
  if (VariantGetType(number) == VT_BSTR && FAILED(VariantChangeType(&number, &number, 0, VT_DECIMAL)))
    changeType(number, VT_R8);
  // Drivers get integers of 64 bits as decimals.
  if (VariantGetType(number) == VT_I8 || VariantGetType(number) == VT_UI8) changeType(number, VT_DECIMAL);
  const Variant exact = withAllDigits(number);
  Variant converted;
  // Converts on trial and compares the outcome with the exact number. For a 16-bit type, 2.0
  // becomes 2, which is equal and is used; 1.5 becomes 2, which differs, so 1.5 stays; 70000
  // overflows and stays, too. Doubles skip the comparison, as a decimal may have more digits than
  // they hold.
  const bool isHeld = SUCCEEDED(VariantChangeType(&converted, &exact, 0, ValueTypeToVarType(type))) &&
                      (type == QENumberValue || CompareVariants(converted, exact, type, true) == VARCMP_EQ);
  return isHeld ? converted : number;
}

using ScalarConversion = Variant (*)(QEValueTypeEnum, Variant);

// Declared ahead because lists and ranges call back into it for what they contain. The parameter
// hides the function of the same name, so inside these three functions convertScalar is whichever
// conversion was passed.
Variant convertValue(QEValueTypeEnum type, Variant value, ScalarConversion convertScalar);

Variant convertArray(QEValueTypeEnum type, Variant value, ScalarConversion convertScalar) {
  const VARTYPE target = ValueTypeToVarType(type);
  // A list that already has the element type is handed back without a copy.
  if (VariantGetArrayElementType(value) == target) return value;
  SAFEARRAY* array = VariantGetArray(value);
  if (!array) return value;

  const SafeArrayElements elements(array);
  SafeArray converted(VT_VARIANT, elements.size());
  const ArrayAccess<VARIANT> targets(converted.get());
  // Elements may be lists or ranges themselves, so they take the full path. After detach the new
  // array owns the converted value.
  for (std::size_t i = 0; i < elements.size(); ++i)
    targets[i] = convertValue(type, Variant(elements[i]), convertScalar).detach();
  return Variant(std::move(converted), VT_VARIANT);
}

void convertRange(QEValueTypeEnum type, IQERangeValue& range, ScalarConversion convertScalar) {
  const Variant start = ask(&range, &IQERangeValue::get_StartValue);
  const Variant end = ask(&range, &IQERangeValue::get_EndValue);
  // An object stays as it is, also a range that would lead back here.
  const auto convertEnd = [=](const Variant& value) {
    return VariantIsInterface(value) ? value : convertValue(type, value, convertScalar);
  };
  // Both ends are converted before either is written, so a conversion that throws leaves the range
  // as it was.
  const Variant newStart = convertEnd(start);
  const Variant newEnd = convertEnd(end);
  // An end is written back if its VARTYPE has changed.
  if (newStart.vt != start.vt) range.put_StartValue(newStart);
  if (newEnd.vt != end.vt) range.put_EndValue(newEnd);
}

Variant convertValue(QEValueTypeEnum type, Variant value, ScalarConversion convertScalar) {
  const VARTYPE source = VariantGetType(value);
  if (source == VT_EMPTY || source == VT_NULL) return value;
  if (VariantIsInterface(value)) {
    if (const auto range = query<IQERangeValue>(VariantGetInterface(value))) convertRange(type, *range, convertScalar);
    return value;
  }
  // A byte array is one blob and not a list, so it goes to the scalar conversion whole.
  if (VariantIsArray(value) && !VariantIsByteArray(value)) return convertArray(type, std::move(value), convertScalar);
  return convertScalar(type, std::move(value));
}

}  // namespace

VARTYPE ValueTypeToVarType(QEValueTypeEnum type) {
  const VARTYPE varType = variantTypeOf(type);
  TV_ASSERT(varType != VT_EMPTY);
  return varType;
}

std::int32_t ValueTypeByteSize(QEValueTypeEnum type) {
  switch (ValueTypeToVarType(type)) {
    case VT_BSTR:
      // Room for 65535 characters of two bytes, 131070 in all. The other text type has no limit
      // and counts as varying.
      return type == QEStringValue ? 65535 * sizeof(char16_t) : -1;
    case VT_ARRAY | VT_UI1:
      return -1;
    case VT_DATE:
      // Dates and decimals have the size that they take in a VARIANT, not the one in a driver's
      // buffer.
      return sizeof(DATE);
    case VT_DECIMAL:
      return sizeof(DECIMAL);
    default:
      return static_cast<std::int32_t>(DbGetValueTypeSize(type));
  }
}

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
      // The value types for 64-bit integers aren't used here, because such numbers travel as
      // decimals.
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
      // Starts from an integer zero, so that numbers and truth values get the exact VARTYPE of
      // their type.
      return ConvertRangeValue(type, Variant(std::int32_t{0}));
  }
}

Variant ConvertRangeValue(QEValueTypeEnum type, Variant value) {
  return convertValue(type, std::move(value), convertScalar);
}

Variant ConvertComparedValue(QEValueTypeEnum type, Variant value) {
  return convertValue(type, std::move(value), convertComparedScalar);
}

std::vector<std::u16string> textsOfDate(std::u16string_view text) {
  std::vector<std::u16string> texts{std::u16string(text)};
  // A text without a colon has no time, so "2003/04/05" also stands for "2003/04/05 00:00:00". A
  // text with a time stands for itself alone.
  if (text.find(u':') == text.npos) texts.push_back(texts[0] + std::u16string(midnightText));
  return texts;
}

std::optional<DATE> ParseDateTimeText(std::u16string_view text) {
  constexpr std::u16string_view form = u"0000/00/00 00:00:00.00";
  const auto fits = [](char16_t character, char16_t model) {
    return model == u'0' ? character >= u'0' && character <= u'9' : character == model;
  };
  // Compares length and characters at once: a 0 in the form takes any digit, and other characters
  // must match exactly. The fixed positions below rely on this.
  if (!std::ranges::equal(text, form, fits)) return std::nullopt;

  const auto number = [&](std::size_t position, std::size_t length) {
    std::int32_t value = 0;
    for (const char16_t digit : text.substr(position, length)) value = value * 10 + (digit - u'0');
    return value;
  };
  const std::int32_t year = number(0, 4);
  const std::int32_t month = number(5, 2);
  const std::int32_t day = number(8, 2);
  // A zero year, month or day fits the form but is no date.
  if (year == 0 || month == 0 || day == 0) return std::nullopt;
  // The last two digits are hundredths of a second, so .09 gives 9 times 10,000,000, or 90,000,000
  // nanoseconds.
  return DbDateToVariantDate({.date = MakeDbDate(year, month, day),
                              .time = MakeDbTime(number(11, 2), number(14, 2), number(17, 2)),
                              .nanoseconds = static_cast<std::uint32_t>(number(20, 2)) * 10'000'000});
}

}  // namespace tv
