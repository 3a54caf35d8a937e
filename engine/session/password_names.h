#pragma once

#include <tvplatform/text.h>

#include <algorithm>

namespace tv {

// Logon properties that name the user.
inline constexpr std::u16string_view userNames[] = {u"UserId", u"User Id", u"UID", u"User", u"UserName"};

// Those that hold the user's password, and are marked as such when they are first used. What is kept secret is more:
// see driverkit/secrets.h.
inline constexpr std::u16string_view passwordNames[] = {u"Password", u"PWD", u"Session Password"};

inline bool isPasswordName(std::u16string_view name) {
  return std::ranges::any_of(passwordNames, [&](std::u16string_view known) { return equalNoCase(known, name); });
}

}  // namespace tv
