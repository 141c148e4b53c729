// Rows that this process has inserted and sees, but that are in no file yet. It has no lock of its own.
#pragma once

#include <span>
#include <vector>

#include "base/call_context.h"
#include "storage/snapshot/schema_change.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

/// Says how the table file compares with the one before a change of columns. Dropping a column replaces the file;
/// adding and renaming don't.
enum class FileNow { same, first, replaced };

class Memtable {
 public:
  /// Tells whether the table's rows need no look at other rows, and no work that could fail later.
  static bool suit(const TableSchema&);

  Memtable(SchemaPtr schema, uint64_t incarnation) : sealed_{.schema = std::move(schema), .incarnation = incarnation} {}

  uint64_t rows() const { return sealed_.live_rows + ids_.size(); }
  uint64_t bytes() const { return bytes_; }
  uint64_t incarnation() const { return sealed_.incarnation; }
  RowId first_id() const;

  /// Takes one fitted value for each column.
  void add(RowId, std::span<const Value>);

  /// Brings the rows to the columns that the table has after somebody changed them.
  void follow(const SchemaPtr&, FileNow);

  /// Returns the rows as a table of their own.
  const Snapshot& sealed();

  /// Returns the changes that would insert them.
  std::vector<ChangeSet> as_changes();

 private:
  Snapshot sealed_;
  RowIds ids_;
  std::vector<Value> cells_;  // Holds the rows that aren't sealed yet, one after the other.
  uint64_t bytes_ = 0;
};

/// Returns rows that are in no file with other columns.
Snapshot with_columns(const Snapshot&, const SchemaChange&, CallContext&);

}  // namespace quorvane
