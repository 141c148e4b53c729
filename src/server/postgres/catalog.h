// Answers what PostgreSQL clients ask about the server itself: its version, its settings and its catalog.
//
// A query on the emulated tables is run if our SQL can bind it. Many that psql and the drivers send are beyond it;
// they get the whole table, which is most often enough to go on with.
#pragma once

#include <span>

#include "query/parser/parameter.h"
#include "query/session/executor_context.h"
#include "server/postgres/scanner.h"

namespace quorvane::postgres {

/// Returns the answer to a catalog query, or to a SET or SHOW that is not one of our SQL. Returns null for any other
/// statement. It changes nothing.
BatchPtr emulated_answer(const ScannedStatement&, std::span<const sql::Parameter>, ExecutorContext&);

/// Returns the answer of a statement that has nothing to say: one text column "result" and no rows.
BatchPtr empty_result_batch();

}  // namespace quorvane::postgres
