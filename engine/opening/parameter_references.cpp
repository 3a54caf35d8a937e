#include "opening/parameter_references.h"

#include <tvplatform/text.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <utility>

namespace tv {
namespace {

using Place = ParameterReference::Place;

// Words behind which names stand, and those behind which values do, up to the next of either.
constexpr std::u16string_view wordsBeforeNames[] = {u"select", u"from",  u"join", u"into",
                                                    u"update", u"table", u"by",   u"set"};
constexpr std::u16string_view wordsBeforeValues[] = {u"where", u"having", u"on", u"values", u"if"};
// These and the signs of comparisons want a value, up to the next comma.
constexpr std::u16string_view comparingWords[] = {u"like", u"in", u"between", u"when"};

// Follows a command's clauses, to tell where a name may stand: in "SELECT {?a}", not in "WHERE id = {?a}". There it
// would be taken for a column.
class Clauses {
 public:
  bool takeNames() const { return levels_.back().takesNames; }

  void passWord(std::u16string_view text) {
    const std::u16string word = toLower(text);
    Level& level = levels_.back();
    const auto isAmong = [&](const auto& words) { return std::ranges::find(words, word) != std::end(words); };
    if (word == u"select") level.isQuery = true;
    if (isAmong(comparingWords)) {
      level.takesNames = false;
    } else if (isAmong(wordsBeforeValues)) {
      level = {.clauseTakesNames = false, .takesNames = false, .isQuery = level.isQuery};
    } else if (isAmong(wordsBeforeNames)) {
      // EXTRACT(YEAR FROM {?a}) and IS DISTINCT FROM {?a}
      const bool takesNames = word != u"from" || (level.isQuery && lastWord_ != u"distinct");
      level = {.clauseTakesNames = takesNames, .takesNames = takesNames, .isQuery = level.isQuery};
    }
    lastWord_ = word;
  }

  void passSign(char16_t sign) {
    Level& level = levels_.back();
    if (sign == u'(') levels_.push_back({.clauseTakesNames = level.takesNames, .takesNames = level.takesNames});
    else if (sign == u')' && levels_.size() > 1) levels_.pop_back();
    else if (sign == u',') level.takesNames = level.clauseTakesNames;
    else if (sign == u';') levels_.assign(1, {.isQuery = true});
    else if (std::u16string_view(u"=<>!~").find(sign) != std::u16string_view::npos) level.takesNames = false;
  }

 private:
  struct Level {  // of parentheses
    bool clauseTakesNames = true;
    bool takesNames = true;  // at this place
    bool isQuery = false;
  };
  std::vector<Level> levels_{{.isQuery = true}};
  std::u16string lastWord_;
};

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
    if (place_ != Place::Quoted || isUnclear_) {
      // "sales.{?a}" and "{?a}.id" name something anywhere.
      const bool isBesideDot = before(1) == u'.' || command_.substr(at_ + text.size()).starts_with(u'.');
      return {.text = text,
              .place = isUnclear_ ? Place::Unclear : place_,
              .isForName = clauses_.takeNames() || isBesideDot};
    }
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
    else if (isNameCharacter(character)) passWord();
    else clauses_.passSign(command_[at_++]);
  }

  void passWord() {
    const std::size_t begin = at_;
    while (at_ < command_.size() && isNameCharacter(command_[at_])) ++at_;
    clauses_.passWord(command_.substr(begin, at_ - begin));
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
  Clauses clauses_;
};

}  // namespace

std::vector<ParameterReference> findParameterReferences(std::u16string_view command, bool hasBackslashEscapes) {
  return CommandReader(command, hasBackslashEscapes).read();
}

bool isNameCharacter(char16_t character) { return character == u'_' || u_isalnum(character); }

}  // namespace tv
