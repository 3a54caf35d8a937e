#pragma once

#include "module/class_table.h"

// Tells the system's registry which module holds a class, so that hosts find it by name or id.
namespace tv {

// Stops at the first failure.
HRESULT registerClasses(std::span<const ClassEntry> classes, std::u16string_view modulePath);
// Removes what it can and gives the first failure.
HRESULT unregisterClasses(std::span<const ClassEntry> classes);

}  // namespace tv
