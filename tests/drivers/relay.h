#pragma once

#include <cstddef>
#include <cstdint>
#include <thread>

namespace tv {

// Passes on what a client and the server on a port of this machine send each other, until the server has sent so many
// bytes. Then the connection breaks.
class Relay {
 public:
  Relay(std::uint16_t serverPort, std::size_t bytesFromServer);
  ~Relay();
  Relay(const Relay&) = delete;

  std::uint16_t port() const { return port_; }

 private:
  void passOn(std::uint16_t serverPort, std::size_t bytesFromServer) const;

  int listener_ = -1;
  std::uint16_t port_ = 0;
  std::thread thread_;
};

}  // namespace tv
