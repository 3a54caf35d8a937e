#pragma once

#include <span>

#include "module/class_factory.h"

namespace tv {

struct ClassEntry {
  GUID id;
  std::u16string_view programId;  // without its version
  std::u16string_view description;
  std::u16string_view threadingModel;
  ClassFactory factory;
};

// The classes that hosts create, in the order of their registration.
std::span<ClassEntry> classTable();

HRESULT getClassObject(std::span<ClassEntry> classes, const GUID& classId, const GUID& iid, void** factory);

}  // namespace tv
