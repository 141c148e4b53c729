// Runs and describes the statements of one PostgreSQL connection, in a session of its own.
//
// One thread uses it for its whole life, and so the connection has that thread's SQL variables. Only `cancel` may be
// called by another. Errors are thrown, and leave the handler usable.
#pragma once

#include <span>
#include <string>

#include "query/executor/describe.h"
#include "query/executor/streaming.h"
#include "query/parser/parameter.h"
#include "server/postgres/scanner.h"
#include "server/postgres/transaction_block.h"

namespace quorvane::postgres {

/// Returns the database that `USE name` or `\c name` selects, or nothing for any other statement.
std::optional<std::string> parse_use_database_command(const ScannedStatement&);

class PgQueryHandler {
 public:
  /// Starts in the served directory itself.
  PgQueryHandler(DatabasePtr root, ResultSchemaCache&);

  /// Runs a statement and returns its command tag. The sink is used unless the statement is a command, such as INSERT.
  std::string execute_pg_query(const ScannedStatement&, std::span<const sql::Parameter>, BatchSink&);

  /// Returns the columns that the sink would get, or null for a command and for a statement that would fail.
  ArrowSchemaPtr describe(const ScannedStatement&, std::span<const sql::Parameter>);

  void use_database(std::string_view name);

  bool in_transaction() const { return block_.is_open(); }

  /// Cancels the running statement and all later ones.
  void cancel() { context_.cancelled = true; }

 private:
  /// Returns the number of rows that were changed or, if there is a sink, sent to it.
  uint64_t run(const ScannedStatement&, std::span<const sql::Parameter>, BatchSink*);
  ArrowSchemaPtr describe_rows(const ScannedStatement&, std::span<const sql::Parameter>);

  Session session_;
  ExecutorContext context_{session_};
  TransactionBlock block_{context_};
  ResultSchemaCache& schemas_;
};

}  // namespace quorvane::postgres
