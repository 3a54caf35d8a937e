#pragma once

#include <tvplatform/result.h>

#include <filesystem>
#include <span>
#include <string>
#include <string_view>

// Settings and class registrations: named texts under keys, in three roots. Keys are separated by
// backslashes; keys and names are found without regard to case.
namespace tv {

enum class RegistryRoot { classes, currentUser, localMachine };

// Empty when the key or the value is missing. The name "" is the key's default value.
TVPLATFORM_API std::u16string readRegistryValue(RegistryRoot root, std::u16string_view key, std::u16string_view name);
TVPLATFORM_API bool registryKeyExists(RegistryRoot root, std::u16string_view key);
TVPLATFORM_API HRESULT writeRegistryValue(RegistryRoot root, std::u16string_view key, std::u16string_view name,
                                          std::u16string_view value);
// With everything below it; S_OK also when it is not there.
TVPLATFORM_API HRESULT removeRegistryKey(RegistryRoot root, std::u16string_view key);

struct RegistryValue {
  std::u16string key;
  std::u16string_view name;
  std::u16string_view value;
};
// Removes the key and writes the values, which may belong to any keys of the root. Other processes see either all that
// was there before or all that is there now.
TVPLATFORM_API HRESULT replaceRegistryKey(RegistryRoot root, std::u16string_view key,
                                          std::span<const RegistryValue> values);

// The directories in which the roots are kept from now on. Without this call they are those of the environment
// variables TVPLATFORM_USER_STORE and TVPLATFORM_MACHINE_STORE, or else the system's places for settings.
TVPLATFORM_API void useRegistryStore(std::filesystem::path userDirectory, std::filesystem::path machineDirectory);

}  // namespace tv
