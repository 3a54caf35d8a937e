#pragma once

#include <string>
#include <string_view>

namespace tv {

// The settings below this key are, with the subkey before each:
//   Database\InvalidAliasCharList                       the characters that no alias may have
//   Database\NumberOfYearToShift                        is added to the years of dates from drivers
//   Database\QueryEngine\AllAtOnce_BackwardCompatible   "1": a single row of a parallel join repeats
//   QueryEngine\StoredPasswordKey                       deciphers the passwords that a repository keeps
//   QueryEngine\StreamEncryptionKey                     enciphers saved data
inline constexpr std::u16string_view settingsKey = u"Software\\Orvella\\10.2\\Tavrin Reports";

// A setting of the user or, when that is empty, of the machine. One of `capacity` or more characters
// counts as absent, which is an empty text.
std::u16string ReadDatabaseRegistryValue(std::u16string_view basePath, std::u16string_view subkey,
                                         std::u16string_view name, std::size_t capacity);

}  // namespace tv
