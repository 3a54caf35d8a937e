#pragma once

#include <tvplatform/result.h>

#include <string>
#include <string_view>

// Modules loaded at run time. A module's symbols stay its own, so that two drivers may export the
// same names.
namespace tv {

using ModuleHandle = void*;

// By path, or by bare name in the system's search order; null when it can't be loaded.
TVPLATFORM_API ModuleHandle loadModule(std::u16string_view path);
TVPLATFORM_API void unloadModule(ModuleHandle module);
// Only what the module itself exports; null when it doesn't.
TVPLATFORM_API void* findExport(ModuleHandle module, const char* name);

// The file of the module that holds an address, or of the executable for null; empty when unknown.
TVPLATFORM_API std::u16string modulePath(const void* address);

}  // namespace tv
