/*
 * Converts text between UTF-8 and UTF-16, trims, splits and compares it, and turns numbers into
 * text and back. ASCII takes short cuts in many places, and ICU handles the rest. For sorting,
 * makeTextKey first brings a text into a comparable form; its result then goes to compareTextKeys,
 * or to appendSortKey for a key that can be compared unit by unit. These three share one
 * process-wide TextOrder, which is set up once and then only read.
 */
#include <tvplatform/process_wide.h>
#include <tvplatform/text.h>
#include <tvplatform/text_order.h>
#include <tvplatform/values.h>
#include <unicode/coll.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/uloc.h>
#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>
#include <limits>
#include <memory>
#include <vector>

#include "number_text.h"

namespace tv {
namespace {

constexpr std::u16string_view blanks = u" \t\r\n\v\f";
constexpr std::uint32_t unitedStatesEnglish = 1033;

// Where char is signed, the byte 0xC3 is -61 and would pass for ASCII without the cast.
constexpr auto isAscii = [](auto character) {
  return static_cast<std::make_unsigned_t<decltype(character)>>(character) < 0x80;
};

// Simple folding: one character for one, so that no two texts of different length are equal.
UChar32 foldCase(UChar32 character) {
  if (character >= 0x80) return u_foldCase(character, U_FOLD_CASE_DEFAULT);
  return character >= 'A' && character <= 'Z' ? character + ('a' - 'A') : character;
}

// Whether the text is ASCII.
bool lowerInto(std::u16string_view text, std::u16string& result) {
  result.resize(text.size());
  std::size_t i = 0;
  for (; i < text.size() && text[i] < 0x80; ++i) result[i] = static_cast<char16_t>(foldCase(text[i]));
  if (i == text.size()) return true;
  // From the first other character on, whole code points are read, as a surrogate pair has to be
  // lowered as one.
  result.resize(i);
  while (i < text.size()) {
    UChar32 character;
    U16_NEXT(text, i, text.size(), character);
    character = character < 0x80 ? foldCase(character) : u_tolower(character);
    if (U_IS_BMP(character)) {
      result += static_cast<char16_t>(character);
    } else {
      result += U16_LEAD(character);
      result += U16_TRAIL(character);
    }
  }
  return false;
}

// The order of the root locale, in which only texts of the same characters are equal.
struct TextOrder {
  TextOrder()
      : collator(icu::Collator::createInstance(icu::Locale::getRoot(), error)),
        normalizer(icu::Normalizer2::getNFCInstance(error)) {
    // One check covers both calls above, since ICU functions do nothing once the error is set. It
    // must come before the collator is used.
    if (U_FAILURE(error)) throw ResultError(E_FAIL);
    collator->setStrength(icu::Collator::IDENTICAL);
  }
  // Declared first, so that it is initialized before the constructor passes it to ICU.
  UErrorCode error = U_ZERO_ERROR;
  std::unique_ptr<icu::Collator> collator;
  // Belongs to ICU and must not be deleted.
  const icu::Normalizer2* normalizer;
};

template <class... Arguments>
std::u16string formatNumber(Arguments... arguments) {
  // Enough for the longest case, 64 binary digits of a 64-bit number.
  char digits[64];
  char* end = std::to_chars(std::begin(digits), std::end(digits), arguments...).ptr;
  return std::u16string(std::begin(digits), end);
}

}  // namespace

// A surrogate without its partner becomes U+FFFD, so the result is valid UTF-8 for any input.
std::string toUtf8(std::u16string_view text) {
  auto rest = std::ranges::find_if_not(text, isAscii);
  std::string result(text.begin(), rest);
  for (std::size_t i = result.size(); i < text.size();) {
    UChar32 character;
    U16_NEXT_OR_FFFD(text, i, text.size(), character);
    char bytes[U8_MAX_LENGTH];
    std::size_t length = 0;
    U8_APPEND_UNSAFE(bytes, length, character);
    result.append(bytes, length);
  }
  return result;
}

// Returns whether each byte, after the mask is applied, lies between 1 and 0x7F; a zero counts as
// unwanted too. The target needs room for the whole text and may be partly or wholly written even
// when the result is false.
bool widenAscii(std::string_view text, char16_t* target, unsigned char mask) {
  // Several characters at once, where there are as many.
  using Bytes [[gnu::vector_size(8)]] = unsigned char;
  using Characters [[gnu::vector_size(16)]] = std::uint16_t;
  Bytes others{};  // have 0x80 set for what isn't wanted
  const auto widenAt = [&](std::size_t position) {
    Bytes bytes;
    std::memcpy(&bytes, text.data() + position, sizeof bytes);
    bytes ^= mask;
    // Zero minus one wraps to 0xFF and so sets 0x80, as bytes from 0x80 up do by themselves. 1 to
    // 0x7F leave it clear.
    others |= bytes | (bytes - 1);
    const auto characters = __builtin_convertvector(bytes, Characters);
    std::memcpy(target + position, &characters, sizeof characters);
  };
  if (text.size() < sizeof(Bytes))
    return std::ranges::all_of(text, [&](char character) {
      *target = static_cast<unsigned char>(character) ^ mask;
      // Zero wraps to 0xFFFF here, so one comparison refuses both 0 and 0x80.
      return static_cast<char16_t>(*target++ - 1) < 0x7F;
    });
  const std::size_t last = text.size() - sizeof(Bytes);
  // With 11 characters, last is 3: one step takes 0 to 7 and the final one 3 to 10. Writing some
  // twice does no harm, as they are read from the text again.
  for (std::size_t i = 0; i < last; i += sizeof(Bytes)) widenAt(i);
  widenAt(last);  // may overlap the one before
  return (std::bit_cast<std::uint64_t>(others) & 0x8080'8080'8080'8080) == 0;
}

bool isWellFormed(std::u16string_view text) {
  for (std::size_t i = 0; i < text.size();) {
    UChar32 character;
    U16_NEXT(text, i, text.size(), character);
    // U16_NEXT joins proper pairs, so a surrogate that comes out of it stands alone.
    if (U_IS_SURROGATE(character)) return false;
  }
  return true;
}

std::u16string fromUtf8(std::string_view text) {
  // This also fails for a text with a zero character, which the slower way below keeps. Malformed
  // bytes become U+FFFD there.
  if (std::u16string result(text.size(), u'\0'); widenAscii(text, result.data())) return result;
  auto rest = std::ranges::find_if_not(text, isAscii);
  std::u16string result(text.begin(), rest);
  for (std::size_t i = result.size(); i < text.size();) {
    UChar32 character;
    U8_NEXT_OR_FFFD(text, i, text.size(), character);
    char16_t units[U16_MAX_LENGTH];
    std::size_t length = 0;
    U16_APPEND_UNSAFE(units, length, character);
    result.append(units, length);
  }
  return result;
}

std::u16string_view trimLeft(std::u16string_view text) {
  // For a text of blanks alone nothing is found, and npos is cut down to the whole length.
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  return text;
}

// Here npos plus one wraps to 0, which leaves an empty text.
std::u16string_view trimRight(std::u16string_view text) { return text.substr(0, text.find_last_not_of(blanks) + 1); }

std::u16string_view trim(std::u16string_view text) { return trimLeft(trimRight(text)); }

std::u16string toLower(std::u16string_view text) {
  std::u16string result;
  lowerInto(text, result);
  return result;
}

char16_t toUpper(char16_t character) {
  if (character >= 0x80) return static_cast<char16_t>(u_toupper(character));
  return character >= u'a' && character <= u'z' ? character - (u'a' - u'A') : character;
}

// Orders by folded code points, independent of any locale.
int compareNoCase(std::u16string_view a, std::u16string_view b) {
  std::size_t i = 0;
  std::size_t j = 0;
  while (i < a.size() && j < b.size()) {
    UChar32 left;
    UChar32 right;
    U16_NEXT(a, i, a.size(), left);
    U16_NEXT(b, j, b.size(), right);
    if (left == right) continue;
    left = foldCase(left);
    right = foldCase(right);
    if (left != right) return left < right ? -1 : 1;
  }
  // One text is used up here, and the one with something left is greater: "ab" against "abc" gives
  // 0 - 1 = -1.
  return static_cast<int>(i < a.size()) - static_cast<int>(j < b.size());
}

// Texts that look the same get the same key: an e followed by U+0301 is composed to U+00E9. ASCII
// has nothing to compose and skips ICU.
void makeTextKey(std::u16string_view text, bool ignoreCase, std::u16string& key) {
  bool isAsciiText = false;
  if (ignoreCase) {
    isAsciiText = lowerInto(text, key);
  } else {
    key = text;
    isAsciiText = std::ranges::all_of(text, isAscii);
  }
  if (isAsciiText) return;
  const icu::Normalizer2& normalizer = *processWide<TextOrder>().normalizer;
  UErrorCode error = U_ZERO_ERROR;
  // Borrows the memory of key without copying, so key must stay unchanged until the normalized
  // text exists.
  const icu::UnicodeString characters(false, key.data(), static_cast<std::int32_t>(key.size()));
  if (normalizer.isNormalized(characters, error)) return;
  const icu::UnicodeString normalized = normalizer.normalize(characters, error);
  if (U_FAILURE(error)) throw ResultError(E_FAIL);
  key.assign(normalized.getBuffer(), static_cast<std::size_t>(normalized.length()));
}

void appendSortKey(std::u16string_view textKey, std::u16string& sortKey) {
  const icu::UnicodeString text(false, textKey.data(), static_cast<std::int32_t>(textKey.size()));
  const icu::Collator& collator = *processWide<TextOrder>().collator;
  std::vector<std::uint8_t> bytes(4 * textKey.size() + 16);
  const auto size = static_cast<std::size_t>(collator.getSortKey(text, bytes.data(), static_cast<int>(bytes.size())));
  // ICU returns the size it needs even if the buffer was too small, so a second call with that
  // size suffices.
  const bool fits = size <= bytes.size();
  bytes.resize(size + size % 2);  // with a zero behind the last one
  if (!fits) collator.getSortKey(text, bytes.data(), static_cast<int>(bytes.size()));
  // The earlier byte goes into the upper half, so comparing units gives the same order as
  // comparing bytes: 0x2A and 0x10 become 0x2A10.
  for (std::size_t i = 0; i < bytes.size(); i += 2) sortKey += static_cast<char16_t>(bytes[i] << 8 | bytes[i + 1]);
}

int compareTextKeys(std::u16string_view a, std::u16string_view b) {
  if (a == b) return 0;
  const auto length = [](std::u16string_view text) { return static_cast<std::int32_t>(text.size()); };
  UErrorCode error = U_ZERO_ERROR;
  const UCollationResult order =
      processWide<TextOrder>().collator->compare(a.data(), length(a), b.data(), length(b), error);
  if (U_FAILURE(error)) throw ResultError(E_FAIL);
  return order;
}

// Empty words are left out: "a,,b" gives "a" and "b". The words are views into the text and must
// not outlive it.
std::vector<std::u16string_view> splitWords(std::u16string_view text, char16_t separator) {
  std::vector<std::u16string_view> words;
  while (!text.empty()) {
    const std::size_t end = std::min(text.find(separator), text.size());
    if (end > 0) words.push_back(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return words;
}

std::u16string toText(std::int64_t number) { return formatNumber(number); }

// The radix must lie between 2 and 36. 255 with radix 16 gives "FF".
std::u16string toText(std::uint64_t number, int radix) {
  std::u16string digits = formatNumber(number, radix);
  std::ranges::transform(digits, digits.begin(), toUpper);
  return digits;
}

std::u16string toText(double number) {
  char digits[32];
  return std::u16string(digits, writeNumber(digits, number));
}

// Reads as far as the digits go: "12abc" gives 12, while a text without a number in front gives
// nothing. Numbers too large or small end at the limits of the type.
std::optional<std::int64_t> leadingInteger(std::u16string_view text) {
  text = trimLeft(text);
  // from_chars takes no plus sign. "+-5" keeps its plus and fails, instead of being read as -5.
  if (text.starts_with(u'+') && !text.starts_with(u"+-")) text.remove_prefix(1);
  const std::string characters(text.begin(), std::ranges::find_if_not(text, isAscii));
  std::int64_t number = 0;
  const auto error = std::from_chars(characters.data(), characters.data() + characters.size(), number).ec;
  if (error == std::errc::invalid_argument) return std::nullopt;
  if (error == std::errc::result_out_of_range) {
    using Limits = std::numeric_limits<std::int64_t>;
    return characters.starts_with('-') ? Limits::min() : Limits::max();
  }
  return number;
}

// Unlike leadingInteger, this needs the whole text to be a number: " 1", "1e" and the overflowing
// "1e999" give nothing.
std::optional<double> parseNumber(std::u16string_view text) {
  if (text.starts_with(u'+') && !text.starts_with(u"+-")) text.remove_prefix(1);
  // Spelled-out infinities are no numbers here.
  if (text.find_first_not_of(u"0123456789.eE+-") != text.npos) return std::nullopt;
  const std::string characters(text.begin(), text.end());
  double number = 0;
  const char* end = characters.data() + characters.size();
  const auto [stop, error] = std::from_chars(characters.data(), end, number);
  if (error != std::errc() || stop != end) return std::nullopt;
  return number;
}

std::uint32_t localeId(std::u16string_view languageTag) {
  UErrorCode error = U_ZERO_ERROR;
  char locale[ULOC_FULLNAME_CAPACITY];
  uloc_forLanguageTag(toUtf8(languageTag).c_str(), locale, sizeof locale, nullptr, &error);
  // ICU gives 0 for a locale without an id, which ends in the same default as a tag that can't be
  // read.
  const std::uint32_t id = U_SUCCESS(error) ? uloc_getLCID(locale) : 0;
  return id ? id : unitedStatesEnglish;
}

}  // namespace tv
