#pragma once

namespace tv {

// One object for the life of the process. It is never destroyed, since other modules still use the
// platform from their own destructors when the process ends.
template <class T>
T& processWide() {
  static T& object = *new T;
  return object;
}

}  // namespace tv
