// The server for PostgreSQL clients, with a thread and a session for each connection.
#pragma once

#include "server/server_options.h"
#include "server/stop_signal.h"

namespace quorvane::postgres {

/// Listens, prints a banner, and serves until Ctrl-C. It then cancels the running statements, closes the connections
/// and joins their threads. It throws if it cannot listen.
void run_pg_server(const ServerOptions&, const StopSignal&);

}  // namespace quorvane::postgres
