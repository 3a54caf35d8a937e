/*
 * Fills numbered placeholders in message texts and tests prefixes with or without regard to case.
 */
#include "core/texts.h"

#include <tvplatform/text.h>

#include "core/logging.h"

namespace tv {

void SubstituteMessageArguments(std::u16string& text, std::span<const std::u16string> arguments) {
  // From the last one on, so that %1 isn't found in %10.
  for (std::size_t number = arguments.size(); number > 0; --number) {
    const std::u16string placeholder = u'%' + toText(static_cast<std::int64_t>(number));
    const std::size_t position = text.find(placeholder);
    // A text may lack a placeholder if the argument for it is empty.
    TV_ASSERT(position != text.npos || arguments[number - 1].empty());
    if (position != text.npos) text.replace(position, placeholder.size(), arguments[number - 1]);
  }
}

bool HasPrefix(std::u16string_view text, std::u16string_view prefix, bool isCaseSensitive) {
  if (isCaseSensitive) return text.starts_with(prefix);
  // Cuts the text to the prefix's length, so "SELECT a" matches "select" by its first six
  // characters.
  return text.size() >= prefix.size() && equalNoCase(text.substr(0, prefix.size()), prefix);
}

}  // namespace tv
