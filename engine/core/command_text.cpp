#include "core/command_text.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <optional>

namespace tv {
namespace {

using Kind = CommandPiece::Kind;

bool isLetter(char16_t c) { return c == u'_' || (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z'); }
bool isLetterOrDigit(char16_t c) { return isLetter(c) || (c >= u'0' && c <= u'9'); }
bool isOfWord(char16_t c) { return isLetterOrDigit(c) || c == u'$' || c > 127; }

// What only some sources take for a name in brackets or for a remark is read as code. If no piece of that code reaches
// over the end of the name or remark, all sources agree again from there.
class Splitter {
 public:
  Splitter(std::u16string_view command, Backslashes backslashes) : command_(command), backslashes_(backslashes) {}

  std::vector<CommandPiece> split() {
    while (at_ < command_.size()) {
      if (command_[at_] <= u' ') {
        ++at_;
        continue;
      }
      auto piece = next();
      if (!piece || reachesOverAnEnd(piece->text)) piece = {.kind = Kind::Unclear, .text = rest()};
      piece->mayBeInBrackets = at_ < bracketsEnd_;
      piece->mayBeInRemark = at_ < remarkEnd_;
      pieces_.push_back(*piece);
      at_ += piece->text.size();
      hasCode_ = hasCode_ || piece->kind != Kind::Remark;
    }
    return std::move(pieces_);
  }

 private:
  // Nothing where sources may disagree.
  std::optional<CommandPiece> next() {
    const char16_t first = command_[at_];
    if (first == u'\'' || first == u'"' || first == u'`') return quoted(first);
    if (isOfWord(first)) return word();
    if (rest().starts_with(u"/*")) return blockRemark();
    if (first == u'#' || rest().starts_with(u"--") || rest().starts_with(u"//")) return lineRemark();
    if (first == u'[') passBracket();
    return piece(Kind::Sign, at_ + 1);
  }

  // Dollar signs may quote, as in $tag$it's$tag$, unless they are within a name or number a parameter.
  std::optional<CommandPiece> word() const {
    const auto text = rest().substr(0, std::ranges::find_if_not(rest(), isOfWord) - rest().begin());
    if (!isLetter(text[0]) && text.find(u'$', 1) != text.npos) return std::nullopt;
    return piece(Kind::Word, at_ + text.size());
  }

  std::optional<CommandPiece> quoted(char16_t quote) {
    if (quote == u'\'' && !passPrefix()) return std::nullopt;
    // Other quotes hold a text or a name, as the source is set up.
    const Backslashes backslashes =
        quote == u'\'' || backslashes_ == Backslashes::Plain ? backslashes_ : Backslashes::Unknown;
    std::size_t end = at_;
    while ((end = find({&quote, 1}, end + 1)) < command_.size()) {
      if (backslashes != Backslashes::Plain && EndsInEscape(command_.substr(0, end))) {
        if (backslashes == Backslashes::Unknown) return std::nullopt;
      } else if (++end == command_.size() || command_[end] != quote) {
        break;
      }
    }
    CommandPiece result = piece(Kind::Quoted, end);
    result.backslashes = backslashes;
    return result;
  }

  // What touches a text's first quote may give it rules of its own. False if its end can't be told then.
  bool passPrefix() {
    if (pieces_.empty() || at_ == 0 || command_[at_ - 1] <= u' ') return true;
    const std::u16string prefix = toLower(pieces_.back().text);
    // E'it\'s' and U&'\0041'. Their rules go on in the texts of further lines.
    if ((prefix == u"e" || prefix == u"&") && backslashes_ == Backslashes::Plain) backslashes_ = Backslashes::Unknown;
    if (pieces_.back().kind != Kind::Word) return true;
    // q'[it's]'
    return prefix != u"q" && prefix != u"nq" && isLetter(prefix[0]) && std::ranges::all_of(prefix, isLetterOrDigit);
  }

  // Some sources have remarks within remarks, and some run what is in /*! */ or /*M! */.
  std::optional<CommandPiece> blockRemark() const {
    const std::size_t end = find(u"*/", at_ + 2);
    const std::u16string_view content = command_.substr(at_ + 2, end + 1 - (at_ + 2));
    const auto firstSign = std::ranges::find_if_not(content, isOfWord);
    if (content.find(u"/*") != content.npos || (firstSign != content.end() && *firstSign == u'!')) return std::nullopt;
    return piece(Kind::Remark, end + 2);
  }

  // All sources know "--" with a blank behind it; before the first word, "--" and "# " can mean nothing else. Only
  // some sources end a remark at a carriage return.
  CommandPiece lineRemark() {
    if (remarkEnd_ <= at_) remarkEnd_ = find(u"\n", at_);
    const bool isForAll = rest().starts_with(u"--") ? !hasCode_ || rest().size() == 2 || rest()[2] <= u' '
                                                    : !hasCode_ && rest().starts_with(u"# ");
    return isForAll ? piece(Kind::Remark, command_.find_first_of(u"\r\n", at_)) : piece(Kind::Sign, at_ + 1);
  }

  // For some sources "]]" doesn't end the name.
  void passBracket() {
    if (at_ < bracketsEnd_) return;
    bracketsEnd_ = find(u"]", at_);
    while (command_.substr(bracketsEnd_).starts_with(u"]]")) bracketsEnd_ = find(u"]", bracketsEnd_ + 2);
  }

  bool reachesOverAnEnd(std::u16string_view text) const {
    return (at_ < bracketsEnd_ && text.size() > 1 && text.find(u']') != text.npos) ||
           (at_ < remarkEnd_ && text.find_first_of(u"\r\n") != text.npos);
  }

  CommandPiece piece(Kind kind, std::size_t end) const { return {.kind = kind, .text = rest().substr(0, end - at_)}; }
  std::u16string_view rest() const { return command_.substr(at_); }
  // The command's end, if it isn't there.
  std::size_t find(std::u16string_view text, std::size_t from) const {
    return std::min(command_.find(text, from), command_.size());
  }

  const std::u16string_view command_;
  Backslashes backslashes_;
  std::vector<CommandPiece> pieces_;
  std::size_t at_ = 0;
  std::size_t bracketsEnd_ = 0;  // of the last name in brackets, for the source that reads it furthest
  std::size_t remarkEnd_ = 0;    // likewise of the last remark that ends with its line
  bool hasCode_ = false;
};

}  // namespace

bool IsCommand(std::u16string_view text) { return !trim(text).empty(); }

std::vector<CommandPiece> SplitCommand(std::u16string_view command, Backslashes backslashes) {
  return Splitter(command, backslashes).split();
}

bool CallsOnly(std::span<const CommandPiece> pieces, const std::function<bool(std::u16string_view)>& isKnown) {
  bool mayBeFunction = false;  // what stands before the next piece
  bool isQualified = false;    // which makes any word a name
  for (const CommandPiece& piece : pieces) {
    if (piece.kind == Kind::Remark) continue;
    if (piece.text == u"(" && mayBeFunction) return false;
    const bool isName = piece.kind == Kind::Word ? isQualified || !isKnown(piece.text)
                                                 : piece.kind == Kind::Quoted || piece.text == u"]";
    mayBeFunction = isName || (piece.mayBeInRemark && mayBeFunction);
    isQualified = piece.text == u".";
  }
  return true;
}

bool EndsInEscape(std::u16string_view text) { return (text.size() - (text.find_last_not_of(u'\\') + 1)) % 2 != 0; }

}  // namespace tv
