#pragma once

#include <optional>
#include <string>

#include "session/cqe_connection.h"

namespace tv {

// A value for a command, and what its parameter says of it.
struct ParameterLiteral {
  Variant value;
  QEValueTypeEnum type = QEUnknownValue;
  std::int32_t attributes = 0;
  bool isNullable = true;
  bool isList = false;
  bool isDay = false;  // of a date-time's type only since a VARIANT has no other; sources may tell them apart

  bool isText() const { return !isList && VariantGetType(value) == VT_BSTR; }
};

// Writes values as a connection's source reads them. Its driver does that, or this in standard SQL.
class LiteralWriter {
 public:
  explicit LiteralWriter(CQEConnection& connection) : connection_(connection) {}

  // A single text comes without quotes around it, those of a list with them: ('A', 'B').
  std::u16string write(const ParameterLiteral& literal) const;

  bool hasBackslashEscapes() const;

 private:
  std::u16string writeList(const ParameterLiteral& list) const;
  std::u16string writeSingle(const VARIANT& value, const ParameterLiteral& literal, bool quoteTexts) const;
  std::optional<std::u16string> askDriver(const Owned<DbValue>& value, const ParameterLiteral& literal,
                                          bool quoteTexts) const;

  CQEConnection& connection_;
};

}  // namespace tv
