#pragma once

#include <string_view>

namespace tv {

// Whether a command is known to change nothing, so that it may run again for the same rows. False for what calls
// functions that aren't of the standard. Remarks and quoted texts don't count, where all sources take them for such.
bool IsReadOnlyCommand(std::u16string_view command);

}  // namespace tv
