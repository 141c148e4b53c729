// One PostgreSQL connection from its start-up to its end: the simple and the extended query protocol.
//
// There is no authentication and no encryption. A statement that fails is answered with an error and the connection
// goes on; a malformed message ends it.
#pragma once

#include <exception>
#include <map>
#include <memory>
#include <string>

#include "server/postgres/channel.h"
#include "server/postgres/query_handler.h"

namespace quorvane::postgres {

class PgConnection {
 public:
  /// Borrows the socket and the handler.
  PgConnection(int socket, PgQueryHandler& handler) : channel_(socket), handler_(handler) {}

  /// Returns when the client leaves, and throws if it breaks the protocol.
  void serve();

 private:
  /// It is never moved, because `statements` points into `text`.
  struct PreparedStatement {
    std::string text;
    std::vector<ScannedStatement> statements;
    std::vector<Oid> parameter_types;
  };

  struct Portal {
    std::shared_ptr<const PreparedStatement> prepared;
    Formats result_formats;
    std::vector<sql::Parameter> parameters = {};
    std::exception_ptr parameter_error = nullptr;  // Reported by Execute.
  };

  bool start_up();
  void accept(const Startup&);

  void handle(const Query&);
  void handle(const Parse&);
  void handle(const Bind&);
  void handle(const Describe&);
  void handle(const Execute&);
  void handle(const Close&);
  void handle(const Flush&);
  void handle(const Sync&);
  void handle(const Terminate&);

  void run_simple_statements(std::span<const ScannedStatement>);
  std::string execute(const ScannedStatement&, std::span<const sql::Parameter>, BatchSink&);
  void deallocate(const ScannedStatement&);
  void describe_rows(const PreparedStatement&, const Portal*);
  void write_error(const std::exception&);
  void report_ready();

  Channel channel_;
  PgQueryHandler& handler_;
  std::map<std::string, std::shared_ptr<const PreparedStatement>, std::less<>> prepared_;
  std::map<std::string, Portal, std::less<>> portals_;
  bool skips_until_sync_ = false;
  bool is_terminated_ = false;
};

}  // namespace quorvane::postgres
