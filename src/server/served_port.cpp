#include "server/served_port.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <filesystem>
#include <mutex>

#include "base/assert.h"
#include "base/fork.h"
#include "base/numbers.h"

namespace quorvane {
namespace {

/// The number of servers on each port. It needs no mutex, which a fork could copy while it is locked.
std::array<std::atomic<uint8_t>, 65536> servers_on_port;
std::atomic<int> servers = 0;

void close_served_sockets() {
  if (servers.exchange(0) == 0) return;
  std::error_code unreadable;
  for (std::filesystem::directory_iterator entry("/proc/self/fd", unreadable), end; entry != end;
       entry.increment(unreadable)) {
    const int descriptor = parse_number<int32_t>(entry->path().filename().native()).value_or(-1);
    if (servers_on_port[local_tcp_port(descriptor)] > 0) close(descriptor);
  }
  std::ranges::fill(servers_on_port, 0);
}

}  // namespace

ServedPort::ServedPort(uint16_t port) : port_(port) {
  QV_ASSERT(port != 0);
  static std::once_flag registered;
  std::call_once(registered, after_fork, close_served_sockets);
  ++servers_on_port[port_];
  ++servers;
}

ServedPort::~ServedPort() {
  --servers;
  --servers_on_port[port_];
}

uint16_t local_tcp_port(int descriptor) {
  int protocol = 0;
  socklen_t size = sizeof protocol;
  if (getsockopt(descriptor, SOL_SOCKET, SO_PROTOCOL, &protocol, &size) != 0 || protocol != IPPROTO_TCP) return 0;
  sockaddr_in6 address = {};  // An IPv4 address is shorter, and has its port in the same place.
  size = sizeof address;
  getsockname(descriptor, reinterpret_cast<sockaddr*>(&address), &size);
  return ntohs(address.sin6_port);
}

}  // namespace quorvane
