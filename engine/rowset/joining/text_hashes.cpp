#include "rowset/joining/text_hashes.h"

#include <unicode/uchar.h>
#include <unicode/ucoleitr.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <array>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <vector>

namespace tv {
namespace {

constexpr char16_t endOfAscii = 0x80;

// Maps letters to small letters, digits to themselves, and other characters to 0. The letters of a group that some
// source takes for the same all map to the first of that group.
using AsciiLetters = std::array<char16_t, endOfAscii>;
constexpr AsciiLetters withSame(std::initializer_list<std::u16string_view> sameLetters) {
  AsciiLetters letters{};
  for (char16_t digit = u'0'; digit <= u'9'; ++digit) letters[digit] = digit;
  for (char16_t letter = u'a'; letter <= u'z'; ++letter) letters[letter] = letter;
  for (const std::u16string_view same : sameLetters)
    for (const char16_t letter : same) letters[letter] = same[0];
  for (char16_t letter = u'a'; letter <= u'z'; ++letter) letters[letter - u'a' + u'A'] = letters[letter];
  return letters;
}
constexpr AsciiLetters exactLetters = withSame({});
constexpr AsciiLetters plainLetters = withSame({u"ijy", u"uvw"});
constexpr AsciiLetters looseLetters = withSame({u"iuyjvw", u"kq"});  // some sort a letter with marks as a "y"

class Hash {
 public:
  void add(std::uint32_t part) { hash_ = (hash_ ^ part) * 0x100000001B3; }
  std::uint64_t value() const { return hash_ ? hash_ : 1; }

 private:
  std::uint64_t hash_ = 0xCBF29CE484222325;
};

// The ASCII letters that come closest to another Latin one, which its name tells: "LATIN SMALL LETTER O WITH STROKE".
std::u16string asciiFor(char32_t character) {
  struct Named {
    std::string_view name;
    std::u16string_view letters;
  };
  constexpr Named others[] = {{"ETH", u"d"},   {"THORN", u"t"}, {"ENG", u"n"},    {"KRA", u"k"},
                              {"EZH", u"z"},   {"ESH", u"s"},   {"SCHWA", u"e"},  {"ALPHA", u"a"},
                              {"GAMMA", u"g"}, {"IOTA", u"i"},  {"UPSILON", u"u"}};
  std::array<char, 128> buffer{};
  UErrorCode error = U_ZERO_ERROR;
  u_charName(u_foldCase(static_cast<UChar32>(character), U_FOLD_CASE_DEFAULT), U_UNICODE_CHAR_NAME, buffer.data(),
             static_cast<std::int32_t>(buffer.size()), &error);
  std::string_view name = buffer.data();
  const std::size_t letter = name.find(" LETTER ");
  if (name.find("LATIN ") == name.npos || letter == name.npos) return {};
  for (name.remove_prefix(letter + 8); !name.empty();) {
    const std::string_view word = name.substr(0, name.find(' '));
    name.remove_prefix(std::min(name.size(), word.size() + 1));
    if (word.size() <= 2) return {word.begin(), word.end()};
    for (const Named& other : others)
      if (other.name == word) return std::u16string(other.letters);
  }
  return {};
}

// Maps each character beyond ASCII to what it is compared by: ASCII letters, or higher numbers for other scripts. The
// map is filled as needed, a page of characters at a time.
class OtherCharacters {
 public:
  OtherCharacters() : asciiOfWeight_(0x10000), usualWeight_(0x10000) {
    const Weights weights;
    for (char32_t character = 0; character < endOfAscii; ++character)
      if (looseLetters[character]) asciiOfWeight_[weights.of(character)[0]] = static_cast<char16_t>(character);
    firstLetter_ = weights.of(U'0')[0];
    // Arabic letters that other languages write in another form, or without their signs.
    for (const std::u32string_view same : {U"\u0627\u0621", U"\u0643\u06A9\u06AA", U"\u0647\u0629\u06C1\u06C3\u06D5",
                                           U"\u0648\u0624\u06E5", U"\u064A\u0626\u0649\u06CC\u06E6"}) {
      for (const char32_t letter : same) usualWeight_[weights.of(letter)[0]] = weights.of(same[0])[0];
    }
  }

  std::u16string_view partsOf(char32_t character) {
    if (character / pageSize >= pages_.size()) return {};
    Page& page = pages_[character / pageSize];
    std::call_once(page.isMade, [&] { make(page, character / pageSize * pageSize); });
    const std::uint32_t* start = &page.starts[character % pageSize];
    return std::u16string_view(page.parts).substr(start[0], start[1] - start[0]);
  }

 private:
  // The primary weights of Unicode's default collation.
  class Weights {
   public:
    Weights() {
      if (U_FAILURE(error_)) throw std::runtime_error("The rules for comparing texts can't be loaded.");
    }
    std::u16string of(char32_t character) const {
      const icu::UnicodeString text(static_cast<UChar32>(character));
      std::u16string weights;
      UErrorCode error = U_ZERO_ERROR;
      ucol_setText(elements_.get(), text.getBuffer(), text.length(), &error);
      for (std::int32_t element; (element = ucol_next(elements_.get(), &error)) != UCOL_NULLORDER;)
        if (const std::int32_t weight = ucol_primaryOrder(element)) weights += static_cast<char16_t>(weight);
      return weights;
    }

   private:
    UErrorCode error_ = U_ZERO_ERROR;
    std::unique_ptr<UCollator, decltype(&ucol_close)> collator_{ucol_open("", &error_), ucol_close};
    std::unique_ptr<UCollationElements, decltype(&ucol_closeElements)> elements_{
        ucol_openElements(collator_.get(), u"", 0, &error_), ucol_closeElements};
  };

  static constexpr std::size_t pageSize = 256;
  struct Page {
    std::once_flag isMade;
    std::array<std::uint32_t, pageSize + 1> starts;
    std::u16string parts;
  };

  void make(Page& page, char32_t first) const {
    const Weights weights;
    for (std::size_t i = 0; i < pageSize; ++i) {
      page.starts[i] = static_cast<std::uint32_t>(page.parts.size());
      page.parts += partsOf(first + static_cast<char32_t>(i), weights);
    }
    page.starts[pageSize] = static_cast<std::uint32_t>(page.parts.size());
  }
  std::u16string partsOf(char32_t character, const Weights& weights) const {
    if (U_IS_SURROGATE(character)) return {};
    std::u16string parts;
    bool isAscii = true;
    for (const char16_t weight : weights.of(character)) {
      if (weight < firstLetter_ && parts.empty()) continue;
      const char16_t ascii = asciiOfWeight_[weight];
      isAscii = isAscii && ascii;
      const char16_t usual = usualWeight_[weight] ? usualWeight_[weight] : weight;
      parts += ascii ? ascii : static_cast<char16_t>(usual | endOfAscii);
    }
    if (isAscii) return parts;
    if (std::u16string ascii = asciiFor(character); !ascii.empty()) return ascii;
    return character > 0xFFFF ? std::u16string() : parts;  // some source takes all beyond 0xFFFF for equal
  }

  std::vector<char16_t> asciiOfWeight_, usualWeight_;
  char16_t firstLetter_;
  std::array<Page, 0x20000 / pageSize> pages_;
};

// Whether the letter is left out of the hash, because the pair may stand for one letter: some sources take an "a" with
// two dots for "ae" and others for "a", so all three need the same hash.
bool isSilentBehind(char16_t last, char16_t letter) {
  switch (last) {
    case u'a':
      return letter == u'a' || letter == u'e';
    case u'o':
    case u'i':
      return letter == u'e';
    case u's':
      return letter == u's';
    case u'c':
    case u't':
      return letter == u'h';
    case u'n':
      return letter == u'g';
    default:
      return false;
  }
}

}  // namespace

std::uint64_t looseHashOf(std::u16string_view text) {
  static OtherCharacters others;
  Hash hash;
  char16_t last = 0;
  const auto add = [&](char16_t part) {
    if (part < endOfAscii) {
      part = looseLetters[part];
      if (!part || isSilentBehind(last, part)) return;
    }
    hash.add(part);
    last = part;
  };
  for (std::size_t i = 0; i < text.size();) {
    char32_t character = 0;
    U16_NEXT(text, i, text.size(), character);
    if (character < endOfAscii) add(static_cast<char16_t>(character));
    else std::ranges::for_each(others.partsOf(character), add);
  }
  return hash.value();
}

std::uint64_t plainHashOf(std::u16string_view text) {
  Hash hash;
  char16_t last = 0;
  for (const char16_t character : text) {
    if (character >= endOfAscii) return 0;
    const char16_t letter = plainLetters[character];
    if (!letter) continue;
    if (last != u'c' || letter != u'h') hash.add(letter);  // some take "ch" for "c"
    last = letter;
  }
  return hash.value();
}

std::uint64_t letterHashOf(std::u16string_view text) {
  constexpr UChar32 largeIWithDot = 0x130, dotAbove = 0x307;  // in small letters an "i", perhaps with a dot of its own
  Hash hash;
  for (std::size_t i = 0; i < text.size();) {
    UChar32 character = 0;
    U16_NEXT(text, i, text.size(), character);
    if (character < endOfAscii) character = exactLetters[static_cast<std::size_t>(character)];
    else if (character == largeIWithDot) character = u'i';
    else character = character == dotAbove ? 0 : u_foldCase(character, U_FOLD_CASE_DEFAULT);
    if (character) hash.add(static_cast<std::uint32_t>(character));
  }
  return hash.value();
}

}  // namespace tv
