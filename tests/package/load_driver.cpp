/*
 * Loads the engine and the driver, and exits with 1 unless the exports are found, the engine
 * agrees to be unloaded and the driver names its type as Outside.
 */
#include <tvplatform/module.h>
#include <tvqe/driver_api.h>

#include <iostream>
#include <string_view>

template <class Function>
Function* find(const char16_t* module, const char* name) {
  const auto function = reinterpret_cast<Function*>(tv::findExport(tv::loadModule(module), name));
  if (!function) std::cerr << "missing: " << name << '\n';
  return function;
}

int main() {
  const auto canUnload = find<HRESULT()>(ENGINE, "DllCanUnloadNow");
  const auto fetchType = find<decltype(DbFetchDatabaseType)>(DRIVER, "DbFetchDatabaseType");
  const auto freeString = find<decltype(DbFreeString)>(DRIVER, "DbFreeString");
  // The null checks come first because the last condition already calls canUnload.
  if (!canUnload || !fetchType || !freeString || canUnload() != S_OK) return 1;

  char16_t* type = nullptr;
  if (fetchType(u"en-US", &type, nullptr) != DbErr_NoError || std::u16string_view(type) != u"Outside") return 1;
  // The driver allocated the text, so its own export frees it.
  freeString(type);
}
