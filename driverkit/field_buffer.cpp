/*
 * Writes a field's values into memory that belongs to the host, each in the layout of its type. A
 * binding's type and size are checked once, when the buffer is made. After that a VARIANT goes
 * through write and putValue, while date-times and texts can also come in directly. The put
 * methods answer false for what doesn't fit and their public callers turn that into a DriverError;
 * texts throw on their own. Sizes are checked before anything is copied, so a refused value leaves
 * the memory as it was. Nothing here owns that memory, so it must outlive the buffer.
 */
#include "driverkit/field_buffer.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "driverkit/dates.h"
#include "driverkit/driver.h"
#include "driverkit/values.h"
#include "driverkit/variant_dates.h"

namespace tv {
namespace {

// 0 for what no buffer holds.
std::size_t neededSize(const DbFieldInfo& field) {
  switch (field.valueType) {
    case QEStringValue:
      // The size counts characters: a field of 10 needs 22 bytes with the closing zero.
      return (std::size_t{field.fieldSize} + 1) * sizeof(char16_t);
    case QEDateValue:
    case QETimeValue:
      return sizeof(std::int32_t);
    case QEDatetimeValue:
      return 2 * sizeof(std::int32_t);
    case QEBlobValue:
    case QEPointerValue:
    case QEInterfacePtrValue:
      return 0;
    default:
      return DbGetValueTypeSize(field.valueType);
  }
}

}  // namespace

std::optional<FieldBuffer> FieldBuffer::of(const DbBindInfo& binding, const DbFieldInfo& field) {
  const std::size_t size = neededSize(field);
  // A binding without a type accepts the field's own. Another type is turned down, since values
  // aren't converted between types here.
  const bool isOfType = binding.clientBufferType == QEUnknownValue || binding.clientBufferType == field.valueType;
  if (!binding.clientBuffer || !isOfType || size == 0 || size > binding.clientBufferSize) return std::nullopt;
  // The span covers all the host's bytes, so a text longer than the field's size still fits if
  // there is room.
  return FieldBuffer({static_cast<std::byte*>(binding.clientBuffer), binding.clientBufferSize}, field);
}

FieldBuffer::FieldBuffer(std::span<std::byte> memory, const DbFieldInfo& field)
    : memory_(memory), type_(field.valueType), fieldName_(textOf(field.name)) {}

bool FieldBuffer::write(const VARIANT& value, std::uint32_t type) {
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return false;
  if (!putValue(value, type)) refuseValue();
  return true;
}

template <class T>
bool FieldBuffer::put(const T& value) {
  // Checked again because the type passed to write may need more bytes than the one that was
  // measured for the binding.
  if (sizeof value > memory_.size()) return false;
  std::memcpy(memory_.data(), &value, sizeof value);
  return true;
}

bool FieldBuffer::putValue(const VARIANT& value, std::uint32_t type) {
  // The tag has to match before a member of the union is read below.
  if (value.vt != variantTypeOf(type)) return false;
  switch (type) {
    case QENumberValue: {
      const double hundredfold = value.dblVal * 100;
      // 1e307 is finite but its hundredfold isn't, so it is refused. A value that is infinite
      // already passes.
      return std::isinf(hundredfold) == std::isinf(value.dblVal) && put(hundredfold);
    }
    case QECurrencyValue: {
      // A currency counts ten-thousandths: 12.34 is stored as 123400 and becomes 1234.0.
      // Multiplying back must give the same integer, which refuses amounts with more digits than a
      // double keeps.
      const double hundredfold = static_cast<double>(value.cyVal.int64) / 100;
      return std::llround(hundredfold * 100) == value.cyVal.int64 && put(hundredfold);
    }
    case QEBooleanValue:
      // VARIANT_TRUE is -1, but the buffer gets 1.
      return put(std::uint16_t{value.boolVal != VARIANT_FALSE});
    case QEDateValue:
    case QETimeValue:
    case QEDatetimeValue:
      return putDate(value.date, type);
    case QEStringValue:
    case QEMemoValue:
      // SysStringLen also counts what follows a zero inside the string, so writeText can find that
      // zero.
      writeText({value.bstrVal, SysStringLen(value.bstrVal)});
      return true;
    case QEDecimalValue:
      return put(getDecimal(value));
    case QEInt64sValue:
    case QEInt64uValue:
      return putInteger(getDecimal(value), type == QEInt64sValue);
    case QEInt8sValue:
    case QEInt8uValue:
      return put(value.bVal);
    case QEInt16sValue:
    case QEInt16uValue:
      return put(value.iVal);
    case QEInt32sValue:
    case QEInt32uValue:
      return put(value.lVal);
    default:
      return false;
  }
}

bool FieldBuffer::putInteger(const DECIMAL& value, bool isSigned) {
  const bool isNegative = value.sign != 0 && value.Lo64 != 0;
  // The magnitude may reach 9223372036854775808 for a negative signed value, one more than for a
  // positive one. For an unsigned type a negative value has a limit of 0 and so fails; a negative
  // zero counts as zero.
  const std::uint64_t most = isSigned ? INT64_MAX + std::uint64_t{isNegative} : isNegative ? 0 : UINT64_MAX;
  if (value.scale != 0 || value.Hi32 != 0 || value.Lo64 > most) return false;
  // Negating the unsigned magnitude wraps to the two's complement bits, so even the lowest signed
  // value is written without overflow.
  return put(isNegative ? -value.Lo64 : value.Lo64);
}

// What the contract has no date for would be another one when it is read again.
bool FieldBuffer::putDate(DATE value, std::uint32_t type) {
  // A DATE counts days, so this is half a millisecond: enough for rounding on the way there and
  // back, too little for another date.
  constexpr double halfMillisecond = 0.5 / 86'400'000;
  const DbDateTime dateTime = VariantDateToDbDate(value);
  return std::abs(DbDateToVariantDate(dateTime) - value) < halfMillisecond && putDateTime(dateTime, type);
}

bool FieldBuffer::putDateTime(const DbDateTime& value, std::uint32_t type) {
  const bool hasTime = value.time > 0 || value.nanoseconds != 0;
  switch (type) {
    case QEDateValue:
      return !hasTime && put(value.date);
    case QETimeValue:
      return value.date == noDbDate && put(value.time);
    case QEDatetimeValue:
      return put(std::array{value.date, value.time});
    default:
      return false;
  }
}

void FieldBuffer::writeDateTime(const DbDateTime& value, std::uint32_t type) {
  if (!putDateTime(value, type)) refuseValue();
}

void FieldBuffer::writeText(std::u16string_view text) {
  if (text.find(u'\0') != text.npos) refuse(DbErr_UnsupportedType, u"has a text with a zero in it");
  requireRoomFor(text.size());
  std::memcpy(memory_.data(), text.data(), text.size() * sizeof(char16_t));
  std::memset(memory_.data() + text.size() * sizeof(char16_t), 0, sizeof(char16_t));
}

void FieldBuffer::writeText(std::string_view utf8) {
  // Bytes from 1 to 127 are the same characters in UTF-16 and need no converted copy. A zero also
  // leaves this path, so that the other overload refuses it.
  const bool isPlain =
      std::ranges::all_of(utf8, [](char character) { return static_cast<signed char>(character) > 0; });
  if (!isPlain) return writeText(fromUtf8(utf8));
  requireRoomFor(utf8.size());
  std::byte* place = memory_.data();
  const auto add = [&](char16_t character) {
    std::memcpy(place, &character, sizeof character);
    place += sizeof character;
  };
  for (const char character : utf8) add(static_cast<char16_t>(character));
  add(0);
}

void FieldBuffer::requireRoomFor(std::size_t characters) const {
  const std::size_t needed = (characters + 1) * sizeof(char16_t);
  if (needed <= memory_.size()) return;
  refuse(DbErr_BufferTooSmall, u"has a text that needs " + toText(static_cast<std::int64_t>(needed)) +
                                   u" bytes, and its buffer has " + toText(static_cast<std::int64_t>(memory_.size())));
}

void FieldBuffer::refuseValue() const {
  refuse(DbErr_UnsupportedType, u"has a value that a buffer can't hold as one of the field's type");
}

void FieldBuffer::refuse(DbErr status, std::u16string_view reason) const {
  throw DriverError(status, u"The field " + fieldName_ + u" " + std::u16string(reason) +
                                u". Bind no buffer to this field, and get its values from the rowset's column.");
}

}  // namespace tv
