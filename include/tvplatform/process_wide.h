#pragma once

namespace tv {

// One object of a module for the life of the process. It is never destroyed, since destructors of
// other modules and threads that still run may use it when the process ends.
template <class T>
T& processWide() {
  static T& object = *new T;
  return object;
}

}  // namespace tv
