/*
 * Keeps a string in one malloc block: a header with capacity and length, then the characters and a
 * closing zero. The BSTR points at the characters and the header is reached by stepping back from
 * it, so resizing and freeing work only on pointers that were allocated here.
 */
#include <tvplatform/variant.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>

namespace {

// Stands in front of the characters.
struct Header {
  std::uint32_t capacity;  // in characters, without the zero behind them
  std::uint32_t length;
};

Header* headerOf(const char16_t* text) { return reinterpret_cast<Header*>(const_cast<char16_t*>(text)) - 1; }

void setLength(BSTR text, std::uint32_t length) {
  headerOf(text)->length = length;
  text[length] = 0;
}

BSTR allocate(std::uint32_t length) {
  // The sum is done in size_t, so a length of UINT32_MAX does not wrap to 0.
  auto* header = static_cast<Header*>(std::malloc(sizeof(Header) + (std::size_t{length} + 1) * sizeof(char16_t)));
  if (!header) return nullptr;
  header->capacity = length;
  const BSTR result = reinterpret_cast<BSTR>(header + 1);
  setLength(result, length);
  return result;
}

}  // namespace

BSTR SysAllocString(const char16_t* text) {
  if (!text) return nullptr;
  const std::size_t length = std::char_traits<char16_t>::length(text);
  return length <= UINT32_MAX ? SysAllocStringLen(text, static_cast<std::uint32_t>(length)) : nullptr;
}

BSTR SysAllocStringLen(const char16_t* text, std::uint32_t length) {
  const BSTR result = allocate(length);
  if (!result) return nullptr;
  if (text) std::memcpy(result, text, length * sizeof(char16_t));
  else std::memset(result, 0, length * sizeof(char16_t));
  return result;
}

bool SysResizeString(BSTR* text, std::uint32_t length) {
  // The capacity outlives shrinking: 10 characters cut to 4 can grow back to 10 in place.
  if (*text && length <= headerOf(*text)->capacity) {
    setLength(*text, length);
    return true;
  }
  const BSTR larger = allocate(length);
  if (!larger) return false;
  SysFreeString(std::exchange(*text, larger));
  return true;
}

void SysFreeString(BSTR text) {
  if (text) std::free(headerOf(text));
}
