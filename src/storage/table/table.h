// One table as this process knows it. Any thread may use it. It stands for the name: after DROP it throws
// "Table '{}' does not exist", and after CREATE it is the new table. Changes go through a TableWriter.
//
// Writers only mark the table as changed; the next reader builds the snapshot, at the cost of the difference.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "storage/format/block_compression.h"
#include "storage/snapshot/snapshot.h"
#include "storage/table/attachments.h"
#include "storage/table/database.h"

namespace quorvane {

/// Says when unsaved rows are saved without being asked. 0 switches a limit off.
struct AutoFlush {
  uint64_t rows = 10'000;
  uint64_t bytes = 524'288'000;
};

/// Tells what of this process's work is not in the table's files for good.
struct Unflushed {
  uint64_t unsaved_rows = 0;
  uint64_t unsaved_bytes = 0;
  bool changed_by_id = false;  // Rows were updated or deleted since the last `flush`.
};

class OnDemandStorage;

class Table : public std::enable_shared_from_this<Table> {
 public:
  /// Is for the Database, which keeps one Table for each name.
  Table(DatabasePtr, Catalog&, std::string name, const Path&);
  ~Table();

  const DatabasePtr& database() const { return database_; }
  const std::string& name() const;
  /// Returns the path of the table file, which need not exist.
  const Path& path() const;

  /// Returns the table as it is now, with the unsaved rows of this process. It waits for no writer, unless the files
  /// changed under eight tries to read them.
  SnapshotPtr snapshot();

  /// Returns the schema of `snapshot()` without building one.
  SchemaPtr schema();

  /// Looks at the files once more and tells whether `snapshot` is still the newest. Snapshots of several tables show
  /// one moment if, after all were taken, this holds for each.
  bool is_current(const Snapshot& snapshot);

  /// Returns how new row groups are compressed.
  BlockCodec compression();

  /// Returns the number of changes that all processes have published.
  uint64_t epoch();
  /// Returns a number that also moves with every unsaved row, and with changes that the shared epoch cannot show.
  uint64_t local_epoch();

  /// Takes ids that nobody else gets in this life of the table. It needs no lock.
  RowIds take_ids(uint64_t count);
  /// Gives back the ids from `first` to `last` if nobody has taken any since, and tells whether it did.
  bool give_back_ids(RowId first, RowId last, uint64_t incarnation);

  /// Returns the AUTOINCREMENT number up to which open transactions, of any process, have drawn numbers; or 0.
  int64_t reserved_numbers();
  /// Needs the table's lock.
  void reserve_numbers(int64_t last);
  /// Goes back to `before` if `last` is still the last number reserved.
  void give_back_numbers(int64_t before, int64_t last);

  /// Inserts one row, a fitted value for each column of `seen`, and leaves it unsaved: this process sees it at once,
  /// others after the next writer, `flush`, `close` or auto-flush. Only the first makes a system call. It declines, and
  /// the row must be written, if the schema is no longer `seen` or has constraints or vectors. The caller knows of
  /// indexes.
  std::optional<RowId> insert_unsaved(const SchemaPtr& seen, std::span<const Value> row, CallContext&);

  /// Saves the unsaved rows, and puts every file written since the last flush on stable storage.
  void flush(CallContext&);
  Unflushed unflushed();
  void set_auto_flush(AutoFlush);

  /// Belongs to the open table: an idle one may be closed, and loses what is attached. One in memory is never closed.
  Attachments& attachments() { return attachments_; }

  /// Is for the writers of this folder.
  OnDemandStorage& state() { return *state_; }

 private:
  DatabasePtr database_;
  std::unique_ptr<OnDemandStorage> state_;
  Attachments attachments_;
};

/// Returns snapshots that show one moment, so that none holds half a COMMIT.
std::vector<SnapshotPtr> snapshots_together(std::span<const TablePtr>, CallContext&);

/// Counts the epoch steps that this process has made, in all tables.
uint64_t epoch_bump_generation();

}  // namespace quorvane
