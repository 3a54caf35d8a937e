#pragma once

#include <string_view>
#include <vector>

namespace tv {

// Where a command names a parameter: {?Region}. What stands around it decides which texts can't change the command.
struct ParameterReference {
  enum class Place {
    Code,
    Quoted,   // within the quotes of a text or a name
    Aside,    // in a remark or a name in brackets
    Unclear,  // not known to be one of these for every source
  };

  std::u16string_view text;  // with its braces
  Place place = Place::Code;
  char16_t quote = 0;        // around a quoted place
  bool isPlainText = false;  // quoted as the source's driver writes texts; others may read backslashes otherwise
  bool isForName = false;    // unquoted, where a table or column may be named; elsewhere a value is meant
  // For some sources the place is within a name in brackets, or within a remark up to the end of its line.
  bool mayBeInBrackets = false;
  bool mayBeInRemark = false;

  std::u16string_view name() const { return text.substr(2, text.size() - 3); }
};

// In their order, as views into the command. A source with backslash escapes reads '\'' as one text.
std::vector<ParameterReference> findParameterReferences(std::u16string_view command, bool hasBackslashEscapes);

// A letter of any script, a digit or an underscore.
bool isNameCharacter(char16_t character);

}  // namespace tv
