// The full-text index of one table. Any thread may use it.
//
// Writers do no index maintenance. The index reflects one snapshot of the table, and a search that brings another makes
// it catch up by their difference. So no method, process, transaction or crash can make it miss a row, and its files
// are only a cache, except for explicit documents. The engine never takes the table's lock, since its callers may hold
// that.
#pragma once

#include <atomic>
#include <mutex>

#include "fts/background_task.h"
#include "fts/fuzzy.h"
#include "fts/index_store.h"
#include "fts/pending_ops.h"
#include "storage/table/table.h"

namespace quorvane::fts {

class FtsEngine {
 public:
  /// Touches no file.
  explicit FtsEngine(TablePtr);
  ~FtsEngine();

  Table& table() const { return *table_; }

  /// New columns count from the next search on, and the other settings when the index file is next read or written.
  void configure(const FtsConfig&);
  FuzzyConfig fuzzy_config() const;
  void set_fuzzy_config(FuzzyConfig);

  /// Loads the index from its files, unless that has been done.
  void open(CallContext&);

  /// Indexes the table's rows, on a thread of its own if they are many, and then starts a background flush.
  void backfill(CallContext&);

  // These wait for a running backfill.

  /// Returns the index as it is for the snapshot, which may be old or a transaction's.
  FtsIndexStatePtr state_for(const SnapshotPtr&, CallContext&);
  /// Does the same for a search: it is counted, and gets the error of a background backfill.
  FtsIndexStatePtr begin_search(const SnapshotPtr&, CallContext&);
  uint64_t search_count() const { return search_count_; }

  /// Adds, replaces and removes explicit documents. Each holds until the indexed text of its row changes.
  void fts_index_documents(IndexChange, CallContext&);

  // These wait for both background threads, and report their errors.

  /// Catches up and saves all changes durably.
  void flush_fts_engine(CallContext&);
  /// Merges the layers and writes a new index file.
  void compact(CallContext&);
  /// Cancels the backfill, and keeps the engine from writing any file again. Searches still work.
  void detach_from_files(CallContext&);

  /// Catches up and flushes after a write. It neither starts a backfill nor waits for one.
  void keep_up(CallContext&);

  /// Waits for both threads and flushes. It throws only if explicit documents could not be saved.
  void close(CallContext&);
  /// Tells whether the engine can be dropped without waiting for a thread or losing explicit documents.
  bool is_idle();

 private:
  enum class FlushMode { automatic, new_index_file };

  bool is_backfilling() const { return backfill_thread_.is_running(); }
  FtsIndexStatePtr state() const;
  FtsConfig config() const;
  void publish(FtsIndexState);
  bool reflects(const FtsIndexState*, const SnapshotPtr&) const;
  TableVersion version_of(const FtsIndexState&) const;

  // These need `update_mutex_`.
  void load(CallContext&);
  std::optional<FtsIndexState> read_files(const SnapshotPtr&, IndexStore::Access, CallContext&);
  void advance(const SnapshotPtr&, CallContext&);
  void merge_foreign_changes(CallContext&);

  FtsIndexStatePtr update(CallContext&);
  void start_background_flush(CallContext&);
  void join_background_threads(CallContext&);
  void flush(FlushMode, Sync, CallContext&);
  std::optional<FtsIndexState> write_changes(const FtsIndexState&, const PendingOps&, Sync, CallContext&);

  const TablePtr table_;
  std::atomic<uint64_t> search_count_ = 0;
  std::atomic<bool> needs_rebuild_ = true;  // No files were found, and the rows have not been indexed yet.
  std::atomic<bool> is_detached_ = false;

  // The locks are taken in this order. The lock of the files comes after `update_mutex_`.

  /// Held for a whole flush. It guards `files_` once the index is loaded; loading holds `update_mutex_` instead.
  std::timed_mutex flush_mutex_;
  std::optional<IndexStore> files_;  // Nothing in an in-memory database.

  /// Held by the one thread that makes the next state. It guards `pending_ops_`.
  std::timed_mutex update_mutex_;
  PendingOps pending_ops_;

  mutable std::mutex mutex_;  // Guards what follows, and is held only for moments.
  FtsIndexStatePtr state_;    // Null until the index is loaded.
  FtsConfig config_;
  FuzzyConfig fuzzy_config_;

  // The threads use all of the above, so they end first. A backfill starts a flush.
  BackgroundTask flush_thread_;
  BackgroundTask backfill_thread_;
};

using FtsEnginePtr = std::shared_ptr<FtsEngine>;

}  // namespace quorvane::fts
