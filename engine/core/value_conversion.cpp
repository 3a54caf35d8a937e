/*
 * Moves values between VARIANTs and the buffers of a driver, and reports failures as DbErr codes.
 * VariantToDbValue turns a host's value into an owned DbValue. The way back has two entries,
 * because a DbValue and a row's buffer lay out dates and blobs differently: both handle their own
 * layouts and leave the rest to readValue. Truth is 1 in a buffer but -1 in a VARIANT, so it is
 * translated both ways.
 */
#include "core/value_conversion.h"

#include <array>
#include <cstring>

#include "core/value_types.h"
#include "core/variants.h"
#include "driverkit/variant_dates.h"

namespace tv {
namespace {

// Buffers need not be aligned.
template <class T>
T read(const void* buffer) {
  T value;
  std::memcpy(&value, buffer, sizeof value);
  return value;
}

// Integers of 64 bits reach hosts as decimals.
Variant makeInteger(std::uint64_t magnitude, bool isNegative) {
  // The sign is kept apart from the magnitude: -5 becomes sign 0x80 with Lo64 5.
  return Variant(DECIMAL{.wReserved = 0,
                         .scale = 0,
                         .sign = static_cast<std::uint8_t>(isNegative ? 0x80 : 0),
                         .Hi32 = 0,
                         .Lo64 = magnitude});
}

// Copies the bytes and leaves the block to its owner. An empty block gives an empty value and no
// error.
DbErr readMemoryBlock(HGLOBAL block, Variant& value) {
  value.clear();
  if (GlobalFlags(block) & GMEM_INVALID_HANDLE) return DbErr_Unexpected;
  const auto* bytes = static_cast<const std::uint8_t*>(GlobalLock(block));
  const std::size_t size = GlobalSize(block);
  if (bytes && size != 0) value = BytesToVariant({bytes, size});
  GlobalUnlock(block);
  return DbErr_NoError;
}

DbErr readValue(const void* buffer, std::uint32_t type, Variant& value) {
  switch (type) {
    case QEInt8sValue:
    case QEInt8uValue:
    case QEInt16sValue:
    case QEInt16uValue:
    case QEInt32sValue:
    case QEInt32uValue:
    case QENumberValue:
    case QECurrencyValue:
    case QEDecimalValue:
      value = Variant::take(viewElement(ValueTypeToVarType(static_cast<QEValueTypeEnum>(type)), buffer));
      return DbErr_NoError;
    case QEInt64sValue: {
      const auto number = read<std::int64_t>(buffer);
      // Negated as unsigned, since the lowest 64-bit integer has no positive counterpart:
      // -9223372036854775808 gives the magnitude 9223372036854775808.
      value = makeInteger(number < 0 ? -static_cast<std::uint64_t>(number) : number, number < 0);
      return DbErr_NoError;
    }
    case QEInt64uValue:
      value = makeInteger(read<std::uint64_t>(buffer), false);
      return DbErr_NoError;
    case QEBooleanValue:
      value = Variant(read<std::uint16_t>(buffer) == 1);
      return DbErr_NoError;
    case QEDateValue:
    case QETimeValue:
    case QEDatetimeValue:
      // Here the buffer holds a whole DbDateTime. Rows pack their dates more tightly, so
      // DbBufferToVariant must catch the date types before it calls this.
      value = Variant::fromDate(DbDateToVariantDate(read<DbDateTime>(buffer)));
      return DbErr_NoError;
    case QEStringValue:
    case QEMemoValue:
      // No length comes with the text, so it must end with a null character.
      value = Variant(static_cast<const char16_t*>(buffer));
      return DbErr_NoError;
    default:
      return DbErr_Unexpected;
  }
}

}  // namespace

DbErr VariantToDbValue(const VARIANT& source, Owned<DbValue>& value) {
  // Cleared first, so that an unsupported type doesn't leave the former value behind.
  value = {};
  switch (source.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return DbErr_NoError;
    case VT_I1:
    case VT_UI1:
    case VT_I2:
    case VT_UI2:
    case VT_I4:
    case VT_UI4:
    case VT_INT:
    case VT_UINT:
    case VT_R8:
    case VT_CY:
    case VT_UNKNOWN:
    case VT_DISPATCH:
      // The members of the VARIANT's union share one address, so llVal points at whichever of them
      // the type names.
      value = makeValue(VarTypeToValueType(source.vt), &source.llVal);
      return DbErr_NoError;
    case VT_ERROR:
      value = makeValue(QEInt32uValue, &source.scode);
      return DbErr_NoError;
    case VT_DECIMAL:
      // A DECIMAL lies over the whole VARIANT, including its type field, so the source itself is
      // the buffer.
      value = makeValue(QEDecimalValue, &source);
      return DbErr_NoError;
    case VT_R4: {
      // QENumberValue is a double, so the four bytes of a float can't be handed over as they are.
      const double number = source.fltVal;
      value = makeValue(QENumberValue, &number);
      return DbErr_NoError;
    }
    case VT_BOOL: {
      const std::uint16_t flag = source.boolVal != 0;
      value = makeValue(QEBooleanValue, &flag);
      return DbErr_NoError;
    }
    case VT_DATE: {
      const DbDateTime date = VariantDateToDbDate(source.date);
      value = makeValue(QEDatetimeValue, &date);
      return DbErr_NoError;
    }
    case VT_BSTR:
      if (source.bstrVal) value = makeTextValue(view(source.bstrVal));
      return DbErr_NoError;
    default:
      return DbErr_UnsupportedType;
  }
}

DbErr DbValueBufferToVariant(const DbValue& source, Variant& value) {
  value.clear();
  if (!source.data) return DbErr_NoError;
  if (source.valueKind != DbValueKind_Single) return DbErr_Unexpected;
  // The data points at the memory handle here, while in a row's buffer the pointer is the handle
  // itself.
  if (source.valueType == QEBlobValue) return readMemoryBlock(read<HGLOBAL>(source.data), value);
  return readValue(source.data, source.valueType, value);
}

DbErr DbBufferToVariant(const void* buffer, std::uint32_t type, Variant& value) {
  if (!buffer) return DbErr_NoError;
  switch (type) {
    case QEDateValue:
      value = Variant::fromDate(DbDateToVariantDate({.date = read<std::int32_t>(buffer)}));
      return DbErr_NoError;
    case QETimeValue:
      value = Variant::fromDate(DbDateToVariantDate({.time = read<std::int32_t>(buffer)}));
      return DbErr_NoError;
    case QEDatetimeValue: {
      // Eight bytes, the day number first and the seconds after it, with no fraction of a second.
      const auto [date, time] = read<std::array<std::int32_t, 2>>(buffer);
      value = Variant::fromDate(DbDateToVariantDate({.date = date, .time = time}));
      return DbErr_NoError;
    }
    case QEBlobValue:
      return readMemoryBlock(const_cast<void*>(buffer), value);
    default:
      return readValue(buffer, type, value);
  }
}

}  // namespace tv
