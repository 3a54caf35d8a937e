#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <thread>

namespace tv {

// Passes on what a client and the server on a port of this machine send each other, until the server has sent so many
// bytes. Then the connection breaks.
class Relay {
 public:
  explicit Relay(std::uint16_t serverPort, std::size_t bytesFromServer = std::numeric_limits<std::size_t>::max());
  ~Relay();
  Relay(const Relay&) = delete;

  std::uint16_t port() const { return port_; }
  // From now on, what the client sends arrives so much later.
  void delay(std::chrono::milliseconds time) { delay_ = time; }

 private:
  void passOn(std::uint16_t serverPort, std::size_t bytesFromServer) const;

  int listener_ = -1;
  std::uint16_t port_ = 0;
  std::atomic<std::chrono::milliseconds> delay_{};
  std::thread thread_;
};

}  // namespace tv
