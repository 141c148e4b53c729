// A table with a pending change: the before and after images that constraints are checked on.
#pragma once

#include <optional>
#include <span>

#include "base/call_context.h"
#include "storage/table/table.h"

namespace quorvane {

class ChangedTable {
 public:
  /// The change must be coerced, must outlive this object, and must not update or delete rows that it inserts. `given`
  /// names the columns that the inserted rows came with, and may be null if no rows are inserted.
  ChangedTable(TablePtr table, SnapshotPtr before, const ChangeSet& change, ArrowSchemaPtr given, CallContext& context)
      : table_(std::move(table)),
        before_(std::move(before)),
        change_(change),
        given_(std::move(given)),
        context_(context) {}

  const TablePtr& table() const { return table_; }
  const TableSchema& schema() const { return change_.schema ? *change_.schema : *before_->schema; }
  const SnapshotPtr& before() const { return before_; }
  /// Returns the table as it will be. The inserted rows may get other ids than they have here.
  const SnapshotPtr& after() const;

  int64_t inserted_rows() const;
  const arrow::Schema& given() const { return *given_; }
  /// Returns columns of the inserted rows, or null if there are none.
  BatchPtr inserted(std::span<const int> columns) const;

  bool takes_values_away() const { return change_.names_rows(); }
  const RowIds& deleted_ids() const { return change_.deletes; }
  /// Returns the ascending ids of the rows in which one of the columns is set.
  RowIds updated_ids(std::span<const int> columns) const;
  /// Returns these columns of those rows as they will be, or null if there are none.
  BatchPtr updated(std::span<const int> columns) const;

  /// Returns the ascending ids of the rows whose old values in these columns go away: deleted and updated rows.
  RowIds leaving_ids(std::span<const int> columns) const;
  /// Returns the new values of these columns: the inserted rows, then the updated ones. Null if there are none.
  BatchPtr arriving(std::span<const int> columns) const;

  CallContext& context() const { return context_; }

 private:
  /// Returns provisional ids if the inserted rows have none yet.
  RowIds inserted_ids() const;

  TablePtr table_;
  SnapshotPtr before_;
  mutable SnapshotPtr after_;
  const ChangeSet& change_;
  ArrowSchemaPtr given_;
  CallContext& context_;
};

}  // namespace quorvane
