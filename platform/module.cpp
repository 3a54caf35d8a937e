/*
 * Loads shared libraries, finds their exports and tells which file an address belongs to. The
 * dynamic linker's link_map serves as a module's identity: findExport compares the handle's with
 * that of the address found, and modulePath reads the file's name from it.
 */
#include <dlfcn.h>
#include <link.h>
#include <tvplatform/files.h>
#include <tvplatform/module.h>
#include <tvplatform/text.h>

namespace tv {
namespace {

namespace fs = std::filesystem;

const link_map* moduleOf(const void* address) {
  Dl_info symbol;
  void* module = nullptr;
  return dladdr1(address, &symbol, &module, RTLD_DL_LINKMAP) ? static_cast<const link_map*>(module) : nullptr;
}

}  // namespace

ModuleHandle loadModule(std::u16string_view path) {
  if (path.empty()) return nullptr;  // would give the executable
  std::string file = toUtf8(path);
  // A bare name is left to dlopen's own search; a path is resolved and made absolute first.
  if (path.find_first_of(u"\\/") != path.npos) {
    std::error_code error;
    file = fs::absolute(toNativePath(path), error).native();
  }
  return dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
}

void unloadModule(ModuleHandle module) {
  if (module) dlclose(module);
}

void* findExport(ModuleHandle module, const char* name) {
  const link_map* own = nullptr;
  if (!module || dlinfo(module, RTLD_DI_LINKMAP, &own) != 0) return nullptr;
  // The look-up goes on into the module's dependencies.
  void* address = dlsym(module, name);
  return address && moduleOf(address) == own ? address : nullptr;
}

std::u16string modulePath(const void* address) {
  const link_map* module = address ? moduleOf(address) : nullptr;
  if (address && !module) return {};
  std::error_code error;
  // The executable's entry has an empty name, so its path comes from /proc. A null address asks
  // for the executable too.
  const bool isExecutable = !module || !*module->l_name;
  const fs::path file = isExecutable ? fs::read_symlink("/proc/self/exe", error) : fs::absolute(module->l_name, error);
  return fromUtf8(file.native());
}

}  // namespace tv
