#pragma once

#include <tvplatform/result.h>

#include <atomic>
#include <cstdint>
#include <functional>

namespace tv {

// The calling thread's number: never 0, unique among the threads alive.
TVPLATFORM_API std::uint32_t currentThreadId();

// Has a thread run a function the next time it waits for an Event or calls runPosted. False when
// the thread has neither waited nor called runPosted yet, or has ended. The function must not throw;
// it is dropped when the thread ends before.
TVPLATFORM_API bool postToThread(std::uint32_t threadId, std::function<void()> function);
// Runs what was posted to the calling thread; gives how many functions ran.
TVPLATFORM_API std::size_t runPosted();

// Stays set until reset. A thread that waits runs the functions posted to it meanwhile, and its
// wait ends only when the event is set. The waiter may destroy the event as soon as its wait ends.
class TVPLATFORM_API Event {
 public:
  Event() = default;
  Event(const Event&) = delete;
  Event& operator=(const Event&) = delete;

  void set();
  void reset();
  bool isSet() const;
  void wait() noexcept;

 private:
  struct Waiter;
  std::atomic<Waiter*> waiters_{nullptr};
};

}  // namespace tv

// An apartment is only counted here: S_OK for the first call of a thread, S_FALSE for later ones.
TVPLATFORM_API HRESULT CoInitialize(void* reserved);
TVPLATFORM_API void CoUninitialize();
