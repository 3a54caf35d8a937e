/*
 * Stands between one client and a server on the loopback address. The constructor listens on a
 * port of its own and starts a thread, which accepts one connection, opens another to the server
 * and copies bytes both ways. It ends when the server's bytes are used up, a side closes or the
 * destructor shuts the listener down.
 */
#include "relay.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>

namespace tv {
namespace {

sockaddr_in addressOf(std::uint16_t port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

int newSocket() { return socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0); }

}  // namespace

Relay::Relay(std::uint16_t serverPort, std::size_t bytesFromServer) : listener_(newSocket()) {
  // Port 0 lets the system choose a free one, which getsockname then reports.
  sockaddr_in address = addressOf(0);
  socklen_t size = sizeof address;
  bind(listener_, reinterpret_cast<const sockaddr*>(&address), size);
  listen(listener_, 1);
  getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
  port_ = ntohs(address.sin_port);
  thread_ = std::thread([=, this] { passOn(serverPort, bytesFromServer); });
}

Relay::~Relay() {
  // Wakes the thread from accept or poll, so join can return. The descriptor is closed after that,
  // as the thread still uses it.
  shutdown(listener_, SHUT_RDWR);
  thread_.join();
  close(listener_);
}

void Relay::passOn(std::uint16_t serverPort, std::size_t bytesFromServer) const {
  const int client = accept(listener_, nullptr, nullptr);
  const int server = newSocket();
  const sockaddr_in address = addressOf(serverPort);
  bool goesOn = connect(server, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  std::array<char, 65536> bytes;
  while (goesOn && bytesFromServer > 0) {
    std::array<pollfd, 3> sockets{{{client, POLLIN, 0}, {server, POLLIN, 0}, {listener_, 0, 0}}};
    poll(sockets.data(), sockets.size(), -1);
    if (sockets[2].revents) break;  // the test is over
    const bool isFromServer = sockets[1].revents;
    // Reads no more from the server than may still pass: with 100 bytes left, at most 100.
    const ssize_t count = recv(isFromServer ? server : client, bytes.data(),
                               isFromServer ? std::min(bytes.size(), bytesFromServer) : bytes.size(), 0);
    if (!isFromServer) std::this_thread::sleep_for(delay_.load());
    goesOn = count > 0 && send(isFromServer ? client : server, bytes.data(), count, MSG_NOSIGNAL) == count;
    if (isFromServer && goesOn) bytesFromServer -= count;
  }
  close(client);
  close(server);
}

}  // namespace tv
