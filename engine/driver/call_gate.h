#pragma once

#include <condition_variable>
#include <mutex>

namespace tv {

// Lets a limited number of calls run at the same time; the others wait.
class CallGate {
 public:
  static constexpr int maximumCalls = 20;

  // Holds a place for the time of a scope.
  class Place {
   public:
    explicit Place(CallGate& gate) : gate_(gate) { gate_.enter(); }
    ~Place() { gate_.leave(); }
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;

   private:
    CallGate& gate_;
  };

 private:
  void enter() {
    std::unique_lock lock(mutex_);
    mayEnter_.wait(lock, [this] { return calls_ < maximumCalls; });
    ++calls_;
  }
  void leave() {
    {
      const std::lock_guard lock(mutex_);
      --calls_;
    }
    mayEnter_.notify_one();
  }

  std::mutex mutex_;
  std::condition_variable mayEnter_;
  int calls_ = 0;
};

}  // namespace tv
