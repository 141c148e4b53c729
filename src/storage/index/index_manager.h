// The secondary indexes of one table. Any thread may use them.
//
// An in-memory index reflects one snapshot. When it is used with another, it catches up by applying their difference,
// so writers do no index maintenance. Its file is a checkpoint: before the table first changes, a marker file is
// written to say that the checkpoints are stale, and it is removed once they are rewritten. A reader that finds the
// marker rebuilds the index from the columns.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/error.h"
#include "storage/index/index_files.h"
#include "storage/snapshot/schema_change.h"
#include "storage/table/table.h"

namespace quorvane {

class IndexManager {
 public:
  explicit IndexManager(Table&);

  /// Returns the indexes of the table as it has this schema. Throws if the catalog is damaged.
  IndexDefinitions definitions(const TableSchema&);
  /// Returns none instead of throwing, for queries, which can do without them.
  IndexDefinitions readable_definitions(const TableSchema&);

  /// Returns what an index holds for the rows of the snapshot.
  IndexEntries entries(const IndexDefinition&, const SnapshotPtr&, CallContext&);

  /// Tells whether the files lag behind the table.
  bool is_stale() const { return has_files() && file_stamp(stale_marker_path(table_.path())); }

  // These take the table's lock themselves.

  /// Fills a new index and returns the number of rows, or nothing if the table has an index of that name.
  std::optional<uint64_t> create(IndexDefinition, CallContext&);
  /// Tells whether there was such an index.
  bool drop(std::string_view name, CallContext&);
  /// Builds all indexes from the columns and returns their number.
  size_t rebuild(CallContext&);
  /// Brings the files up to date if they lag.
  void write_checkpoints(CallContext&);

  // These need the caller to hold the table's lock.

  /// Marks the checkpoints as stale. It must precede every change of the table's files that may concern an index.
  void mark_stale();
  /// Does the same, unless the changes only update columns that no index has.
  void mark_stale_for(std::span<const ChangeSet>, const TableSchema&);
  /// Runs `alter`, which renames or drops columns. The indexes follow the renaming, or go with their columns.
  void follow_columns(const TableSchema& before, const SchemaChange&, FunctionRef<void()> alter);
  /// Removes the entries that an interrupted `follow_columns` has left for columns which the table lacks. It must
  /// precede the adding of a column, or one with such a name would get the index.
  void drop_leftovers(const TableSchema&);

 private:
  struct Built;
  struct State;

  IndexDefinitions catalog();
  void set_catalog(IndexDefinitions);
  void write_checkpoint(const IndexDefinition&, const IndexRun&, CallContext&);
  void remove_stale_marker();
  void remember(const IndexDefinition&, const SnapshotPtr&, const IndexEntries&);
  std::optional<IndexRun> load(const IndexDefinition&, const Snapshot&);
  IndexEntries build_and_save(const IndexDefinition&, const SnapshotPtr&, CallContext&);
  bool has_files() const { return !table_.database()->in_memory(); }

  Table& table_;
  std::shared_ptr<State> state_;
};

/// Tells whether the table has indexes. A damaged index catalog counts as having some.
bool has_indexes(Table&, const TableSchema&);

/// Returns the positions of an index's columns in the schema, or nothing if one is missing.
std::optional<std::vector<int>> positions_of(const IndexDefinition&, const TableSchema&);

/// Returns the error for two rows with one key in a unique index.
Error duplicate_key(const IndexDefinition&);

}  // namespace quorvane
