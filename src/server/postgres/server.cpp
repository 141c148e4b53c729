#include "server/postgres/server.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <list>
#include <thread>

#include "base/at_exit.h"
#include "base/error.h"
#include "base/fork.h"
#include "server/postgres/connection.h"
#include "server/served_port.h"

namespace quorvane::postgres {
namespace {

constexpr int kBacklog = 128;
constexpr size_t kCachedSchemas = 513;
constexpr std::chrono::milliseconds kPauseAfterFailedAccept(50);

void enable(int socket, int level, int option) {
  const int on = 1;
  setsockopt(socket, level, option, &on, sizeof on);
}

/// Returns a non-blocking socket that listens on the first of the host's addresses that can be bound.
int listen_on(std::string host, uint16_t port) {
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  const addrinfo hints{.ai_flags = AI_NUMERICSERV, .ai_socktype = SOCK_STREAM};
  addrinfo* addresses = nullptr;
  if (const int error = getaddrinfo(host.c_str(), concat(port).c_str(), &hints, &addresses))
    throw Error{ErrorKind::invalid_input, "failed to look up the host '", host, "': ", gai_strerror(error)};
  AtExit free_addresses([&] { freeaddrinfo(addresses); });

  std::string failure = "could not resolve to any address";
  for (const addrinfo* address = addresses; address; address = address->ai_next) {
    const int listener = socket(address->ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (listener >= 0) {
      enable(listener, SOL_SOCKET, SO_REUSEADDR);
      if (bind(listener, address->ai_addr, address->ai_addrlen) == 0 && listen(listener, kBacklog) == 0)
        return listener;
    }
    failure = std::strerror(errno);
    if (listener >= 0) close(listener);
  }
  throw Error{ErrorKind::io, failure};
}

/// The thread that serves one accepted socket, and closes it.
class ConnectionThread {
 public:
  ConnectionThread(int socket, const DatabasePtr& root, ResultSchemaCache& schemas)
      : socket_(socket), thread_([this, root, &schemas] { serve_pg_connection(root, schemas); }) {}

  ~ConnectionThread() { thread_.join(); }

  bool has_ended() {
    std::lock_guard lock(mutex_);
    return socket_ < 0;
  }

  /// Interrupts whatever the thread is doing: a statement, a read or a write.
  void stop() {
    std::lock_guard lock(mutex_);
    if (handler_) handler_->cancel();
    if (socket_ >= 0) shutdown(socket_, SHUT_RDWR);
  }

 private:
  void serve_pg_connection(const DatabasePtr& root, ResultSchemaCache& schemas) {
    try {
      std::unique_lock lock(mutex_);
      PgConnection connection(socket_, handler_.emplace(root, schemas));
      lock.unlock();
      connection.serve();
    } catch (const std::exception&) {
      // The client has broken the protocol, which concerns nobody else.
    }
    const EngineGuard guard;
    std::lock_guard lock(mutex_);
    handler_.reset();  // Rolls back, and drops the temporary tables.
    close(std::exchange(socket_, -1));
  }

  std::mutex mutex_;  // Guards `socket_`, and whether `handler_` exists.
  int socket_;
  std::optional<PgQueryHandler> handler_;
  std::thread thread_;
};

class Connections {
 public:
  explicit Connections(DatabasePtr root) : root_(std::move(root)) {}

  ~Connections() {
    for (ConnectionThread& thread : threads_) thread.stop();
  }

  /// Tells whether a connection was accepted. The usual reason for a failure is a lack of descriptors or threads.
  bool accept_from(int listener) {
    const int socket = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
    if (socket < 0) return false;
    enable(socket, IPPROTO_TCP, TCP_NODELAY);
    try {
      threads_.emplace_back(socket, root_, schemas_);
    } catch (const std::exception&) {
      close(socket);
      return false;
    }
    return true;
  }

  void join_ended() { threads_.remove_if(std::mem_fn(&ConnectionThread::has_ended)); }

 private:
  const DatabasePtr root_;
  ResultSchemaCache schemas_{kCachedSchemas};
  std::list<ConnectionThread> threads_;
};

/// Blocks until a client connects, and returns false at Ctrl-C.
bool wait_for_client(int listener, const StopSignal& stop) {
  pollfd sources[] = {{.fd = stop.fd(), .events = POLLIN}, {.fd = listener, .events = POLLIN}};
  while (poll(sources, std::size(sources), -1) <= 0) continue;
  return sources[0].revents == 0;
}

}  // namespace

void run_pg_server(const ServerOptions& options, const StopSignal& stop) {
  const auto& [data_dir, host, port] = options;
  DatabasePtr root = open_served_directory(options);
  const int listener = listen_on(host, port);
  const ServedPort served(local_tcp_port(listener));
  Connections connections(std::move(root));
  AtExit stop_listening([&] { close(listener); });
  announce(concat("Quorvane PostgreSQL-compatible server\n  Listening on: ", host, ':', port,
                  "\n  Data dir:     ", data_dir, "\n  Connect with: psql -h ", host, " -p ", port, '\n'));

  while (wait_for_client(listener, stop)) {
    if (!connections.accept_from(listener)) std::this_thread::sleep_for(kPauseAfterFailedAccept);
    connections.join_ended();
  }
  announce("\nShutting down Quorvane server...\n");
}

}  // namespace quorvane::postgres
