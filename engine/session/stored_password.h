#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tv {

// The password that a report engine keeps in a connection's description, in plain text; nothing when it can't be
// deciphered. It is kept in base64: 12 random bytes, the UTF-8 text enciphered by AES-128-GCM, and the tag of 16
// bytes. The key has 32 hexadecimal digits and is the registry value "StoredPasswordKey"; there is no built-in one.
std::optional<std::u16string> decipherStoredPassword(std::u16string_view stored);

}  // namespace tv
