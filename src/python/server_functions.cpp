// Starting the servers. Each function blocks its thread until Ctrl-C.

#include <unistd.h>

#include "flight/server.h"
#include "python/methods.h"
#include "python/module_functions.h"
#include "server/postgres/server.h"

namespace quorvane::python {
namespace {

constexpr std::string_view kDefaultHost = "127.0.0.1";

/// A str that is handed to the operating system, and so cannot hold a NUL.
struct SystemText {
  std::string text;
};

/// The signature shows the default host as `...`.
struct Host : SystemText {};

}  // namespace

template <>
struct Convert<SystemText> {
  static SystemText from(PyObject* object) {
    return {from_python<Path>(from_python<OfType<&PyUnicode_Type>>(object).object)};
  }
};

template <>
struct Convert<Host> {
  static Host from(PyObject* object) {
    return {object == Py_Ellipsis ? SystemText{std::string(kDefaultHost)} : from_python<SystemText>(object)};
  }
};

namespace {

void serve(void (*run)(const ServerOptions&, const StopSignal&), const ServerOptions& options,
           std::string_view error_prefix) {
  const ReleasedGil released;  // No EngineGuard: this thread only waits, and must not delay a fork.
  try {
    const bool is_main_thread = gettid() == getpid();
    run(options, StopSignal(is_main_thread ? Interrupt::consume : Interrupt::forward));
  } catch (const Error& error) {
    throw Exception{PyExc_RuntimeError, error_prefix, error.what()};
  }
}

void start_pg_server(const SystemText& data_dir, const Host& host, uint16_t port) {
  serve(postgres::run_pg_server, {data_dir.text, host.text, port}, "Server error: ");
}

void start_flight_server(const SystemText& data_dir, const Host& host, uint16_t port) {
  serve(flight::run_flight_server, {data_dir.text, host.text, port}, "Flight server error: ");
}

std::string server_doc(std::string_view kind, int port) {
  return concat("Start the Quorvane ", kind, R"( server (blocking).

This function blocks until the server is stopped (Ctrl-C).

Args:
    data_dir (str): Directory containing Quorvane database files.
    host (str): Host to bind to. Default ")",
                kDefaultHost, "\".\n    port (int): Port to listen on. Default ", port, '.');
}

}  // namespace

void add_server_functions(PyObject* module) {
  add_functions(module, std::vector{
                            function<start_pg_server>("start_pg_server(data_dir, host=..., port=5432)",
                                                      server_doc("PostgreSQL-compatible", 5432)),
                            function<start_flight_server>("start_flight_server(data_dir, host=..., port=50051)",
                                                          server_doc("Arrow Flight gRPC", 50051)),
                        });
}

}  // namespace quorvane::python
