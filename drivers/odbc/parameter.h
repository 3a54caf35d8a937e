#pragma once

#include <tvplatform/variant.h>

#include <string>

#include "odbc/statement.h"

namespace tv::odbc {

bool isInput(const DbParameterInfo& description);
bool isOutput(const DbParameterInfo& description);  // some are both
// An output parameter's value, where the source delivered it in a row.
Owned<DbValue> outputOf(const VARIANT& value);

// A value that travels beside a statement instead of in its text. ODBC keeps its address, so it must not move between
// bind() and the statement's execution.
class Parameter {
 public:
  // The value is a single one, or empty for a null. `description` is given for a parameter of a
  // procedure, which may return a value.
  Parameter(const Source& source, const DbValue& value, const DbParameterInfo* description = nullptr);

  void bind(Statement& statement, SQLUSMALLINT ordinal);

  bool isOutput() const { return direction_ != SQL_PARAM_INPUT; }
  Owned<DbValue> result() const;

 private:
  void take(const Source& source, std::uint32_t type, const void* data);
  void takeText(const Source& source, std::u16string_view text);
  void takeDecimal(const Source& source, const DECIMAL& decimal);
  void takeDateTime(const Source& source, std::uint32_t type, const DbDateTime& dateTime);
  template <class T>
  void takePlain(SQLSMALLINT bufferType, SQLSMALLINT type, const T& value);
  void makeRoom(const Source& source, const DbParameterInfo& description);

  SQLSMALLINT direction_ = SQL_PARAM_INPUT;
  SQLSMALLINT bufferType_ = SQL_C_CHAR;
  SQLSMALLINT type_ = SQL_VARCHAR;
  SQLULEN size_ = 1;
  SQLSMALLINT digits_ = 0;
  std::string bytes_;
  SQLLEN length_ = SQL_NULL_DATA;
};

}  // namespace tv::odbc
