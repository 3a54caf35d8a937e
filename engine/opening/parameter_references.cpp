#include "opening/parameter_references.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <utility>

namespace tv {
namespace {

using Place = ParameterReference::Place;

// Reads a command as its source will: as far as needed to tell texts, names and remarks from the rest.
class CommandReader {
 public:
  CommandReader(std::u16string_view command, bool hasBackslashEscapes)
      : command_(command), hasBackslashEscapes_(hasBackslashEscapes) {}

  std::vector<ParameterReference> read() {
    std::vector<ParameterReference> references;
    while (at_ < command_.size()) {
      const std::size_t end = startsWith(u"{?") ? command_.find(u'}', at_) : command_.npos;
      if (end != command_.npos) {
        if (isEscaped_) isUnclear_ = true;
        references.push_back(reference(command_.substr(at_, end + 1 - at_)));
        at_ = end + 1;
      } else if (place_ == Place::Quoted) {
        passQuoted();
      } else if (place_ == Place::Aside) {
        passAside();
      } else {
        passCode();
      }
    }
    return references;
  }

 private:
  ParameterReference reference(std::u16string_view text) const {
    if (isUnclear_) return {.text = text, .place = Place::Unclear};
    if (place_ != Place::Quoted) return {.text = text, .place = place_};
    return {.text = text,
            .place = place_,
            .quote = quote_,
            .isPlainText = quote_ == u'\'' && readsBackslashes_ == hasBackslashEscapes_};
  }

  void passQuoted() {
    const char16_t character = command_[at_++];
    const bool wasEscaped = std::exchange(isEscaped_, false);
    if (wasEscaped) return;
    if (character == u'\\') isEscaped_ = readsBackslashes_;
    else if (character == quote_) place_ = Place::Code;  // and back at once, for a doubled one
  }

  void passAside() {
    // Some sources have remarks within remarks, others end both together.
    if (end_ == u"*/" && startsWith(u"/*")) isUnclear_ = true;
    if (startsWith(end_)) {
      at_ += end_.size();
      place_ = Place::Code;
    } else {
      ++at_;
    }
  }

  void passCode() {
    const char16_t character = command_[at_];
    if (character == u'\'' || character == u'"' || character == u'`') openQuote(character);
    else if (startsWith(u"/*")) openRemark();
    else if (isLineRemark()) openAside(1, u"\n");
    else if (character == u'$' && !isNameCharacter(before(1))) openDollarQuote();
    else if (character == u'[' && !hasBackslashEscapes_) openBracket();
    else ++at_;
  }

  void openQuote(char16_t quote) {
    // E'it\'s'
    const bool isEscapeText = quote == u'\'' && (before(1) | 0x20) == u'e' && !isNameCharacter(before(2));
    readsBackslashes_ = isEscapeText || (hasBackslashEscapes_ && quote != u'`');
    place_ = Place::Quoted;
    quote_ = quote;
    ++at_;
  }

  void openAside(std::size_t size, std::u16string_view end) {
    place_ = Place::Aside;
    end_ = end;
    at_ += size;
  }

  void openRemark() {
    openAside(2, u"*/");
    if (startsWith(u"!") || startsWith(u"M!")) isUnclear_ = true;  // some sources run what is in these
  }

  // Sources with backslash escapes have "#", too, and want a blank behind "--".
  bool isLineRemark() const {
    if (!startsWith(u"--")) return hasBackslashEscapes_ && startsWith(u"#");
    return !hasBackslashEscapes_ || at_ + 2 == command_.size() || command_[at_ + 2] <= u' ';
  }

  // $$it's$$ or $tag$it's$tag$
  void openDollarQuote() {
    std::size_t end = at_ + 1;
    while (end < command_.size() && isNameCharacter(command_[end])) ++end;
    if (end < command_.size() && command_[end] == u'$') openAside(end + 1 - at_, command_.substr(at_, end + 1 - at_));
    else ++at_;
  }

  // A name, [Order Details], or the values of an array, ['a', 'b'].
  void openBracket() {
    const std::size_t end = command_.find(u']', at_);
    const std::u16string_view content = command_.substr(at_, end - at_);
    const auto quotes = std::ranges::count(content, u'\'') + std::ranges::count(content, u'"');
    if (quotes == 0 && end != command_.npos) return openAside(1, u"]");
    if (quotes % 2 != 0) isUnclear_ = true;
    ++at_;
  }

  bool startsWith(std::u16string_view text) const { return command_.substr(at_).starts_with(text); }
  char16_t before(std::size_t distance) const { return distance <= at_ ? command_[at_ - distance] : u'\0'; }

  const std::u16string_view command_;
  const bool hasBackslashEscapes_;
  std::size_t at_ = 0;
  Place place_ = Place::Code;
  char16_t quote_ = 0;
  bool readsBackslashes_ = false;  // within the present quotes
  bool isEscaped_ = false;
  std::u16string_view end_;  // of what stands aside
  bool isUnclear_ = false;   // from some place on
};

}  // namespace

std::vector<ParameterReference> findParameterReferences(std::u16string_view command, bool hasBackslashEscapes) {
  return CommandReader(command, hasBackslashEscapes).read();
}

bool isNameCharacter(char16_t character) { return character == u'_' || u_isalnum(character); }

}  // namespace tv
