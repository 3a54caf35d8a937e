/*
 * Collects the diagnostic records of an ODBC handle into a DriverError, the first as its main text
 * and the others as further ones. This has to happen before another call on the same handle, which
 * would discard them.
 */
#include "odbc/diagnostics.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <array>

namespace tv::odbc {
namespace {

// Longer texts come shortened.
using WideBuffer = std::array<char16_t, 4096>;
using NarrowBuffer = std::array<char, 4096>;

// The reported length is that of the full text, even if it was cut: 5000 becomes 4095 here, which
// leaves out the terminating null.
template <class Buffer>
auto textIn(const Buffer& buffer, SQLSMALLINT length) {
  return std::basic_string_view(buffer.data(), std::clamp<std::size_t>(length, 0, buffer.size() - 1));
}

bool readText(SQLSMALLINT type, SQLHANDLE handle, bool isWide, SQLSMALLINT record, std::u16string& text) {
  SQLSMALLINT length = 0;
  if (isWide) {
    WideBuffer buffer;
    SQLWCHAR state[6];
    // A shortened text returns SQL_SUCCESS_WITH_INFO, which counts as success.
    if (!SQL_SUCCEEDED(SQLGetDiagRecW(type, handle, record, state, nullptr, reinterpret_cast<SQLWCHAR*>(buffer.data()),
                                      buffer.size(), &length))) {
      return false;
    }
    text = textIn(buffer, length);
  } else {
    NarrowBuffer buffer;
    SQLCHAR state[6];
    if (!SQL_SUCCEEDED(SQLGetDiagRec(type, handle, record, state, nullptr, reinterpret_cast<SQLCHAR*>(buffer.data()),
                                     buffer.size(), &length))) {
      return false;
    }
    text = fromUtf8(textIn(buffer, length));
  }
  return true;
}

}  // namespace

DriverError lastError(SQLSMALLINT handleType, SQLHANDLE handle, bool isWide, DbErr status) {
  std::u16string first;
  if (!readText(handleType, handle, isWide, 1, first)) first = u"The data source failed without saying why.";
  std::vector<std::u16string> more;
  std::u16string text;
  // Records are numbered from 1, and the first one that can't be read ends the loop.
  for (SQLSMALLINT record = 2; readText(handleType, handle, isWide, record, text); ++record) more.push_back(text);
  return {status, std::move(first), more};
}

}  // namespace tv::odbc
