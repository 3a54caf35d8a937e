#pragma once

#include <tvplatform/text.h>

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "driver/driver_thread.h"

namespace tv {

// The driver threads of the process, from the start of the first session to the end of the last one.
// Without them, drivers are called on the threads of their callers.
class DriverThreadPool {
 public:
  static DriverThreadPool& instance();

  void start();
  // Stops every thread and waits for its end.
  void stop();

  // These give null while the pool is stopped. A driver that is not thread-safe has one thread in the
  // whole process, whatever the letter case of its name.
  std::shared_ptr<DriverThread> getThread(std::u16string_view dllName);
  // A thread that ends with its only user.
  std::shared_ptr<DriverThread> makeOwnThread();

 private:
  std::mutex mutex_;
  bool isRunning_ = false;
  std::map<std::u16string, std::shared_ptr<DriverThread>, LessNoCase> threads_;
  std::vector<std::weak_ptr<DriverThread>> ownThreads_;
};

}  // namespace tv
