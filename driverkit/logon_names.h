#pragma once

#include <string_view>

namespace tv {

// What ODBC calls the logon property of this name: hosts write "User ID", "UserName" or "UID" for one thing. Other
// names stay as they are.
std::u16string_view logonKeyword(std::u16string_view name);

// Whether it holds the user's password. What is kept secret is more: see driverkit/secrets.h.
bool isPasswordName(std::u16string_view name);

// The keyword of a text that holds a logon of its own.
inline constexpr std::u16string_view wholeLogon = u"Connection String";

}  // namespace tv
