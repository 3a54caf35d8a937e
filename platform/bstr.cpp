#include <tvplatform/variant.h>

#include <cstdlib>
#include <cstring>
#include <string>

namespace {

// Stands in front of the characters.
struct Header {
  std::uint32_t length;
};

Header* headerOf(const char16_t* text) { return reinterpret_cast<Header*>(const_cast<char16_t*>(text)) - 1; }

}  // namespace

BSTR SysAllocString(const char16_t* text) {
  if (!text) return nullptr;
  const std::size_t length = std::char_traits<char16_t>::length(text);
  return length <= UINT32_MAX ? SysAllocStringLen(text, static_cast<std::uint32_t>(length)) : nullptr;
}

BSTR SysAllocStringLen(const char16_t* text, std::uint32_t length) {
  const std::size_t size = length * sizeof(char16_t);
  auto* header = static_cast<Header*>(std::malloc(sizeof(Header) + size + sizeof(char16_t)));
  if (!header) return nullptr;
  header->length = length;
  const BSTR result = reinterpret_cast<BSTR>(header + 1);
  if (text) std::memcpy(result, text, size);
  else std::memset(result, 0, size);
  result[length] = 0;
  return result;
}

void SysFreeString(BSTR text) {
  if (text) std::free(headerOf(text));
}

std::uint32_t SysStringLen(const char16_t* text) { return text ? headerOf(text)->length : 0; }
