#pragma once

#include <string_view>
#include <vector>

namespace tv {

// Where a command names a parameter: {?Region}. What stands around it decides which texts can't change the command.
struct ParameterReference {
  enum class Place {
    Code,
    Quoted,   // within the quotes of a text or a name
    Aside,    // in a remark, a name in brackets or a text between dollar signs
    Unclear,  // sources read the command differently
  };

  std::u16string_view text;  // with its braces
  Place place = Place::Code;
  char16_t quote = 0;        // around a quoted place
  bool isPlainText = false;  // quoted as the source's driver writes texts; others may read backslashes otherwise
  bool isForName = false;    // unquoted, where a table or column may be named; elsewhere a value is meant

  std::u16string_view name() const { return text.substr(2, text.size() - 3); }
};

// In their order, as views into the command. A source with backslash escapes reads '\'' as one text.
std::vector<ParameterReference> findParameterReferences(std::u16string_view command, bool hasBackslashEscapes);

// A letter of any script, a digit or an underscore.
bool isNameCharacter(char16_t character);

}  // namespace tv
