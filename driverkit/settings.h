#pragma once

#include <string>
#include <string_view>

namespace tv {

inline constexpr std::u16string_view settingsKey = u"Software\\Orvella\\10.2\\Tavrin Reports";

// A setting of the user or, when that is empty, of the machine. One of `capacity` or more characters
// counts as absent, which is an empty text.
std::u16string ReadDatabaseRegistryValue(std::u16string_view basePath, std::u16string_view subkey,
                                         std::u16string_view name, std::size_t capacity);

}  // namespace tv
