#include "opening/parameter_references.h"

#include <tvplatform/text.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <string>

#include "core/command_text.h"

namespace tv {
namespace {

using Kind = CommandPiece::Kind;
using Place = ParameterReference::Place;

// Words behind which names stand, and those behind which values do, up to the next of either.
constexpr std::u16string_view wordsBeforeNames[] = {u"select", u"from",  u"join", u"into",
                                                    u"update", u"table", u"by",   u"set"};
constexpr std::u16string_view wordsBeforeValues[] = {u"where", u"having", u"on", u"values", u"if"};
// These and the signs of comparisons want a value, up to the next comma.
constexpr std::u16string_view comparingWords[] = {u"like", u"in", u"between", u"when"};

template <std::size_t size>
bool isAmong(std::u16string_view word, const std::u16string_view (&words)[size]) {
  return std::ranges::find(words, word) != std::end(words);
}

// Follows a command's clauses, to tell where a name may stand: in "SELECT {?a}", not in "WHERE id = {?a}". There it
// would be taken for a column.
class Clauses {
 public:
  bool takeNames() const { return levels_.back().takesNames; }
  // In "FROM [a b]", not in "ARRAY[a]".
  bool areInBracketedName() const { return levels_.back().isBracketedName; }
  // DO '...', PREPARE a FROM '...' and EXECUTE IMMEDIATE '...'
  bool runTexts() const { return runTexts_; }

  void pass(const CommandPiece& piece) {
    if (piece.kind == Kind::Remark) return;
    const std::u16string text = toLower(piece.text);
    if (piece.kind == Kind::Word) passWord(text, piece);
    else if (piece.kind == Kind::Sign) passSign(text[0], piece);
    last_ = text;
  }

 private:
  struct Level {  // of parentheses or brackets
    bool clauseTakesNames = true;
    bool takesNames = true;  // at this place
    bool isQuery = false;
    bool isBracketedName = false;
  };

  // What may be no code at all makes no room for names.
  static bool isCode(const CommandPiece& piece) { return !piece.mayBeInBrackets && !piece.mayBeInRemark; }

  void passWord(std::u16string_view word, const CommandPiece& piece) {
    Level& level = levels_.back();
    if (last_ == u";" ? word == u"do" || word == u"prepare" : last_ == u"execute" && word == u"immediate")
      runTexts_ = true;
    if (word == u"select") level.isQuery = true;
    if (isAmong(word, comparingWords)) {
      level.takesNames = false;
    } else if (isAmong(word, wordsBeforeValues)) {
      level.clauseTakesNames = level.takesNames = false;
    } else if (isCode(piece) && isAmong(word, wordsBeforeNames)) {
      // EXTRACT(YEAR FROM {?a}) and IS DISTINCT FROM {?a}
      level.clauseTakesNames = level.takesNames = word != u"from" || (level.isQuery && last_ != u"distinct");
    }
  }

  void passSign(char16_t sign, const CommandPiece& piece) {
    Level& level = levels_.back();
    if (sign == u'(' || sign == u'[') {
      levels_.push_back(
          {.clauseTakesNames = level.takesNames,
           .takesNames = level.takesNames,
           .isBracketedName = sign == u'[' && openBrackets_ == 0 && !piece.mayBeInRemark && isNameNext()});
    } else if (sign == u')' || sign == u']') {
      if (levels_.size() > 1) levels_.pop_back();
    } else if (sign == u',') {
      level.takesNames = level.clauseTakesNames;
    } else if (sign == u';') {
      if (isCode(piece)) levels_.assign(1, {.isQuery = true});
    } else if (std::u16string_view(u"=<>!~").find(sign) != std::u16string_view::npos) {
      level.takesNames = false;
    }
    if (sign == u'[') ++openBrackets_;
    else if (sign == u']' && openBrackets_ > 0) --openBrackets_;
  }

  bool isNameNext() const {
    return last_ == u"." || (takeNames() && (last_ == u"," || last_ == u";" || isAmong(last_, wordsBeforeNames)));
  }

  std::vector<Level> levels_{{.isQuery = true}};
  std::u16string last_ = u";";  // the piece before
  std::size_t openBrackets_ = 0;
  bool runTexts_ = false;
};

// The references, so far without their places.
std::vector<ParameterReference> referencesIn(std::u16string_view command) {
  std::vector<ParameterReference> references;
  for (std::size_t begin = 0, end = 0;
       (begin = command.find(u"{?", end)) != command.npos && (end = command.find(u'}', begin)) != command.npos;)
    references.push_back({.text = command.substr(begin, end + 1 - begin), .place = Place::Unclear});
  return references;
}

// `before` and `behind` are the rest of the command.
void locate(ParameterReference& reference, const CommandPiece& piece, const Clauses& clauses, Backslashes ofDriver,
            std::u16string_view before, std::u16string_view behind) {
  reference.mayBeInBrackets = piece.mayBeInBrackets;
  reference.mayBeInRemark = piece.mayBeInRemark;
  if (piece.kind == Kind::Remark) {
    reference.place = Place::Aside;
  } else if (piece.kind == Kind::Word && !piece.text.starts_with(u'$')) {
    reference.place = piece.mayBeInBrackets && clauses.areInBracketedName() ? Place::Aside : Place::Code;
    // "sales.{?a}" and "{?a}.id" name something anywhere.
    reference.isForName = clauses.takeNames() || before.ends_with(u'.') || behind.starts_with(u'.');
  } else if (piece.kind == Kind::Quoted && !clauses.runTexts() &&
             (piece.backslashes == Backslashes::Plain || !EndsInEscape(before))) {
    reference.place = Place::Quoted;
    reference.quote = piece.text[0];
    reference.isPlainText = reference.quote == u'\'' && piece.backslashes == ofDriver;
  }
}

}  // namespace

std::vector<ParameterReference> findParameterReferences(std::u16string_view command, bool hasBackslashEscapes) {
  std::vector<ParameterReference> references = referencesIn(command);
  const auto beginOf = [&](const ParameterReference& reference) {
    return static_cast<std::size_t>(reference.text.data() - command.data());
  };
  // Each is read as a word of unknown letters, whatever is in its name.
  std::u16string masked(command);
  for (const ParameterReference& reference : references)
    std::fill_n(&masked[beginOf(reference)], reference.text.size(), u'\uFFFD');

  const Backslashes backslashes = hasBackslashEscapes ? Backslashes::Escape : Backslashes::Plain;
  Clauses clauses;
  auto next = references.begin();
  for (const CommandPiece& piece : SplitCommand(masked, backslashes)) {
    const auto end = static_cast<std::size_t>(piece.text.data() - masked.data()) + piece.text.size();
    for (; next != references.end() && beginOf(*next) < end; ++next)
      locate(*next, piece, clauses, backslashes, command.substr(0, beginOf(*next)),
             command.substr(beginOf(*next) + next->text.size()));
    clauses.pass(piece);
  }
  return references;
}

bool isNameCharacter(char16_t character) { return character == u'_' || u_isalnum(character); }

}  // namespace tv
