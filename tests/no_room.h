#pragma once

#include <sys/resource.h>

#include <csignal>

namespace tv {

// While it lives, no file of this process grows.
class NoRoom {
 public:
  NoRoom() {
    getrlimit(RLIMIT_FSIZE, &usual_);
    const rlimit none{0, usual_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &none);
  }
  ~NoRoom() {
    setrlimit(RLIMIT_FSIZE, &usual_);
    std::signal(SIGXFSZ, handler_);
  }

 private:
  rlimit usual_{};
  const sighandler_t handler_ = std::signal(SIGXFSZ, SIG_IGN);
};

}  // namespace tv
