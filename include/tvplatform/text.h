#pragma once

#include <tvplatform/result.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Text is UTF-16 everywhere; UTF-8 appears only where the operating system or a file wants it.
namespace tv {

// Malformed input becomes U+FFFD.
TVPLATFORM_API std::string toUtf8(std::u16string_view text);
TVPLATFORM_API std::u16string fromUtf8(std::string_view text);
// A quick fromUtf8 for ASCII: writes a character to `target` for each byte, XORed with `mask`. False when one of them
// isn't ASCII, or is a zero; `target` then holds no usable text.
TVPLATFORM_API bool widenAscii(std::string_view text, char16_t* target, unsigned char mask = 0);
// False when the text has half of a surrogate pair.
TVPLATFORM_API bool isWellFormed(std::u16string_view text);

// Blanks, tabs and line breaks at both ends.
TVPLATFORM_API std::u16string_view trim(std::u16string_view text);
TVPLATFORM_API std::u16string_view trimLeft(std::u16string_view text);
TVPLATFORM_API std::u16string_view trimRight(std::u16string_view text);

TVPLATFORM_API std::u16string toLower(std::u16string_view text);
TVPLATFORM_API char16_t toUpper(char16_t character);

// Less than, equal to or greater than 0; the same in every process, whatever its locale.
TVPLATFORM_API int compareNoCase(std::u16string_view a, std::u16string_view b);
inline bool equalNoCase(std::u16string_view a, std::u16string_view b) { return compareNoCase(a, b) == 0; }

// A key by which a text is compared many times: compareTextKeys orders two keys as VarCmp orders their texts.
// `key` is overwritten, and its memory used again.
TVPLATFORM_API void makeTextKey(std::u16string_view text, bool ignoreCase, std::u16string& key);
TVPLATFORM_API int compareTextKeys(std::u16string_view a, std::u16string_view b);

// Orders map keys without regard to case.
struct LessNoCase {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const { return compareNoCase(a, b) < 0; }
};

// The pieces between separators; empty ones are left out.
TVPLATFORM_API std::vector<std::u16string_view> splitWords(std::u16string_view text, char16_t separator);

TVPLATFORM_API std::u16string toText(std::int64_t number);
TVPLATFORM_API std::u16string toText(std::uint64_t number, int radix);  // upper-case digits
// The shortest text that reads back as the same number.
TVPLATFORM_API std::u16string toText(double number);

// A leading decimal integer with optional blanks and sign before it; what follows is ignored.
TVPLATFORM_API std::optional<std::int64_t> leadingInteger(std::u16string_view text);
// The whole text must be a number.
TVPLATFORM_API std::optional<double> parseNumber(std::u16string_view text);

// The locale id of a language tag such as en-US (1033); 1033 for an unknown one.
TVPLATFORM_API std::uint32_t localeId(std::u16string_view languageTag);

}  // namespace tv
