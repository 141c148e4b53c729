// Between the changes of a table and what its side files say about single rows.
#pragma once

#include <vector>

#include "base/call_context.h"
#include "base/function_ref.h"
#include "storage/side_files/delta_file.h"
#include "storage/side_files/row_change.h"
#include "storage/side_files/wal_file.h"
#include "storage/snapshot/change_set.h"

namespace quorvane {

/// Gathers what side files say into one change. Another program may have written them, so it refuses nothing: a column
/// that the table lacks is passed over, and so is a value that its column cannot hold.
class SideChanges {
 public:
  explicit SideChanges(const TableSchema& schema);

  void add(const DeltaRecord&);
  void add(RowChange&&);

  RowId highest_inserted() const { return highest_inserted_; }
  /// Returns the highest id that an update or a deletion names.
  RowId highest_named() const { return highest_named_; }

  /// Returns a change that is conformed and has its ids, though not in order.
  ChangeSet finish();

 private:
  struct Cells {
    std::vector<Value> inserted;
    RowIds updated_ids;
    std::vector<Value> updated;
  };

  std::optional<size_t> position_of(std::string_view column);
  std::optional<Value> held_by(size_t column, Value&&);

  const TableSchema& given_;
  std::vector<Column> columns_;  // They take any 64-bit integer, and learn their dimensions.
  std::vector<Cells> cells_;
  size_t next_column_ = 0;
  RowIds inserted_;
  RowIds deleted_;
  RowId highest_inserted_ = {};
  RowId highest_named_ = {};
};

/// Reports the updates of a conformed change, row by row.
void for_each_updated_row(const ChangeSet&, const TableSchema&, FunctionRef<void(const RowChange&)> report);

/// Returns the records of a transaction that makes the changes, without its Commit.
std::string encode_log_records(const LogTransaction&, std::span<const ChangeSet>, const TableSchema&);

/// Returns a transaction with a number that no other has.
LogTransaction new_log_transaction(const CallContext&);

}  // namespace quorvane
