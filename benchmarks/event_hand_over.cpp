// A round trip between two threads: over events, and over a plain condition variable.

#include <benchmark/benchmark.h>
#include <tvplatform/thread.h>

#include <condition_variable>
#include <mutex>
#include <thread>

namespace {

// Stays set until reset is called, so a set that comes before the wait isn't lost.
class ConditionEvent {
 public:
  void set() {
    {
      const std::lock_guard lock(mutex_);
      isSet_ = true;
    }
    // Notifies after the unlock, so the woken thread needn't wait for the mutex.
    changed_.notify_one();
  }
  void reset() {
    const std::lock_guard lock(mutex_);
    isSet_ = false;
  }
  void wait() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return isSet_; });
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  bool isSet_ = false;
};

template <class Event>
void roundTrip(benchmark::State& state) {
  Event request;
  Event answer;
  bool stop = false;
  std::thread server([&] {
    for (;;) {
      request.wait();
      // Reset before the answer: done later, it could wipe out the next request.
      request.reset();
      if (stop) return;
      answer.set();
    }
  });
  for (auto _ : state) {
    request.set();
    answer.wait();
    answer.reset();
  }
  // A plain bool will do: it is written before the request is set and read after the wait for it
  // has returned.
  stop = true;
  request.set();
  server.join();
}

BENCHMARK(roundTrip<ConditionEvent>)->UseRealTime();
BENCHMARK(roundTrip<tv::Event>)->UseRealTime();

}  // namespace
