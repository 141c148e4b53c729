// The result of a statement: a table of rows, or a count.
#pragma once

#include <cstdint>
#include <utility>

#include "base/arrow.h"

namespace quorvane {

struct ExecutionResult {
  /// The rows, never dictionary-encoded. Null if the result is a count.
  BatchPtr batch;
  uint64_t affected = 0;

  static ExecutionResult rows(BatchPtr batch) { return {std::move(batch), 0}; }
  static ExecutionResult count(uint64_t affected) { return {nullptr, affected}; }
};

/// Returns the rows; a count becomes one Int64 row named "result".
BatchPtr result_to_record_batch(const ExecutionResult&);

}  // namespace quorvane
