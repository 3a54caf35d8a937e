/*
 * Turns numbers, dates, bytes and VARIANTs into the text that XML holds, and decides which
 * characters and names may stand in it. VariantToText goes by the type a value already has, while
 * ValueToText first converts to a requested type and uses the date and time format of XML Schema.
 * Both end in the same small helpers, which don't depend on each other's state. The name checks
 * build on each other, from single characters to names with a prefix.
 */
#include "archive/xml_text.h"

#include <tvplatform/datetime.h>
#include <tvplatform/text.h>
#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>

#include "archive/base64.h"
#include "core/errors.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "driverkit/dates.h"
#include "driverkit/variant_dates.h"

namespace tv {
namespace {

constexpr std::int64_t unitsPerCurrency = 10'000;

template <class... Arguments>
std::u16string format(const char* pattern, Arguments... arguments) {
  // The result must be shorter than this buffer, since size is the length the full text would
  // have.
  char text[64];
  const int size = std::snprintf(text, sizeof text, pattern, arguments...);
  return std::u16string(text, text + size);
}

// ".25" for 250 of 1000 parts, nothing for none.
std::u16string fraction(std::uint32_t part, int digits) {
  // The part must have no more than the given digits: 5 with 4 digits gives ".0005". Only zeros at
  // the end go away, as the point stops the search.
  if (part == 0) return {};
  std::u16string text = format(".%0*u", digits, part);
  text.resize(text.find_last_not_of(u'0') + 1);
  return text;
}

// Digits for a type whose shortest text with an exponent is known.
template <class Float>
std::u16string floatText(Float value) {
  if (std::isnan(value)) return u"NAN";
  if (std::isinf(value)) return value < 0 ? u"-INF" : u"INF";
  // Zeroed, with the last character kept free, so that atoi below finds an end behind the
  // exponent.
  char shortest[64] = {};
  // The shortest form depends on the type: the float 0.1 gives "1e-01" and not the many digits of
  // its value as a double.
  const char* end = std::to_chars(shortest, std::end(shortest) - 1, value, std::chars_format::scientific).ptr;
  const std::string_view text(shortest, end);
  const std::size_t exponent = text.find('e');
  std::string mantissa(text.substr(0, exponent));
  if (mantissa.find('.') == mantissa.npos) mantissa += '.';
  // Pads to six digits behind the point and never shortens: 123.456 comes as "1.23456e+02" and
  // becomes "1.234560E+002".
  mantissa.resize(std::max(mantissa.size(), mantissa.find('.') + 7), '0');
  const int power = std::atoi(text.data() + exponent + 1);
  return format("%sE%c%03d", mantissa.c_str(), power < 0 ? '-' : '+', std::abs(power));
}

std::u16string variantDateText(DATE date) {
  SYSTEMTIME day{};
  if (!VariantTimeToSystemTime(std::trunc(date), &day)) throw QEException(DISP_E_OVERFLOW);
  std::u16string text = format("%04d-%02d-%02d", day.wYear, day.wMonth, day.wDay);
  constexpr std::int64_t microseconds = 1'000'000;
  // The fraction counts forward from midnight even in negative dates: -1.25 is 1899-12-29
  // 06:00:00, not 18:00:00.
  const double timeOfDay = std::abs(date - std::trunc(date));
  // A time that rounds up to a full day is held at 23:59:59.999999, since the date above is
  // already fixed.
  const std::int64_t time = std::min(std::llround(timeOfDay * 86400 * microseconds), 86400LL * microseconds - 1);
  if (time == 0) return text;
  return text + u' ' +
         TimeToText(static_cast<std::int32_t>(time / microseconds),
                    static_cast<std::uint32_t>(time % microseconds) * 1000);
}

std::u16string bytesText(SAFEARRAY* array) {
  const std::int32_t count = SafeArrayGetElementCount(array);
  if (!array || count <= 0) return {};
  const ArrayAccess<std::byte> bytes(array);
  return Base64Encode({bytes.data(), static_cast<std::size_t>(count)});
}

Variant converted(const VARIANT& value, VARTYPE type) {
  Variant result;
  ThrowIfFailed(VariantChangeType(&result, &value, 0, type));
  return result;
}

// A date as drivers give it, packed into a decimal, or a plain one.
DbDateTime dateOf(const VARIANT& value) {
  if (value.vt != VT_DECIMAL) return VariantDateToDbDate(converted(value, VT_DATE).date);
  // The high 32 bits hold the date, the upper half of the low 64 the time and the lower half the
  // nanoseconds: 0x00000E1000000005 is time 3600 and 5 nanoseconds.
  const DECIMAL packed = getDecimal(value);
  DbDateTime date;
  date.date = static_cast<std::int32_t>(packed.Hi32);
  date.time = static_cast<std::int32_t>(packed.Lo64 >> 32);
  date.nanoseconds = static_cast<std::uint32_t>(packed.Lo64);
  return date;
}

}  // namespace

// Replaces single units in place, so the length stays the same.
std::u16string ReadableXmlText(std::u16string text) {
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char16_t character = text[i];
    if (character >= u' ' && character < 0xD800) continue;
    // A valid pair is kept and its second half skipped, or the next round would take that for a
    // lone one.
    if (U16_IS_LEAD(character) && i + 1 < text.size() && U16_IS_TRAIL(text[i + 1])) ++i;
    else if (U16_IS_SURROGATE(character) || character >= 0xFFFE ||
             (character < u' ' && character != u'\t' && character != u'\n' && character != u'\r'))
      text[i] = 0xFFFD;
  }
  return text;
}

bool canBeginTagName(char16_t character) {
  // Digits, "." and "-" may follow but not begin a name; they fail u_isalpha.
  return character == u'_' ||
         (u_isalpha(character) && u_charType(character) != U_MODIFIER_LETTER && canBeInTagName(character));
}

// The first editions of XML list the letters of Unicode 2.0, without variants of others.
bool canBeInTagName(char16_t character) {
  // The colon isn't among them: IsValidTagName splits at it first.
  if (character < 0x80) return character == u'_' || character == u'.' || character == u'-' || u_isalnum(character);
  constexpr std::pair<char16_t, char16_t> leftOut[] = {
      {0x02B0, 0x02FF}, {0x0374, 0x0374}, {0x0950, 0x0950}, {0x0AD0, 0x0AD0}, {0x0B83, 0x0B83},
      {0x0E2F, 0x0E2F}, {0x0EAF, 0x0EAF}, {0x0F00, 0x0F00}, {0x0F88, 0x0F8B}, {0x1100, 0x11FF},
      {0x2132, 0x2132}, {0x3006, 0x3006}, {0xF900, 0xFFFF}};
  for (const auto& [first, last] : leftOut)
    if (character >= first && character <= last) return false;
  UVersionInfo age;
  u_charAge(character, age);
  const int variant = u_getIntPropertyValue(character, UCHAR_DECOMPOSITION_TYPE);
  // Letters newer than Unicode 2.0 and compatibility forms are refused. So are characters beyond
  // U+FFFF, whose halves are no letters.
  return u_isalnum(character) && (age[0] < 2 || (age[0] == 2 && age[1] == 0)) &&
         (variant == U_DT_NONE || variant == U_DT_CANONICAL);
}

std::u16string DoubleToText(double value) { return floatText(value); }

std::u16string CurrencyToText(const CY& value) {
  const std::int64_t whole = value.int64 / unitsPerCurrency;
  const auto part = static_cast<std::uint32_t>(std::abs(value.int64 % unitsPerCurrency));
  // The whole part loses its sign when it is 0: -2500 units give 0 and 2500, hence "-0" and ".25".
  // For -12500 the sign comes from the -1, giving "-1.25".
  return (whole == 0 && value.int64 < 0 ? u"-0" : toText(whole)) + fraction(part, 4);
}

std::u16string DecimalToText(const DECIMAL& value) {
  Bstr text;
  ThrowIfFailed(VarBstrFromDec(&value, 0, 0, text.put()));
  return text.str();
}

std::u16string DateToText(std::int32_t date) {
  const CalendarDate day = SplitDbDate(date);
  return format("%04d-%02d-%02d", day.year, day.month, day.day);
}

std::u16string TimeToText(std::int32_t time, std::uint32_t nanoseconds) {
  const ClockTime clock = SplitDbTime(time);
  // Half a second, 500000000 nanoseconds, adds ".5"; a full second adds nothing.
  return format("%02d:%02d:%02d", clock.hour, clock.minute, clock.second) + fraction(nanoseconds, 9);
}

std::u16string VariantToText(const VARIANT& value) {
  if (value.vt == VT_VARIANT) return value.pvarVal ? VariantToText(*value.pvarVal) : std::u16string();
  // The copy holds the value itself, so the second call takes the switch below.
  if (value.vt & VT_BYREF) {
    Variant copy;
    ThrowIfFailed(VariantCopyInd(&copy, &value));
    return VariantToText(copy);
  }
  switch (value.vt) {
    case VT_R4:
      return floatText(value.fltVal);
    case VT_R8:
      return floatText(value.dblVal);
    case VT_CY:
      return CurrencyToText(value.cyVal);
    case VT_DECIMAL:
      return DecimalToText(getDecimal(value));
    case VT_DATE:
      return variantDateText(value.date);
    case VT_BSTR:
      return std::u16string(view(value.bstrVal));
    case VT_BOOL:
      return value.boolVal ? u"true" : u"false";
    case VT_ARRAY | VT_UI1:
      return bytesText(value.parray);
    case VT_I1:
    case VT_UI1:
    case VT_I2:
    case VT_UI2:
    case VT_I4:
    case VT_UI4:
    case VT_I8:
    case VT_UI8:
    case VT_INT:
    case VT_UINT:
      // The converted Variant lives until the end of the statement, long enough for its string to
      // be copied.
      return std::u16string(view(converted(value, VT_BSTR).bstrVal));
    case VT_ERROR:
      // As a signed decimal number, the form that the archive reader expects.
      return toText(std::int64_t{value.scode});
    default:
      return {};
  }
}

std::u16string ValueToText(QEValueTypeEnum type, Variant value) {
  // The name is asked for first, so an unsupported type throws even when the value is null.
  if (GetXsdTypeName(type).empty() || VariantIsNull(value)) return {};
  const bool hasDate = type == QEDateValue || type == QEDatetimeValue;
  if (hasDate || type == QETimeValue) {
    const DbDateTime date = dateOf(value);
    // Date and time are joined by "T", as in "2024-01-02T03:04:05", where VariantToText puts a
    // blank. Midnight is written out here.
    return (hasDate ? DateToText(date.date) : std::u16string()) + (type == QEDatetimeValue ? u"T" : u"") +
           (type == QEDateValue ? std::u16string() : TimeToText(date.time, date.nanoseconds));
  }
  // Bytes aren't converted: anything but a byte array gives an empty text.
  if (type == QEBlobValue) return VariantIsByteArray(value) ? VariantToText(value) : std::u16string();
  // Converting first makes the text follow the requested type and not the one the value came with;
  // a failed conversion throws.
  return VariantToText(converted(value, ValueTypeToVarType(type)));
}

// Several types share a name, so the value type can't be told from it.
std::u16string_view GetXsdTypeName(QEValueTypeEnum type) {
  switch (type) {
    case QEInt8sValue:
      return u"byte";
    case QEInt8uValue:
      return u"unsignedByte";
    case QEInt16sValue:
      return u"short";
    case QEInt16uValue:
      return u"unsignedShort";
    case QEInt32sValue:
      return u"int";
    case QEInt32uValue:
      return u"unsignedInt";
    case QENumberValue:
      return u"double";
    case QECurrencyValue:
    case QEDecimalValue:
      return u"decimal";
    case QEBooleanValue:
      return u"boolean";
    case QEDateValue:
      return u"date";
    case QETimeValue:
      return u"time";
    case QEStringValue:
    case QEMemoValue:
      return u"string";
    case QEBlobValue:
      return u"base64Binary";
    case QEDatetimeValue:
      return u"dateTime";
    case QEInt64sValue:
      return u"long";
    case QEInt64uValue:
      return u"unsignedLong";
    default:
      throw QEException(E_UNEXPECTED);
  }
}

bool IsValidTagName(std::u16string_view name) {
  const std::size_t colon = name.find(u':');
  if (colon != name.npos)
    return name.find(u':', colon + 1) == name.npos && IsValidTagName(name.substr(0, colon)) &&
           IsValidTagName(name.substr(colon + 1));
  return !name.empty() && canBeginTagName(name[0]) && std::ranges::all_of(name, canBeInTagName);
}

}  // namespace tv
