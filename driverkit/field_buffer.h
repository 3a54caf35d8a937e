#pragma once

#include <tvplatform/variant.h>
#include <tvqe/driver_api.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace tv {

// Memory of a host's that gets a field's value in each row, as hosts and engine read it there: dates are 4-byte day
// numbers, times 4 bytes of whole seconds and date-times both; floating numbers and currencies are doubles of the
// hundredfold; texts end with a zero. A value that the buffer can't hold as it is fails the read with a DriverError.
class FieldBuffer {
 public:
  // The one that came with a binding, if it can hold what the field has.
  static std::optional<FieldBuffer> of(const DbBindInfo& binding, const DbFieldInfo& field);

  std::uint32_t type() const { return type_; }  // of the field

  // False for an empty value, which leaves the buffer as it is.
  bool write(const VARIANT& value, std::uint32_t type);
  void writeDateTime(const DbDateTime& value, std::uint32_t type);
  void writeText(std::u16string_view text);
  void writeText(std::string_view utf8);

 private:
  FieldBuffer(std::span<std::byte> memory, const DbFieldInfo& field);

  template <class T>
  bool put(const T& value);
  bool putValue(const VARIANT& value, std::uint32_t type);
  bool putInteger(const DECIMAL& value, bool isSigned);
  bool putDate(DATE value, std::uint32_t type);
  bool putDateTime(const DbDateTime& value, std::uint32_t type);
  void requireRoomFor(std::size_t characters) const;
  [[noreturn]] void refuseValue() const;
  [[noreturn]] void refuse(DbErr status, std::u16string_view reason) const;

  std::span<std::byte> memory_;
  std::uint32_t type_;
  std::u16string fieldName_;
};

}  // namespace tv
