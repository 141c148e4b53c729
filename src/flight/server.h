// The Arrow Flight server.
#pragma once

#include "server/server_options.h"
#include "server/stop_signal.h"

namespace quorvane::flight {

/// Prints a banner, listens, and serves until Ctrl-C. It then cancels the running calls and waits for their threads.
/// The host must be an IPv4 address, or an IPv6 address in brackets. It throws if it cannot listen.
void run_flight_server(const ServerOptions&, const StopSignal&);

}  // namespace quorvane::flight
