#include "flight/server.h"

#include <arpa/inet.h>
#include <arrow/flight/server_auth.h>

#include "base/error.h"
#include "base/fork.h"
#include "flight/service.h"
#include "server/served_port.h"

namespace quorvane::flight {
namespace {

/// Returns "127.0.0.1:50051" or "[::1]:50051", with the address in its standard form.
std::string socket_address(const std::string& host, uint16_t port) {
  const bool is_ipv6 = host.starts_with('[') && host.ends_with(']');
  const int family = is_ipv6 ? AF_INET6 : AF_INET;
  in6_addr address;
  if (inet_pton(family, (is_ipv6 ? host.substr(1, host.size() - 2) : host).c_str(), &address) != 1)
    throw Error{ErrorKind::invalid_input, "invalid socket address syntax"};
  char text[INET6_ADDRSTRLEN];
  inet_ntop(family, &address, text, sizeof text);
  return is_ipv6 ? concat('[', text, "]:", port) : concat(text, ':', port);
}

/// The guard holds off a fork until its child can tell the new sockets.
ServedPort open_port(FlightQueryService& service, const arrow::flight::FlightServerOptions& settings) {
  const EngineGuard guard;
  if (!service.Init(settings).ok()) throw Error{ErrorKind::io, "transport error"};
  return ServedPort(service.port());
}

}  // namespace

void run_flight_server(const ServerOptions& options, const StopSignal& stop) {
  const std::string uri = "grpc://" + socket_address(options.host, options.port);
  FlightQueryService service(open_served_directory(options));
  announce(concat("Quorvane Arrow Flight Server\n  Listening on: ", uri, "\n  Data dir:     ", options.data_dir,
                  "\n  Python:       pyarrow.flight.connect(\"", uri, "\")\n"));

  arrow::flight::FlightServerOptions settings(take(arrow::flight::Location::Parse(uri)));
  settings.auth_handler = std::make_shared<arrow::flight::NoOpAuthHandler>();  // Without one, Handshake fails.
  const ServedPort served = open_port(service, settings);

  stop.wait();
  service.cancel_all_calls();
  // Without a deadline, Shutdown would wait for the slowest client.
  const auto now = std::chrono::system_clock::now();
  check(service.Shutdown(&now));
  check(service.Wait());
}

}  // namespace quorvane::flight
