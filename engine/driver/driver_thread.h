#pragma once

#include <tvplatform/thread.h>

#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace tv {

// A thread that drivers are called on: one call at a time, in the order in which they were posted.
// Between calls it reads records ahead.
class DriverThread {
 public:
  // Reads ahead for one rowset, for a moment at each step.
  class Reader {
   public:
    virtual ~Reader() = default;

   private:
    friend DriverThread;
    // False when there is nothing to read, or no room for it, until the next wake().
    virtual bool readNext() noexcept = 0;
    // The thread ends and will read no more.
    virtual void abandon() noexcept = 0;

    const void* caller_ = nullptr;
    bool mayRead_ = false;
  };

  DriverThread();
  ~DriverThread();
  DriverThread(const DriverThread&) = delete;
  DriverThread& operator=(const DriverThread&) = delete;

  bool isCurrent() const { return current_ == this; }

  enum class Outcome {
    HasRun,
    Stopped,    // before the function's turn: the thread has ended, and touches nothing any more
    Withdrawn,  // by another thread
  };
  // Runs a function on the thread and waits for it; what it throws comes back.
  Outcome run(const void* caller, const std::function<void()>& function, bool mayBeWithdrawn = false);
  // False at once, too, while a call of the same caller is waiting or running.
  bool runUnlessBusy(const void* caller, const std::function<void()>& function);
  // Takes back the caller's functions that wait for their turn and can be withdrawn. Whether there were some, and none
  // of the caller's is running.
  bool withdraw(const void* caller);

  // Reads from the first wake() on. False when the thread has been stopped.
  bool add(Reader& reader, const void* caller);
  // When it returns, the thread has left the reader.
  void remove(Reader& reader);
  void wake(Reader& reader);

  // Ends the thread after its current step. Functions that still wait for their turn don't run.
  void stop();
  void join();

 private:
  struct Request;

  bool post(Request& request, bool unlessBusy);
  void serve();
  void runNextRequest(std::unique_lock<std::mutex>& lock);
  bool readAhead(std::unique_lock<std::mutex>& lock);

  static thread_local const DriverThread* current_;

  // Guards what follows, the requests and the private members of the readers.
  std::mutex mutex_;
  std::condition_variable wake_;
  std::deque<Request*> requests_;  // on the stacks of their callers
  std::vector<Reader*> readers_;   // those that waited longest come first; removed only by the thread
  const void* busyFor_ = nullptr;
  bool isStopping_ = false;

  Event ended_;
  std::thread thread_;  // uses all the others
};

}  // namespace tv
