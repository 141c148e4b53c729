// What lies between BEGIN and COMMIT for a PostgreSQL client.
//
// Drivers send BEGIN before mere reads, and may then stay idle for hours. So the engine's transaction begins only at
// the first change of rows, with the savepoints set so far. Until then every query sees the newest state, and no idle
// limit applies. A second BEGIN does nothing, and neither do the other transaction statements outside a block.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "query/ast/statement.h"
#include "query/session/executor_context.h"
#include "server/postgres/scanner.h"

namespace quorvane::postgres {

/// Reads the transaction statements as PostgreSQL writes them, with END, WORK and isolation levels. Returns nothing for
/// any other text, and throws the parser's error for a malformed ROLLBACK or savepoint statement.
std::optional<sql::SqlStatement> parse_transaction_statement(const ScannedStatement&);

class TransactionBlock {
 public:
  explicit TransactionBlock(ExecutorContext& context) : context_(context) {}

  bool is_open() const { return state_ != State::idle; }

  /// Runs a statement of any kind, within the block if one is open.
  ExecutionResult execute(const sql::SqlStatement&);

 private:
  enum class State { idle, deferred, begun };

  void control(const sql::SqlStatement&);
  void control_deferred_savepoints(const sql::SqlStatement&);
  void begin_in_engine();
  ExecutionResult run(const sql::SqlStatement&);

  ExecutorContext& context_;
  State state_ = State::idle;
  bool read_only_ = false;
  std::vector<std::string> deferred_savepoints_;
};

}  // namespace quorvane::postgres
