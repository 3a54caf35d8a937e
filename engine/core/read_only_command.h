#pragma once

#include <string_view>

namespace tv {

// Whether a command is known to change nothing, so that it may run again for the same rows. False for what calls
// functions that aren't of the standard.
bool IsReadOnlyCommand(std::u16string_view command);

}  // namespace tv
