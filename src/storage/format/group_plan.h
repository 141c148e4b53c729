// Decides which rows go into which row group. The cuts depend on the rows alone, never on the machine.
#pragma once

#include <cstdint>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "data/schema.h"
#include "storage/format/file_header.h"

namespace quorvane {

/// Bounds a group of more than one row, and with it the memory that it takes to read or write one.
inline constexpr uint64_t kMostBytesPerGroup = uint64_t{32} << 20;

/// The rows of one group, as slices of the batches that they came in.
struct PlannedGroup {
  std::vector<BatchPtr> slices;
  int64_t rows = 0;
  uint64_t max_size = 0;
};

/// Throws unless the batch suits the schema. Vector columns that have no dimension yet take that of the batch.
void accept_batch(const arrow::RecordBatch&, TableSchema&);

/// Cuts a stream of batches into groups whose ids ascend: 65,536 rows, or half as many if the rows are both wide and
/// many, and fewer where a body could pass kMostBytesPerGroup.
class GroupPlanner {
 public:
  void add(BatchPtr, const TableSchema&, CallContext&);

  /// These hand over the groups that are full, and all groups.
  std::vector<PlannedGroup> take_full();
  std::vector<PlannedGroup> take_all();

  /// Tells whether so much is waiting that it should be written before more is fetched.
  bool has_enough_for(size_t workers) const;

  uint32_t rows_per_group() const { return rows_per_group_; }

 private:
  bool continues_last_group(const arrow::RecordBatch&) const;

  std::vector<PlannedGroup> groups_;
  uint64_t rows_seen_ = 0;
  uint32_t rows_per_group_ = kRowsPerGroup;
};

}  // namespace quorvane
