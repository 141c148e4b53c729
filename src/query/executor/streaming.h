// Hands the result of a statement to a consumer batch by batch, so that a large scan is never held whole.
#pragma once

#include <optional>

#include "query/ast/statement.h"
#include "query/session/executor_context.h"

namespace quorvane {

/// The consumer of a result. It is called on the statement's thread, never in a pool task, so it may block.
class BatchSink {
 public:
  virtual ~BatchSink() = default;

  /// Called once, before the first batch.
  virtual void begin(const ArrowSchemaPtr&) = 0;

  /// Takes the next rows, which hold no dictionary, and returns whether more are wanted.
  virtual bool write(const BatchPtr&) = 0;
};

/// The number of rows that the sink was given, or nothing if the statement is not streamable.
using StreamingSelectOutcome = std::optional<uint64_t>;

/// Runs a SELECT that only filters and projects one table, as a statement of the context's session. For any other
/// statement it does nothing. An error may come after some batches have been delivered.
StreamingSelectOutcome execute_streaming_select(const sql::SqlStatement&, ExecutorContext&, BatchSink&);

/// Delivers a result that was computed whole, in slices of 65,536 rows, and returns how many rows the sink was given.
uint64_t deliver_in_slices(const BatchPtr&, BatchSink&);

}  // namespace quorvane
