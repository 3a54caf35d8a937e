#pragma once

#include <type_traits>
#include <utility>

namespace tv {

// An object can be called in the middle of one of its own calls: a thread that waits for a driver runs what
// was posted to it, and sinks of events call back. Most calls may come then. One that would take away what
// the running call stands on, such as closing the object, is refused:
//
//   HRESULT MoveNext() { return method([&] { const RunningCall call(this); ... }); }
//   HRESULT Close() { return method([&] { RunningCall::refuseWithin(this); ... }); }
//
// Calls on other threads are no matter here.
class RunningCall {
 public:
  // Runs from here to the end of the scope.
  template <class T>
  explicit RunningCall(const T* object) : object_(addressOf(object)), outer_(std::exchange(innermost_, this)) {}
  ~RunningCall() { innermost_ = outer_; }
  RunningCall(const RunningCall&) = delete;
  RunningCall& operator=(const RunningCall&) = delete;

  // Whether this thread is in the middle of a call of one of the objects, which may be null.
  template <class... T>
  static bool isWithin(const T*... objects) {
    for (const RunningCall* call = innermost_; call; call = call->outer_)
      if (((objects && call->object_ == addressOf(objects)) || ...)) return true;
    return false;
  }
  // Whether it is in the middle of any such call.
  static bool isAny() { return innermost_; }
  // Throws QE_E_BUSY with its text if so.
  template <class... T>
  static void refuseWithin(const T*... objects) {
    if (innermost_ && isWithin(objects...)) refuse();  // mostly no call is running
  }

 private:
  // The same for each of an object's bases.
  template <class T>
  static const void* addressOf(const T* object) {
    if constexpr (std::is_polymorphic_v<T>) {
      return dynamic_cast<const void*>(object);
    } else {
      return object;
    }
  }
  [[noreturn]] static void refuse();

  static thread_local constinit const RunningCall* innermost_;

  const void* const object_;
  const RunningCall* const outer_;
};

}  // namespace tv
