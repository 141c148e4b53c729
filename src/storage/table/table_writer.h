// The one way to change a table: lock, apply any number of changes, publish them in one step.
//
// An error before that step leaves the table as it was, and so does a writer that ends without `publish`. The cost
// follows the change, not the table. Errors of the kind invalid_input mean that a value doesn't fit.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/function_ref.h"
#include "storage/snapshot/change_set.h"
#include "storage/snapshot/schema_change.h"
#include "storage/table/table.h"
#include "storage/table/table_locks.h"

namespace quorvane {

struct TableImage;

/// Says whether a writer also locks the tables that foreign keys tie to its own, which `apply` needs.
enum class Locking : bool { alone, with_related };

class TableWriter {
 public:
  /// Takes the table's lock, or joins the one that this thread holds, and saves the table's unsaved rows. Of two
  /// writers on one table, only one may have applied changes at a time.
  TableWriter(TablePtr, CallContext&, Locking = Locking::with_related);

  Table& table() const { return *table_; }

  /// Returns the table with all that was applied so far.
  SnapshotPtr now();
  /// Returns the schema of `now()` without building a snapshot.
  const SchemaPtr& schema() const { return schema_; }

  /// Completes and conforms the change, leaves out what would change nothing, checks the rest, and gives ids to the
  /// inserted rows. Many rows go to the end of the file at once, where nothing names them yet, so that memory stays
  /// bounded.
  Applied apply(ChangeSet);

  /// Removes all rows and keeps the schema. Ids start at 1 again. It comes before any `apply`.
  void truncate();

  /// Changes the columns. It is the only thing that this writer does.
  void alter(SchemaChange);

  /// Sets how new row groups are compressed, unless the table stores any row, and tells whether it did. It is the only
  /// thing that this writer does.
  bool set_compression(BlockCodec);

  /// Makes all that was applied visible in one step, moves the epoch, and ends the writer: the lock is released before
  /// the last sync. If only that sync fails, the change is visible although the call throws.
  void publish();

 private:
  friend class Database;
  friend class SpanningCommit;

  /// Is what the writer has been asked for and has not yet published.
  struct Draft {
    std::vector<ChangeSet> changes;
    SnapshotPtr rows;  // Shows the table with the first `laid` changes, once somebody has asked.
    size_t laid = 0;
    uint64_t bytes = 0;                       // Counts the inserted rows among the changes.
    std::shared_ptr<const TableImage> ahead;  // Has the groups that were written ahead; `rows` then stands on it.
    bool adds_columns = false;
    bool names_rows = false;
    bool saves_unsaved_rows = false;
    /// Is set if the table starts anew, and counts the ids given since.
    std::optional<uint64_t> fresh_ids;
    std::optional<SchemaChange> new_columns;
    std::optional<BlockCodec> codec;
  };

  /// Writes the first rows of a table that the Database is creating, and holds the lock of.
  TableWriter(TablePtr, TableSchema, CallContext&);

  BatchPtr completed(BatchPtr rows);
  bool has_rules();
  void add(ChangeSet);
  void write_groups_ahead();
  void publish_draft();
  /// Returns whether the files must be read again.
  bool write_files();
  bool write_changes();
  void write_groups();
  void write_columns();
  void create_empty_file();
  /// Returns the rows of the table being created, after it has written them.
  SnapshotPtr finish_creation();

  TablePtr table_;
  OnDemandStorage& state_;
  CallContext& context_;
  std::optional<TableLocks> related_;  // It is empty if there are none.
  std::optional<TableLock> lock_;
  SchemaPtr schema_;
  Draft draft_;
};

/// Makes a change from the table as it is under the lock.
using Plan = FunctionRef<ChangeSet(const Snapshot& now)>;

/// Locks, plans, applies and publishes. All changes outside transactions come through here.
Applied write(const TableRef&, Plan, CallContext&);

/// Does the same for a ready change. Inserting this way builds no snapshot.
Applied write(const TableRef&, ChangeSet, CallContext&);

}  // namespace quorvane
