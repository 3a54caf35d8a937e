#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tv {

struct ConnectionStringPair {
  std::u16string key;
  std::u16string value;

  friend bool operator==(const ConnectionStringPair&, const ConnectionStringPair&) = default;
};

// Reads a line such as a=1;b="x;y" into its pairs, in their order; keys may repeat. A value in
// quotes is taken as it stands, up to the next quote or the end; all else is trimmed, but for the
// key of a quoted value. A part without "=" is a value with an empty key. Nothing is given for a
// quote that doesn't follow "=" at once.
std::optional<std::vector<ConnectionStringPair>> ParseConnectionString(std::u16string_view text);

}  // namespace tv
