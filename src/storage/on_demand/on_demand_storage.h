// The storage engine behind one Table: its current snapshot, its memtable, its files, and the two locks that guard
// them.
//
// The write lock is a mutex plus the lock file, and is held for a whole change. The state mutex guards what readers see
// and is held only briefly. While a writer of this process holds the table, the state in memory is authoritative and
// readers do not touch the files. At all other times readers refresh it from the files on demand.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>

#include "storage/on_demand/auto_flush.h"
#include "storage/on_demand/table_files.h"
#include "storage/on_demand/table_loader.h"
#include "storage/side_files/lock_file.h"
#include "storage/snapshot/lazy_snapshot.h"
#include "storage/snapshot/memtable.h"

namespace quorvane {

/// How thoroughly a reader checks for changes by other processes: the shared counters alone, a stat() of the table file
/// as well, or every side file too.
enum class Refresh { epoch_only, table_file, all_files };

/// The files that higher layers keep for a table, such as its indexes. Both functions run under the write lock.
struct DerivedFiles {
  std::function<void()> remove;  // Must be durable when it returns.
  std::function<void()> sync;    // Syncs what was written while the table was never synced.
};

/// Returns a number that is higher than all that it returned before, to order events within this process.
uint64_t next_logical_time();

class OnDemandStorage {
 public:
  OnDemandStorage(Catalog&, std::string name, const Path&, bool in_memory, DerivedFiles);

  const std::string& name() const { return name_; }
  const Path& path() const { return paths_.table; }
  bool in_memory() const { return in_memory_; }

  /// Takes the state mutex and refreshes the state. Throws if the table does not exist.
  [[nodiscard]] std::unique_lock<std::mutex> lock_state(Refresh);

  /// Refreshes the state and returns the snapshot including the memtable, or null if the table does not exist.
  SnapshotPtr find_snapshot();

  const LockFile& lock_file() const { return lock_file_; }
  Catalog& catalog() const { return catalog_; }
  std::atomic<int64_t>& reserved_numbers() { return lock_file_.counters().reserved_numbers; }

  /// Tells whether the table is known to exist, without reading a file.
  bool surely_exists();
  /// Tells whether closing the table would lose nothing.
  bool is_idle();
  bool has_memtable_rows();
  /// Checks all files, and returns `last_foreign_change()`.
  uint64_t find_last_foreign_change();
  /// Throws, once, if rows of the memtable were given up since the last call.
  void report_unsavable_rows();

  /// Set by every write of this process, and cleared by `close`.
  std::atomic<bool> was_written = false;

  // These need the state mutex.

  /// Returns the snapshot including the memtable, or null if the table does not exist.
  SnapshotPtr visible();
  const SchemaPtr& schema() const { return saved_.schema(); }
  BlockCodec codec() { return file_state().image ? file_state().image->header.codec() : codec_in_memory; }
  TableEpoch epoch() const { return lock_file_.epoch(); }
  /// Reserves `count` row ids across all processes and returns the id before the first.
  RowId take_ids(uint64_t count);
  bool give_back_ids(RowId first, RowId last, uint64_t incarnation);
  std::optional<RowId> add_to_memtable(const SchemaPtr& seen, std::span<const Value> row);
  bool is_due_for_auto_flush() const;
  Unflushed unflushed() const;
  /// Returns the logical time at which this process last noticed a change that was not its own.
  uint64_t last_foreign_change() const { return last_foreign_change_; }
  /// Tells whether a rewrite would give back most of the table's space. It needs `lock_in_process` too.
  bool is_mostly_dead();
  /// Records that rows of the memtable are given up, since a change by another process leaves no place for them.
  void note_unsavable_rows(uint64_t rows, std::string_view reason);

  uint64_t local_steps = 0;
  bool changed_by_id = false;
  AutoFlush auto_flush;
  BlockCodec codec_in_memory = BlockCodec::none;

  // The write lock. It is recursive: one thread may take it any number of times.

  void lock(CallContext&);
  void unlock();
  /// Takes only the mutex, which excludes the writers of this process.
  [[nodiscard]] std::unique_lock<std::recursive_timed_mutex> lock_in_process(CallContext&);

  // These need the write lock.

  /// Refreshes the state, and runs crash recovery if the previous writer did not finish.
  void begin_write(CallContext&);

  /// Syncs all files of a table that was never synced. From then on its writers protect them against power cuts.
  void sync_first_time();

  /// Announces, before the files change, that the rows or these columns are about to go.
  void begin_truncation();
  void begin_dropping_columns(std::span<const size_t> positions);

  /// Returns the snapshot without the memtable.
  SnapshotPtr saved();
  std::vector<ChangeSet> memtable_changes(CallContext&);
  /// Returns false if no row of `saved()` has this integer, date, timestamp or text in the column. Very rarely it
  /// returns true although there is none. It builds no snapshot for single rows that were inserted since the last one.
  bool may_hold_key(int column, const Value&, CallContext&);

  TableFiles& files() { return files_; }
  FileState& file_state() { return loader_.state(); }

  /// Runs steps that modify files. If one throws, the cached file state is invalidated and the next writer recovers.
  void modify_files(FunctionRef<void()> steps);

  // A change is published in three steps, which `publish_atomically` takes for all tables together: lock the state
  // mutex, record what the table has become, and call `finish_publishing`.

  std::mutex& state_mutex() { return mutex_; }

  void note(std::vector<ChangeSet>, SnapshotPtr with_them = nullptr);
  void note_row(RowId, std::span<const Value>);
  void note_files_changed() { files_changed_ = true; }
  void note_new_incarnation(uint64_t last_id);
  void clear_memtable();
  /// Advances the epoch.
  void finish_publishing();

  /// Reads the files again after a step that changed no rows.
  void reload();
  /// Compacts all side files into row groups, and removes them.
  void compact(CallContext&);
  /// Does the same into a new file, without any dead space.
  void rewrite(CallContext&);
  /// Compacts side files that have grown large, and removes those that are compacted already. Errors are swallowed: the
  /// preceding change stands, and the next writer tries again.
  void maybe_compact(CallContext&);

  /// Removes the constraints from the table's entry in the schema registry, once the footer durably has them.
  void forget_declared_constraints(CallContext&);

  /// Makes the table appear after `build` has listed it in the catalog and returned its rows. Until then it looks like
  /// an interrupted DROP, so a crash leaves no table.
  void create(CallContext&, FunctionRef<SnapshotPtr()> build);
  /// Throws only while the table is still there. What cannot be removed is left to the next holder of the lock.
  void drop(CallContext&);
  void finish_interrupted_drop(CallContext&);

  void reset_after_fork();

 private:
  void refresh(Refresh);
  void adapt_memtable();
  void finish_compaction(CallContext&);
  void recover(bool writer_crashed, CallContext&);
  /// Hides the table from all processes. If this process crashes before `end_create_or_drop`, the next holder of the
  /// lock finishes the DROP.
  void hide(Sync);
  void remove_files();
  void finish_drop(Sync, CallContext&);
  Sync sync_for_drop(const CallContext&) const;
  void end_create_or_drop(SnapshotPtr rows = nullptr);
  void move_epoch();
  void invalidate();

  Catalog& catalog_;
  const std::string name_;
  const TablePaths paths_;
  const bool in_memory_;
  const DerivedFiles derived_files_;
  LockFile lock_file_;

  // The in-process half of the write lock, and what it guards.
  std::recursive_timed_mutex write_mutex_;
  int lock_depth_ = 0;
  TableLoader loader_;
  TableFiles files_;
  bool files_changed_ = false;
  uint64_t retry_compaction_at_ = 0;  // After a failed compaction, the size that the side files must reach for another.

  // The state mutex, and what it guards.
  std::mutex mutex_;
  /// True from `begin_write` until the write lock is released. Changing it needs both locks.
  bool writing_ = false;
  LazySnapshot saved_;
  uint64_t incarnation_ = 0;
  uint64_t last_foreign_change_ = 0;
  std::optional<Memtable> memtable_;
  uint64_t unsavable_rows_ = 0;
  std::string unsavable_reason_;
  SnapshotPtr visible_;       // Caches the snapshot including the memtable, while there is one.
  SnapshotPtr visible_from_;  // The snapshot that `visible_` was built from.
};

}  // namespace quorvane
