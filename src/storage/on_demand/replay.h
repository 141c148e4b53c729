// Converts between ChangeSets, which are columnar, and the row-wise records of the side files: replay when a table is
// loaded, and encoding for the write-ahead log.
#pragma once

#include <vector>

#include "base/call_context.h"
#include "base/function_ref.h"
#include "storage/side_files/delta_file.h"
#include "storage/side_files/row_change.h"
#include "storage/side_files/wal_file.h"
#include "storage/snapshot/change_set.h"

namespace quorvane {

/// Replays side file records into one ChangeSet. Another program may have written them, so it rejects nothing. A
/// column that only ".delta" has joins the table; other unknown columns, and values that their column cannot hold, are
/// skipped.
class ChangeReplayer {
 public:
  explicit ChangeReplayer(const TableSchema& schema);

  void add(const DeltaRecord&);
  void add(RowChange&&);

  RowId highest_inserted() const { return highest_inserted_; }
  /// Returns the highest id that an update or a deletion names.
  RowId highest_named() const { return highest_named_; }

  /// Returns a change that is coerced and has its ids, although not in ascending order.
  ChangeSet finish();

 private:
  struct Cells {
    std::vector<Value> inserted;
    RowIds updated_ids;
    std::vector<Value> updated;
  };

  const TableSchema& schema() const { return grown_ ? *grown_ : given_; }
  TableSchema& schema_to_grow();
  std::optional<size_t> position_of(std::string_view column);
  std::optional<size_t> add_column(const DeltaColumn&);
  std::optional<Value> coerce_for(size_t column, Value&&);

  const TableSchema& given_;
  std::shared_ptr<TableSchema> grown_;  // Null until the records bring a column or a dimension.
  std::vector<Column> columns_;  // Integer columns are widened to 64 bits; vector dimensions are learnt from values.
  std::vector<Cells> cells_;
  size_t next_column_ = 0;
  RowIds inserted_;
  RowIds deleted_;
  RowId highest_inserted_ = {};
  RowId highest_named_ = {};
};

/// Reports the updates of a coerced change, row by row.
void for_each_updated_row(const ChangeSet&, const TableSchema&, FunctionRef<void(const RowChange&)> report);

/// Returns the log records of a transaction that makes the changes, without its Commit.
std::string encode_log_records(const LogTransaction&, std::span<const ChangeSet>, const TableSchema&);

/// Returns a transaction whose number is unique across processes.
LogTransaction new_log_transaction(const CallContext&);

}  // namespace quorvane
