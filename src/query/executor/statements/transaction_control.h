// BEGIN, COMMIT, ROLLBACK and savepoints. They run between statements, never inside one.
#pragma once

#include <optional>

#include "query/ast/statement.h"
#include "query/session/executor_context.h"
#include "query/session/result.h"
#include "txn/transaction_slot.h"

namespace quorvane {

bool controls_transaction(const sql::SqlStatement&);

/// Tells whether a statement is one whose changes a transaction buffers until COMMIT.
bool changes_rows(const sql::SqlStatement&);

/// Returns nothing for a statement of any other kind. BEGIN counts the id of its transaction, and COMMIT the sum of
/// its statements.
std::optional<ExecutionResult> control_transaction(const sql::SqlStatement&, TransactionSlot&, ExecutorContext&);

}  // namespace quorvane
