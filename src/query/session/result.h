// What a statement answers: a table of rows, or a count.
#pragma once

#include <cstdint>
#include <utility>

#include "base/arrow.h"

namespace quorvane {

struct ExecutionResult {
  /// Holds the rows, never with dictionaries, or is null if the statement answers with a count.
  BatchPtr batch;
  uint64_t affected = 0;

  static ExecutionResult rows(BatchPtr batch) { return {std::move(batch), 0}; }
  static ExecutionResult count(uint64_t affected) { return {nullptr, affected}; }
};

/// Returns the rows; a count becomes one Int64 row named "result".
BatchPtr result_to_record_batch(const ExecutionResult&);

}  // namespace quorvane
