#include "driver/driver_thread.h"

#include <algorithm>
#include <utility>

namespace tv {

struct DriverThread::Request {
  const void* const caller;
  const std::function<void()>& function;
  const bool mayBeWithdrawn = false;
  Outcome outcome = Outcome::Stopped;
  std::exception_ptr exception{};
  Event done{};

  Outcome wait() {
    done.wait();
    if (exception) std::rethrow_exception(exception);
    return outcome;
  }
};

thread_local const DriverThread* DriverThread::current_ = nullptr;

DriverThread::DriverThread() : thread_([this] { serve(); }) {}

DriverThread::~DriverThread() {
  stop();
  join();
}

DriverThread::Outcome DriverThread::run(const void* caller, const std::function<void()>& function,
                                        bool mayBeWithdrawn) {
  if (isCurrent()) {
    function();
    return Outcome::HasRun;
  }
  Request request{caller, function, mayBeWithdrawn};
  if (!post(request, false)) {
    ended_.wait();
    return Outcome::Stopped;
  }
  return request.wait();
}

bool DriverThread::runUnlessBusy(const void* caller, const std::function<void()>& function) {
  Request request{caller, function};
  return post(request, true) && request.wait() == Outcome::HasRun;
}

bool DriverThread::withdraw(const void* caller) {
  const std::lock_guard lock(mutex_);
  const std::size_t withdrawn = std::erase_if(requests_, [=](Request* request) {
    if (request->caller != caller || !request->mayBeWithdrawn) return false;
    request->outcome = Outcome::Withdrawn;
    request->done.set();  // from here on the request may be gone
    return true;
  });
  return withdrawn > 0 && busyFor_ != caller;
}

bool DriverThread::post(Request& request, bool unlessBusy) {
  const auto isSameCaller = [&](const Request* other) { return other->caller == request.caller; };
  {
    const std::lock_guard lock(mutex_);
    if (isStopping_) return false;
    if (unlessBusy && (busyFor_ == request.caller || std::ranges::any_of(requests_, isSameCaller))) return false;
    requests_.push_back(&request);
  }
  wake_.notify_one();
  return true;
}

bool DriverThread::add(Reader& reader, const void* caller) {
  {
    const std::lock_guard lock(mutex_);
    if (isStopping_) return false;
    reader.caller_ = caller;
    readers_.push_back(&reader);
  }
  return true;
}

void DriverThread::remove(Reader& reader) {
  run(nullptr, [&] {
    const std::lock_guard lock(mutex_);
    std::erase(readers_, &reader);
  });
}

void DriverThread::wake(Reader& reader) {
  {
    const std::lock_guard lock(mutex_);
    reader.mayRead_ = true;
  }
  wake_.notify_one();
}

void DriverThread::stop() {
  {
    const std::lock_guard lock(mutex_);
    isStopping_ = true;
  }
  wake_.notify_one();
}

void DriverThread::join() {
  if (thread_.joinable()) thread_.join();
}

void DriverThread::serve() {
  current_ = this;
  CoInitialize(nullptr);
  std::unique_lock lock(mutex_);
  while (!isStopping_) {
    // Requests go first, but those that come meanwhile can't keep the readers from getting on.
    const std::size_t requests = requests_.size();
    // Some may be withdrawn meanwhile.
    for (std::size_t i = 0; i < requests && !requests_.empty() && !isStopping_; ++i) runNextRequest(lock);
    if (isStopping_) break;
    // The lock was held since the queue was found empty, unless something was done.
    if (!readAhead(lock) && requests == 0) wake_.wait(lock);
  }
  const auto unanswered = std::exchange(requests_, {});  // out of reach of withdraw()
  lock.unlock();
  // Nothing is added any more.
  for (Reader* reader : readers_) reader->abandon();
  CoUninitialize();
  for (Request* request : unanswered) request->done.set();
  ended_.set();
}

void DriverThread::runNextRequest(std::unique_lock<std::mutex>& lock) {
  Request& request = *requests_.front();
  requests_.pop_front();
  busyFor_ = request.caller;
  lock.unlock();
  try {
    request.function();
  } catch (...) {
    request.exception = std::current_exception();
  }
  request.outcome = Outcome::HasRun;
  lock.lock();
  busyFor_ = nullptr;  // before the caller goes on, who would find the thread still busy with him
  request.done.set();  // from here on the request may be gone
}

bool DriverThread::readAhead(std::unique_lock<std::mutex>& lock) {
  const auto next = std::ranges::find_if(readers_, &Reader::mayRead_);
  if (next == readers_.end()) return false;
  Reader& reader = **next;
  std::rotate(next, next + 1, readers_.end());
  busyFor_ = reader.caller_;
  reader.mayRead_ = false;  // first, so that no wake() during the step is lost
  lock.unlock();
  const bool mayGoOn = reader.readNext();
  lock.lock();
  reader.mayRead_ |= mayGoOn;
  busyFor_ = nullptr;
  return true;
}

}  // namespace tv
