// This process's handle to a table. It is thread-safe. The handle stands for the name: after DROP it throws "Table '{}'
// does not exist", and after CREATE it is the new table. Changes go through a TableWriter.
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
#include "storage/on_demand/auto_flush.h"
#include "storage/snapshot/snapshot.h"
#include "storage/table/attachments.h"
#include "storage/table/database.h"

namespace quorvane {

class OnDemandStorage;

class Table : public std::enable_shared_from_this<Table> {
 public:
  /// Only the Database constructs tables; it keeps one Table for each name.
  Table(DatabasePtr, Catalog&, std::string name, const Path&);
  ~Table();

  const DatabasePtr& database() const { return database_; }
  const std::string& name() const;
  /// Returns the path of the table file, which need not exist.
  const Path& path() const;

  /// Returns the newest snapshot, including this process's memtable. It waits for no writer, unless the files changed
  /// during eight attempts to read them.
  SnapshotPtr snapshot();

  /// Returns the schema of `snapshot()` without building one.
  SchemaPtr schema();

  /// Checks the files again and tells whether `snapshot` is still the newest. Snapshots of several tables are
  /// consistent if, after all were taken, this holds for each.
  bool is_current(const Snapshot& snapshot);

  /// Returns how new row groups are compressed.
  BlockCodec compression();

  TableEpoch epoch();
  /// Returns a counter that also changes with every memtable row, and with changes that the shared epoch cannot show.
  uint64_t local_epoch();

  /// Allocates row ids that are unique within this incarnation of the table. It needs no lock.
  RowIds take_ids(uint64_t count);
  /// Releases the ids from `first` to `last` if none were allocated since, and tells whether it did.
  bool give_back_ids(RowId first, RowId last, uint64_t incarnation);

  /// Returns the AUTOINCREMENT number up to which open transactions, of any process, have drawn numbers; or 0.
  int64_t reserved_numbers();
  /// Reserves the AUTOINCREMENT numbers up to `last`. The caller holds the table's lock.
  void reserve_numbers(int64_t last);
  /// Resets the reservation to `before` if `last` is still the last number reserved.
  void give_back_numbers(int64_t before, int64_t last);

  /// Inserts one row into the memtable; `row` has a coerced value for each column of `seen`. This process sees the row
  /// at once, others after the next writer, `flush`, `close` or auto-flush. Only the first insert makes a system call.
  /// Returns nothing, and the caller must use a TableWriter, if the schema is no longer `seen` or has constraints or
  /// vectors. The caller checks for unique indexes.
  std::optional<RowId> insert_into_memtable(const SchemaPtr& seen, std::span<const Value> row, CallContext&);

  /// Writes the memtable, if there is one, to the files, where other processes see it.
  void flush_memtable(CallContext&);
  /// Flushes the memtable, makes the table durable, and rewrites it if it is mostly dead space. Afterwards it throws if
  /// rows of the memtable could not be saved.
  void flush(CallContext&);
  /// Does the same, then compacts the write-ahead log and writes the index checkpoints, so that the table is whole
  /// without replay. For a table that this process has only read, that is done if it is possible at once.
  void close(CallContext&);
  Unflushed unflushed();
  void set_auto_flush(AutoFlush);

  /// Attachments live as long as the table is open. An idle table on disk may be closed; an in-memory table never is.
  Attachments& attachments() { return attachments_; }

  /// The storage behind the table. Only the storage layer uses it.
  OnDemandStorage& state() { return *state_; }

 private:
  void save(CallContext&);
  void write_checkpoint(CallContext&);

  DatabasePtr database_;
  std::unique_ptr<OnDemandStorage> state_;
  Attachments attachments_;
};

/// Returns consistent snapshots of several tables: they show all of a COMMIT or none of it.
std::vector<SnapshotPtr> consistent_snapshots(std::span<const TablePtr>, CallContext&);

}  // namespace quorvane
