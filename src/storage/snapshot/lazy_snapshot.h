// A snapshot plus the changes that came after it. Adding a change only queues it, and the next reader applies the whole
// queue at once. For many small inserts that is far cheaper than building a snapshot for each. The class is not
// thread-safe.
#pragma once

#include <span>
#include <vector>

#include "storage/snapshot/row_buffer.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

class LazySnapshot {
 public:
  /// Represents a table that does not exist.
  LazySnapshot() = default;
  explicit LazySnapshot(SnapshotPtr start) : schema_(start->schema), epoch_(start->epoch), built_(std::move(start)) {}

  explicit operator bool() const { return built_ != nullptr; }
  const SchemaPtr& schema() const { return schema_; }

  /// The change must be coerced and have its ids.
  void add(ChangeSet);
  /// Inserts a row that has one coerced value for each column.
  void add_row(RowId, std::span<const Value>);
  void set_epoch(TableEpoch epoch) { epoch_ = epoch; }

  /// Returns the same snapshot for as long as nothing changes.
  const SnapshotPtr& get();

  /// The table in two parts, which together cost much less than `get` after each single row.
  const SnapshotPtr& without_buffered_rows();
  const RowBuffer& buffered_rows() const { return buffer_; }

 private:
  void queue_buffered_rows();
  void apply_pending();

  SchemaPtr schema_;
  TableEpoch epoch_ = {};
  SnapshotPtr built_;
  std::vector<ChangeSet> pending_;
  RowBuffer buffer_;  // Its rows came after all of `pending_`.
};

}  // namespace quorvane
