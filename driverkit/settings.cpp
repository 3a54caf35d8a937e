/*
 * Looks a setting up in the registry, first for the user and then for the machine; the first
 * usable value wins.
 */
#include "driverkit/settings.h"

#include <tvplatform/registry.h>

namespace tv {

std::u16string ReadDatabaseRegistryValue(std::u16string_view basePath, std::u16string_view subkey,
                                         std::u16string_view name, std::size_t capacity) {
  if (basePath.empty()) return {};
  std::u16string key(basePath);
  if (!subkey.empty()) {
    if (!key.ends_with(u'\\') && !subkey.starts_with(u'\\')) key += u'\\';
    key += subkey;
  }
  for (const RegistryRoot root : {RegistryRoot::currentUser, RegistryRoot::localMachine}) {
    std::u16string value = readRegistryValue(root, key, name);
    // A user's value that is too long is passed over like an empty one, so the machine's counts.
    if (!value.empty() && value.size() < capacity) return value;
  }
  return {};
}

}  // namespace tv
