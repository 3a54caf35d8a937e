/*
 * Hands out driver threads while it is running: one shared by all who name the same driver, or a
 * new one for a single user. One mutex guards the running state and both collections.
 */
#include "driver/driver_thread_pool.h"

#include <tvplatform/process_wide.h>

#include <utility>

namespace tv {

DriverThreadPool& DriverThreadPool::instance() { return processWide<DriverThreadPool>(); }

void DriverThreadPool::start() {
  const std::lock_guard lock(mutex_);
  isRunning_ = true;
}

void DriverThreadPool::stop() {
  std::vector<std::shared_ptr<DriverThread>> threads;
  {
    // Held only while the threads are collected. A function still running on one of them may ask
    // the pool for a thread, and would block the join below if the lock were kept.
    const std::lock_guard lock(mutex_);
    isRunning_ = false;
    for (const auto& [name, thread] : threads_) threads.push_back(thread);
    for (const auto& own : ownThreads_) {
      if (auto thread = own.lock()) threads.push_back(std::move(thread));
    }
    threads_.clear();
    ownThreads_.clear();
  }
  // All are told to stop before the first join, so that they finish side by side.
  for (const auto& thread : threads) thread->stop();
  for (const auto& thread : threads) thread->join();
}

std::shared_ptr<DriverThread> DriverThreadPool::getThread(std::u16string_view dllName) {
  const std::lock_guard lock(mutex_);
  if (!isRunning_) return nullptr;
  const auto found = threads_.find(dllName);
  if (found != threads_.end()) return found->second;
  return threads_.emplace(dllName, std::make_shared<DriverThread>()).first->second;
}

std::shared_ptr<DriverThread> DriverThreadPool::makeOwnThread() {
  const std::lock_guard lock(mutex_);
  if (!isRunning_) return nullptr;
  std::erase_if(ownThreads_, [](const auto& thread) { return thread.expired(); });
  const auto thread = std::make_shared<DriverThread>();
  ownThreads_.push_back(thread);
  return thread;
}

}  // namespace tv
