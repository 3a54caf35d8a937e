#pragma once

#include <functional>
#include <span>
#include <string_view>
#include <vector>

namespace tv {

// Blanks alone are no command.
bool IsCommand(std::u16string_view text);

// What a backslash does within '...'.
enum class Backslashes { Plain, Escape, Unknown };

struct CommandPiece {
  enum class Kind {
    Word,
    Sign,     // any other character but a blank
    Quoted,   // a text or a name, with its quotes
    Remark,   // for every source
    Unclear,  // all the rest, from where sources may disagree on what is code
  };

  Kind kind;
  std::u16string_view text;
  Backslashes backslashes = Backslashes::Plain;  // within its quotes
  // The piece is what its kind says for some sources, and for others part of
  bool mayBeInBrackets = false;  // a [name], which "]" would end,
  bool mayBeInRemark = false;    // or of a remark, which a line end would.
};

// The pieces in their order, as views into the command. They reach as far as every dialect of SQL is known to be back
// in code behind each of them; what remains is one unclear piece.
std::vector<CommandPiece> SplitCommand(std::u16string_view command, Backslashes backslashes);

// Whether only known words stand before a parenthesis: functions, types and words of the language, in lower case like
// the pieces.
bool CallsOnly(std::span<const CommandPiece> pieces, const std::function<bool(std::u16string_view)>& isKnown);

// Whether an odd number of backslashes stands at the end of the text.
bool EndsInEscape(std::u16string_view text);

}  // namespace tv
