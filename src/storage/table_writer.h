// The one way to change a table: lock, apply any number of changes, publish them in one step.
//
// An error before that step leaves the table as it was, and so does a writer that ends without `publish`. The cost
// follows the change, not the table. Errors of the kind invalid_input mean that a value doesn't fit.
#pragma once

#include <memory>

#include "base/function_ref.h"
#include "storage/change_set.h"
#include "storage/schema_change.h"
#include "storage/table.h"
#include "storage/table_locks.h"

namespace quorvane {

class TableWriter {
 public:
  /// Takes the table's lock, or joins the one that this thread holds, and saves the table's unsaved rows. Of two
  /// writers on one table, only one may have applied changes at a time.
  TableWriter(TablePtr, Work&);
  ~TableWriter();

  Table& table() const;

  /// Returns the table with all that was applied so far.
  SnapshotPtr now();
  /// Returns the schema of `now()` without building a snapshot.
  const SchemaPtr& schema() const;

  /// Conforms the change, leaves out what would change nothing, checks the rest, and gives ids to the inserted rows.
  /// Many rows go to the end of the file at once, where nothing names them yet, so that memory stays bounded.
  Applied apply(ChangeSet);

  /// Removes all rows and keeps the schema. Ids start at 1 again. It comes before any `apply`.
  void truncate();

  /// Changes the columns. It is the only thing that this writer does.
  void alter(SchemaChange);

  /// Makes `publish` move the epoch even if nothing else was applied.
  void touch();

  /// Makes all that was applied visible in one step, moves the epoch, and ends the writer: the lock is released before
  /// the last sync. If only that sync fails, the change is visible although the call throws.
  void publish();
};

/// Says where inserted rows go.
enum class Keep {
  saved,
  /// Leaves them unsaved: this process sees them at once, others after the next writer, `flush`, `close` or auto-flush.
  /// A change that does more than insert into known columns of a table without constraints is saved all the same.
  in_memory,
};

/// Makes a change from the table as it is under the lock.
using Plan = FunctionRef<ChangeSet(const Snapshot& now)>;

/// Locks, plans, applies and publishes. All changes outside transactions come through here.
Applied write(const TableRef&, Plan, Work&);

/// Does the same for a ready change. Inserting this way builds no snapshot.
Applied write(const TableRef&, ChangeSet, Keep, Work&);

}  // namespace quorvane
