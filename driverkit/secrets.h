#pragma once

#include <string>
#include <string_view>
#include <vector>

// What is secret about a named value, such as a logon property. Whatever shows or stores one asks here.
namespace tv {

// A name that ends in "password" or "pwd", in any letter case: all of its value is secret.
bool isSecretName(std::u16string_view name);

struct SplitValue {
  std::u16string shown;
  std::vector<std::u16string> secrets;
};

// A value may be a list of named values itself: DSN=d;PWD={a;b}, or for PostgreSQL's "pqopt" sslpassword='a b' port=1.
// Its entries with secret names are taken out, and the others stay as they are. From a secret whose end can't be told,
// all the rest is taken out. A PostgreSQL URI loses its password.
SplitValue splitOffSecrets(std::u16string_view name, std::u16string_view value);

inline std::u16string withoutSecrets(std::u16string_view name, std::u16string_view value) {
  return splitOffSecrets(name, value).shown;
}

}  // namespace tv
