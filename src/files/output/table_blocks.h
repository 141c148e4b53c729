// Cuts the live rows of a snapshot into blocks of about 1 MiB, so that an export holds only a few of them at a time.
#pragma once

#include <vector>

#include "storage/scan/scan.h"

namespace quorvane {

/// The snapshot and the context must outlive it.
class TableBlocks {
 public:
  TableBlocks(const Snapshot&, CallContext&);

  /// Has `_id` and then the table's columns.
  ArrowSchemaPtr schema() const;

  /// Returns the next blocks in the order of the table: `count` of them, or fewer at the end.
  std::vector<Selection> next(size_t count);

  /// Any thread may call it.
  BatchPtr read(std::span<const Selection>) const;

 private:
  uint32_t rows_per_block(const Selection& sample) const;

  const Scan scan_;
  const std::vector<int> columns_;
  size_t next_morsel_ = 0;
  Selection rest_;  // The live rows of the current morsel.
  uint32_t taken_ = 0;
  uint32_t block_rows_ = 0;
};

}  // namespace quorvane
