#include "module/class_table.h"

#include <algorithm>
#include <array>

namespace tv {
namespace {

constinit std::array<ClassEntry, 0> classes{};

}  // namespace

std::span<ClassEntry> classTable() { return classes; }

HRESULT getClassObject(std::span<ClassEntry> classes, const GUID& classId, const GUID& iid, void** factory) {
  if (!factory) return E_POINTER;
  *factory = nullptr;
  const auto found = std::ranges::find(classes, classId, &ClassEntry::id);
  return found == classes.end() ? CLASS_E_CLASSNOTAVAILABLE : found->factory.QueryInterface(iid, factory);
}

}  // namespace tv
