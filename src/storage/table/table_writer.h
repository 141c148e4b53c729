// The one way to change a table: lock, apply any number of changes, publish them in one step.
//
// An error before that step leaves the table as it was, and so does a writer that ends without `publish`. The cost is
// proportional to the change, not to the table. Errors of the kind invalid_input mean that a value cannot be coerced.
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

/// Says whether `Applied::inserted` is filled. Copying the ids is a large part of a bulk insert, and SQL only counts.
enum class ReturnIds : bool { no, yes };

class TableWriter {
 public:
  /// Takes the table's lock, or shares the one that this thread holds, and flushes the memtable. Of two writers on one
  /// table, only one may have unpublished changes at a time.
  TableWriter(TablePtr, CallContext&, Locking = Locking::with_related);

  Table& table() const { return *table_; }

  /// Returns the table with all that was applied so far.
  SnapshotPtr now();
  /// Returns the schema of `now()` without building a snapshot.
  const SchemaPtr& schema() const { return schema_; }

  /// Fills in defaults, coerces the change, drops its no-op rows, checks constraints, and assigns ids to the inserted
  /// rows. Large inserts are spilled to the end of the file, where no footer refers to them yet, so memory stays
  /// bounded.
  Applied apply(ChangeSet, ReturnIds = ReturnIds::no);

  /// The fast path for inserting one row, which has a coerced value for each column: it makes no Arrow array and no
  /// snapshot. It takes the values and returns the id, or declines if the row is large or if only `apply` can tell
  /// whether the constraints allow it. The writer must make no other change.
  std::optional<RowId> try_insert_row(std::vector<Value>& row);

  /// Removes all rows and keeps the schema. Ids start at 1 again. It must precede any `apply`.
  void truncate();

  /// Changes the columns. The writer must make no other change.
  void alter(SchemaChange);

  /// Sets how new row groups are compressed, unless the table has rows, and tells whether it did. The writer must make
  /// no other change.
  bool set_compression(BlockCodec);

  /// Makes all applied changes visible atomically, advances the epoch, and ends the writer. The lock is released before
  /// the final sync; if only that sync fails, the change is visible although the call throws.
  void publish();

 private:
  friend class Database;
  friend class MultiTableCommit;

  enum class WriteKind {
    change_rows,
    insert_row,
    flush_memtable,
    replace_rows,  // TRUNCATE, an overwrite, or the first rows of a new table. It starts a new incarnation.
    change_columns,
    change_codec,
  };

  /// The changes that were applied and are not yet published.
  struct Draft {
    WriteKind kind = WriteKind::change_rows;
    std::vector<ChangeSet> changes;
    SnapshotPtr rows;  // The table after the first `applied` changes; built on demand.
    size_t applied = 0;
    uint64_t bytes = 0;                         // The size of the inserted rows among the changes.
    std::shared_ptr<const TableImage> spilled;  // Includes the spilled row groups; `rows` is then based on it.
    bool adds_columns = false;
    uint64_t last_id = 0;                 // The highest id assigned so far.
    std::vector<Value> row;               // For insert_row.
    std::vector<std::string> violations;  // For flush_memtable: one for each row that is given up.
    SchemaChange new_columns;             // For change_columns.
    BlockCodec codec = BlockCodec::none;  // For change_codec.

    bool replaces_rows() const { return kind == WriteKind::replace_rows; }
    bool is_empty() const { return kind == WriteKind::change_rows && changes.empty() && !spilled; }
  };

  /// Writes the first rows of a table that the Database is creating. The Database holds the lock.
  TableWriter(TablePtr, TableSchema, CallContext&);

  BatchPtr with_generated_values(BatchPtr rows);
  bool needs_constraint_check();
  bool surely_meets_constraints(std::span<const Value> row);
  bool is_surely_new_key(int column, const Value&);
  void flush_memtable();
  void apply_memtable_rows(const ChangeSet&);
  void add(ChangeSet);
  void write_groups_ahead();
  void mark_indexes_stale();
  void publish_draft();
  /// Returns the table after the draft, unless it is cheaper to leave building it to the next reader.
  SnapshotPtr snapshot_to_publish();
  /// These two return whether the files must be read again.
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
  std::optional<TableLocks> related_;  // Empty if no foreign key ties the table to another.
  std::optional<TableLock> lock_;
  SchemaPtr schema_;
  Draft draft_;
};

/// Computes a change from the table's snapshot, under the lock.
using Plan = FunctionRef<ChangeSet(const Snapshot& now)>;

/// Locks, plans, applies and publishes. The methods without SQL write through here, and a change of theirs that
/// names rows counts as pending until the next `flush`.
Applied write(const TableRef&, Plan, CallContext&);

/// Does the same for a ready change. Inserting this way builds no snapshot.
Applied write(const TableRef&, ChangeSet, CallContext&);

}  // namespace quorvane
