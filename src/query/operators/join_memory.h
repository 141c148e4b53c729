// The memory that the joins of a query hold: build sides, key filters, and output that is collected or sorted.
//
// Joining tables is like reading them as long as rows aren't multiplied, and reading a table is never refused. So twice
// the size of the query's tables is free, once for the build sides and once for the output. Only the excess is charged
// to the budget.
#pragma once

#include <mutex>
#include <vector>

#include "base/call_context.h"
#include "data/row_selection.h"
#include "query/operators/stream.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

/// These return the bytes that the rows take without dictionaries.
uint64_t array_bytes(const arrow::Array&);
uint64_t batch_bytes(const arrow::RecordBatch&);

/// Any thread may use it. Everything is given back when it is destroyed.
class JoinMemory {
 public:
  explicit JoinMemory(CallContext& context) : context_(context), charge_(context.memory) {}

  /// These name a source of the query.
  void add_source(SnapshotPtr);
  void add_source(const arrow::RecordBatch&);

  /// Throws if the budget is exceeded.
  void charge(uint64_t bytes);

  /// Passes the rows on and charges each batch, as far as `most_rows` reach. This object must outlive the stream.
  Stream charging(Stream, uint64_t most_rows = kNoLimit);

 private:
  CallContext& context_;
  std::mutex mutex_;  // Guards the members below.
  MemoryCharge charge_;
  uint64_t held_bytes_ = 0;
  uint64_t source_bytes_ = 0;
  std::vector<SnapshotPtr> unmeasured_;  // Their columns of varying width are missing from `source_bytes_`.
};

}  // namespace quorvane
