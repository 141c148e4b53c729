// Keeps a server's sockets out of forked children.
//
// A child that held copies would keep the port taken and the clients waiting after the server has closed its own.
// gRPC doesn't tell which sockets it has, so the child finds them by their local port.
#pragma once

#include <cstdint>

namespace quorvane {

/// While this exists, a forked child closes the TCP sockets that listen on the port or were accepted from it.
class ServedPort {
 public:
  explicit ServedPort(uint16_t port);
  ServedPort(const ServedPort&) = delete;
  ~ServedPort();

 private:
  const uint16_t port_;
};

/// Returns the local port of a TCP socket, or 0 for any other descriptor.
uint16_t local_tcp_port(int descriptor);

}  // namespace quorvane
