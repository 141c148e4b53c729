#include "storage/table/table.h"

#include <algorithm>

#include "base/error.h"
#include "storage/index/index_manager.h"
#include "storage/on_demand/on_demand_storage.h"
#include "storage/statistics/statistics.h"
#include "storage/table/pinned_snapshots.h"
#include "storage/table/table_writer.h"

namespace quorvane {
namespace {

/// Waits only briefly, to avoid a deadlock: the caller may already hold the lock of a table that it writes, so these
/// locks may be taken out of order.
void try_to_lock(std::optional<TableLocks>& locks, std::span<const TablePtr> tables, const CallContext& context) {
  CallContext brief{.lock_deadline = Deadline::clock::now() + std::chrono::milliseconds(20),
                    .durability = context.durability};
  try {
    locks.emplace(std::vector(tables.begin(), tables.end()), brief);
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::would_block) throw;
  }
}

/// Compacts or rewrites a locked table. Its rows stay the same, so what ANALYZE has found out still holds.
void reorganize(Table& table, void (OnDemandStorage::*step)(CallContext&), CallContext& context) {
  OnDemandStorage& storage = table.state();
  keeping_table_stats(table, [&] { storage.modify_files([&] { (storage.*step)(context); }); });
}

}  // namespace

Table::Table(DatabasePtr database, Catalog& catalog, std::string name, const Path& path)
    : database_(std::move(database)),
      state_(std::make_unique<OnDemandStorage>(
          catalog, std::move(name), path, database_->in_memory(),
          DerivedFiles{.remove = [path] { remove_index_files(path); }, .sync = [path] { sync_index_files(path); }})) {}

Table::~Table() = default;

const std::string& Table::name() const { return state_->name(); }

const Path& Table::path() const { return state_->path(); }

SnapshotPtr Table::snapshot() {
  auto guard = state_->lock_state(Refresh::table_file);
  return state_->visible();
}

SchemaPtr Table::schema() {
  auto guard = state_->lock_state(Refresh::table_file);
  return state_->schema();
}

bool Table::is_current(const Snapshot& snapshot) {
  auto guard = state_->lock_state(Refresh::all_files);
  return state_->visible().get() == &snapshot;
}

BlockCodec Table::compression() {
  auto guard = state_->lock_state(Refresh::table_file);
  return state_->codec();
}

TableEpoch Table::epoch() {
  auto guard = state_->lock_state(Refresh::epoch_only);
  return state_->epoch();
}

uint64_t Table::local_epoch() {
  auto guard = state_->lock_state(Refresh::table_file);
  return state_->lock_file().made_distinct(number_of(state_->epoch())) + state_->local_steps;
}

RowIds Table::take_ids(uint64_t count) {
  auto guard = state_->lock_state(Refresh::table_file);
  RowId before = state_->take_ids(count);
  guard.unlock();
  return ids_after(before, count);
}

bool Table::give_back_ids(RowId first, RowId last, uint64_t incarnation) {
  return state_->give_back_ids(first, last, incarnation);
}

int64_t Table::reserved_numbers() { return state_->reserved_numbers(); }

void Table::reserve_numbers(int64_t last) { state_->reserved_numbers() = last; }

void Table::give_back_numbers(int64_t before, int64_t last) {
  state_->reserved_numbers().compare_exchange_strong(last, before);
}

std::optional<RowId> Table::insert_into_memtable(const SchemaPtr& seen, std::span<const Value> row,
                                                 CallContext& context) {
  auto no_writers = state_->lock_in_process(context);
  // A TRUNCATE is visible before its incarnation is. A row taken in between would be discarded with the old ones.
  std::optional<TableLocks> after_truncation;
  if (state_->lock_file().counters().activity == Activity::truncating)
    after_truncation.emplace(std::vector{shared_from_this()}, context);
  auto guard = state_->lock_state(state_->has_memtable_rows() ? Refresh::epoch_only : Refresh::table_file);
  if (state_->is_due_for_auto_flush()) {
    guard.unlock();
    flush_memtable(context);
    guard = state_->lock_state(Refresh::epoch_only);
  }
  PinnedSnapshots::hand_over(std::array{this});
  std::optional<RowId> id = state_->add_to_memtable(seen, row);
  if (!id || !state_->is_due_for_auto_flush()) return id;
  guard.unlock();
  try {
    flush_memtable(context);
  } catch (const Error&) {
    // The row is in the memtable, so this call has succeeded. The next call retries the flush and reports the error.
  }
  return id;
}

void Table::flush_memtable(CallContext& context) {
  // Every writer flushes the memtable before its own change.
  if (state_->has_memtable_rows()) TableWriter(shared_from_this(), context, Locking::alone).publish();
}

void Table::flush(CallContext& context) {
  save(context);
  state_->report_unsavable_rows();
}

void Table::save(CallContext& context) {
  flush_memtable(context);
  bool is_mostly_dead = false;
  {
    auto no_writers = state_->lock_in_process(context);
    auto guard = state_->lock_state(Refresh::table_file);
    state_->changed_by_id = false;
    if (state_->in_memory()) return;
    is_mostly_dead = state_->is_mostly_dead();
  }

  if (state_->files().sync_before_naming() == Sync::no) {
    TableLocks lock({shared_from_this()}, context);
    state_->sync_first_time();
  }
  state_->files().sync_all();
  if (!is_mostly_dead) return;
  try {
    TableLocks lock({shared_from_this()}, context);
    if (state_->file_state().image) reorganize(*this, &OnDemandStorage::rewrite, context);
  } catch (const Error&) {
    // All is saved. The space stays in use, for example on a disk that has no room for the copy.
  }
}

void Table::write_checkpoint(CallContext& context) {
  if (file_stamp(TablePaths(path()).log)) {
    TableLocks lock({shared_from_this()}, context);
    if (state_->file_state().log.end > 0) reorganize(*this, &OnDemandStorage::compact, context);
  }
  IndexManager(*this).write_checkpoints(context);
}

void Table::close(CallContext& context) {
  flush_memtable(context);
  // The flag is cleared first, so that a write of another thread meanwhile sets it for the next call.
  if (state_->was_written.exchange(false)) {
    try {
      save(context);
      write_checkpoint(context);
    } catch (const Error&) {
      state_->was_written = true;
      throw;
    }
  } else {
    try {
      CallContext impatient{.lock_deadline = Deadline::clock::now(), .durability = context.durability};
      auto guard = state_->lock_state(Refresh::table_file);
      // Only a write may make an older state final, so that `integrity_check` keeps reporting the loss until then.
      if (state_->file_state().rows_before_fallback) return;
      guard.unlock();
      write_checkpoint(impatient);
    } catch (const Error&) {
      // The table is read-only, damaged, or in use by a writer, whose own `close` will do this.
    }
  }
  state_->report_unsavable_rows();
}

Unflushed Table::unflushed() {
  auto guard = state_->lock_state(Refresh::epoch_only);
  return state_->unflushed();
}

void Table::set_auto_flush(AutoFlush limits) {
  auto guard = state_->lock_state(Refresh::epoch_only);
  state_->auto_flush = limits;
}

std::vector<SnapshotPtr> consistent_snapshots(std::span<const TablePtr> tables, CallContext& context) {
  constexpr int kTriesWithoutLocks = 8;
  for (int tries = 1;; ++tries) {
    context.check_cancelled();
    std::optional<TableLocks> locks;
    if (tries % kTriesWithoutLocks == 0) try_to_lock(locks, tables, context);
    std::vector<SnapshotPtr> snapshots;
    for (const TablePtr& table : tables) snapshots.push_back(table->snapshot());
    auto is_current = [](const TablePtr& table, const SnapshotPtr& snapshot) { return table->is_current(*snapshot); };
    if (locks || tables.size() < 2 || std::ranges::equal(tables, snapshots, is_current)) return snapshots;
  }
}

}  // namespace quorvane
