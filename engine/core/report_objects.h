#pragma once

#include <tvplatform/classes.h>

#include "core/errors.h"

namespace tv {

// A new object of the report engine's, of the class that implements the interface.
template <class Interface>
ComPtr<Interface> createReportObject() {
  ComPtr<Interface> object;
  ThrowIfFailed(CoCreateInstance(Interface::classId, nullptr, Interface::iid, object.putVoid()));
  return object;
}

}  // namespace tv
