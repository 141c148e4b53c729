// The memtable: rows that this process has inserted and can read, but that are in no file yet. It is not thread-safe.
#pragma once

#include <span>
#include <vector>

#include "base/call_context.h"
#include "storage/snapshot/row_buffer.h"
#include "storage/snapshot/schema_change.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

class Memtable {
 public:
  /// Tells whether rows of this schema can wait in a memtable: they need no constraint check, and no conversion that
  /// could fail at the flush.
  static bool accepts(const TableSchema&);

  /// `column_drops` counts the columns that were ever dropped from the table.
  Memtable(SchemaPtr schema, uint64_t incarnation, uint64_t column_drops)
      : sealed_{.schema = std::move(schema), .incarnation = incarnation}, column_drops_(column_drops) {}

  uint64_t rows() const { return sealed_.live_rows + buffer_.size(); }
  uint64_t bytes() const { return bytes_; }
  uint64_t incarnation() const { return sealed_.incarnation; }
  uint64_t column_drops() const { return column_drops_; }
  RowId first_id() const;

  /// The row must have one coerced value for each column.
  void add(RowId, std::span<const Value>);

  /// Adapts the rows to a schema that another writer has changed by adding and renaming columns, and by dropping those
  /// at these positions, one after the other. Returns false if that does not explain the schema.
  bool follow(const SchemaPtr&, std::span<const size_t> dropped);

  /// Converts the pending rows to segments, and returns all rows as a snapshot of their own.
  const Snapshot& sealed();

  /// Returns the changes that would insert them.
  std::vector<ChangeSet> as_changes(CallContext&);

 private:
  Snapshot sealed_;
  uint64_t column_drops_;
  RowBuffer buffer_;  // The rows that are not in `sealed_` yet.
  uint64_t bytes_ = 0;
};

/// Applies a schema change to a snapshot in memory.
Snapshot with_columns(const Snapshot&, const SchemaChange&, CallContext&);

}  // namespace quorvane
