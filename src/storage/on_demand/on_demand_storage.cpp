#include "storage/on_demand/on_demand_storage.h"

#include <algorithm>

#include "base/assert.h"
#include "base/try_lock.h"
#include "data/storage_error.h"
#include "storage/catalog/catalog.h"
#include "storage/format/stale_temporaries.h"
#include "storage/on_demand/compaction.h"
#include "storage/scan/segment_search.h"

namespace quorvane {
namespace {

constexpr uint64_t kAutoFlushRowsOfNewTables = 100'000;

constexpr uint64_t kBytesBetweenCompactionAttempts = 1 << 20;

std::atomic<uint64_t> logical_time = 0;

bool is_writing(Activity activity) { return activity == Activity::writing || activity == Activity::truncating; }

void raise_to(std::atomic<uint64_t>& counter, uint64_t least) {
  for (uint64_t seen = counter; seen < least && !counter.compare_exchange_weak(seen, least);) {
  }
}

}  // namespace

uint64_t next_logical_time() { return ++logical_time; }

OnDemandStorage::OnDemandStorage(Catalog& catalog, std::string name, const Path& path, bool in_memory,
                                 DerivedFiles derived_files)
    : catalog_(catalog),
      name_(std::move(name)),
      paths_(path),
      in_memory_(in_memory),
      derived_files_(std::move(derived_files)),
      lock_file_(path),
      loader_(catalog, name_, paths_, lock_file_),
      files_(paths_, loader_.state(), lock_file_) {}

// Reading

void OnDemandStorage::refresh(Refresh how) {
  if (how == Refresh::epoch_only && !loader_.counters_have_moved()) return;
  // While a writer is active, or after one has crashed, the files may be ahead of the epoch. Trusting the epoch then
  // would show a COMMIT in the tables that are loaded afresh but not in the others.
  bool is_quiet = !is_writing(lock_file_.counters().activity);
  if (how == Refresh::table_file && is_quiet && !loader_.may_be_stale()) return;
  // Without a lock file the epoch never moves, so this process counts the changes that it sees.
  SnapshotPtr unshared = saved_ && !lock_file_.is_shared() ? saved_.get() : nullptr;
  const uint64_t changes_before = loader_.changes_found();
  loader_.reload(saved_);
  if (!writing_ && loader_.changes_found() != changes_before) {
    last_foreign_change_ = next_logical_time();
    files_.note_foreign_change();
  }
  if (unshared && (!saved_ || saved_.get() != unshared)) ++local_steps;
  incarnation_ = loader_.incarnation();
  adapt_memtable();
}

void OnDemandStorage::adapt_memtable() {
  if (!memtable_) return;
  const SharedCounters& counters = lock_file_.counters();
  // A DROP may still be called off until it starts a new incarnation.
  if (!saved_ && counters.activity == Activity::dropping && memtable_->incarnation() == lock_file_.incarnation())
    return;
  // If the files have the memtable's rows, a flush wrote them and then reported an error.
  if (!saved_ || memtable_->incarnation() != incarnation_ || saved_.get()->locate(memtable_->first_id()))
    return clear_memtable();
  auto dropped = counters.column_drops.positions(memtable_->column_drops(), file_state().column_drops);
  if (dropped && memtable_->follow(saved_.schema(), *dropped)) return;
  note_unsavable_rows(memtable_->rows(), "its columns were changed in a way that cannot be retraced");
  clear_memtable();
}

void OnDemandStorage::note_unsavable_rows(uint64_t rows, std::string_view reason) {
  if (std::exchange(unsavable_rows_, unsavable_rows_ + rows) == 0) unsavable_reason_ = reason;
}

void OnDemandStorage::report_unsavable_rows() {
  std::lock_guard guard(mutex_);
  if (uint64_t rows = std::exchange(unsavable_rows_, 0))
    throw Error{ErrorKind::constraint,
                concat(rows, rows == 1 ? " buffered row" : " buffered rows", " of table '", name_),
                "' could not be saved after another process changed the table: ", unsavable_reason_};
}

uint64_t OnDemandStorage::find_last_foreign_change() {
  std::lock_guard guard(mutex_);
  if (!writing_ && !in_memory_) refresh(Refresh::all_files);
  return last_foreign_change_;
}

bool OnDemandStorage::is_mostly_dead() {
  // After a fallback the dead bytes may be all that is left of lost rows.
  return !file_state().rows_before_fallback && quorvane::is_mostly_dead(*saved_.get(), file_state());
}

std::unique_lock<std::mutex> OnDemandStorage::lock_state(Refresh how) {
  std::unique_lock guard(mutex_);
  if (!writing_ && !in_memory_) refresh(how);
  if (!saved_) throw table_does_not_exist(name_);
  return guard;
}

SnapshotPtr OnDemandStorage::find_snapshot() {
  std::lock_guard guard(mutex_);
  if (!writing_ && !in_memory_) refresh(Refresh::table_file);
  return visible();
}

bool OnDemandStorage::surely_exists() {
  std::lock_guard guard(mutex_);
  return saved_ && (writing_ || in_memory_ || !loader_.may_be_stale());
}

bool OnDemandStorage::is_idle() {
  std::lock_guard guard(mutex_);
  return in_memory_ ? !saved_ : !memtable_ && unsavable_rows_ == 0;
}

bool OnDemandStorage::has_memtable_rows() {
  std::lock_guard guard(mutex_);
  return memtable_.has_value();
}

SnapshotPtr OnDemandStorage::visible() {
  if (!saved_) return nullptr;
  const SnapshotPtr& saved = saved_.get();
  if (!memtable_) return saved;
  if (visible_ && visible_from_ == saved) return visible_;
  auto both = std::make_shared<Snapshot>(*saved);
  std::ranges::copy(memtable_->sealed().segments, std::back_inserter(both->segments));
  both->has_memtable_rows = true;
  both->recount();
  visible_from_ = saved;
  return visible_ = std::move(both);
}

// Row ids and the memtable

RowId OnDemandStorage::take_ids(uint64_t count) {
  std::atomic<uint64_t>& last_id = lock_file_.counters().last_id;
  if (incarnation_ == lock_file_.incarnation()) raise_to(last_id, number_of(file_state().highest_id));
  if (last_id > INT64_MAX - count) throw Error{ErrorKind::invalid_data, "Table '", name_, "' has run out of row ids"};
  return RowId{last_id.fetch_add(count)};
}

bool OnDemandStorage::give_back_ids(RowId first, RowId last, uint64_t incarnation) {
  uint64_t expected = number_of(last);
  return incarnation == lock_file_.incarnation() &&
         lock_file_.counters().last_id.compare_exchange_strong(expected, number_of(first) - 1);
}

std::optional<RowId> OnDemandStorage::add_to_memtable(const SchemaPtr& seen, std::span<const Value> row) {
  if (seen != saved_.schema() || (!memtable_ && !Memtable::accepts(*seen))) return std::nullopt;
  if (!in_memory_ && !lock_file_.is_shared()) return std::nullopt;
  RowId id{number_of(take_ids(1)) + 1};
  if (!memtable_) memtable_.emplace(seen, incarnation_, file_state().column_drops);
  memtable_->add(id, row);
  visible_ = nullptr;
  ++local_steps;
  return id;
}

bool OnDemandStorage::is_due_for_auto_flush() const {
  auto reaches = [](uint64_t amount, uint64_t limit) { return limit != 0 && amount >= limit; };
  return memtable_ && (reaches(memtable_->rows(), auto_flush.rows) || reaches(memtable_->bytes(), auto_flush.bytes));
}

Unflushed OnDemandStorage::unflushed() const {
  return {memtable_ ? memtable_->rows() : 0, memtable_ ? memtable_->bytes() : 0, changed_by_id};
}

// The write lock

std::unique_lock<std::recursive_timed_mutex> OnDemandStorage::lock_in_process(CallContext& context) {
  wait_for_lock(path(), context, [&] { return try_lock_briefly(write_mutex_); });
  return {write_mutex_, std::adopt_lock};
}

void OnDemandStorage::lock(CallContext& context) {
  auto guard = lock_in_process(context);
  if (lock_depth_ == 0 && !in_memory_) lock_file_.lock(context);
  ++lock_depth_;
  guard.release();
}

void OnDemandStorage::unlock() {
  std::lock_guard guard(write_mutex_, std::adopt_lock);
  if (--lock_depth_ > 0) return;
  files_.discard_unnamed_bytes();
  if (writing_) {
    std::atomic<Activity>& activity = lock_file_.counters().activity;
    if (is_writing(activity)) activity = Activity::none;
    std::lock_guard state(mutex_);
    writing_ = false;
  }
  if (!in_memory_) lock_file_.unlock();
}

// Writing

void OnDemandStorage::begin_write(CallContext& context) {
  QV_ASSERT(lock_depth_ > 0);
  if (writing_ || in_memory_) return;
  finish_interrupted_drop(context);
  std::atomic<Activity>& activity = lock_file_.counters().activity;
  // A writer clears `activity` when it unlocks, so any other value means that it crashed. Testing this flag is much
  // cheaper than calling stat() on every side file before each small write.
  bool writer_crashed = activity != Activity::none;
  {
    std::lock_guard guard(mutex_);
    refresh(writer_crashed || file_state().needs_recovery() ? Refresh::all_files : Refresh::table_file);
    if (!saved_) return;
    // The change may delete the row with the highest id, and that id must not be given out again.
    raise_to(lock_file_.counters().last_id, number_of(file_state().highest_id));
    writing_ = true;
  }
  activity = Activity::writing;
  lock_file_.counters().column_drops.settle(saved_.schema()->columns.size());
  if (writer_crashed || file_state().needs_recovery()) modify_files([&] { recover(writer_crashed, context); });
  if (context.durability != DurabilityLevel::fast) sync_first_time();
}

void OnDemandStorage::sync_first_time() {
  QV_ASSERT(lock_depth_ > 0);
  if (files_.sync_before_naming() == Sync::yes) return;
  BlobStore(path()).sync_all();
  derived_files_.sync();
  files_.note_foreign_change();
  files_.sync_all();
  catalog_.sync();
  std::atomic<uint64_t>& never_synced = lock_file_.counters().never_synced;
  never_synced = 0;
  try {
    lock_file_.sync();
  } catch (const Error&) {
    never_synced = 1;
    throw;
  }
}

void OnDemandStorage::begin_truncation() { lock_file_.counters().activity = Activity::truncating; }

void OnDemandStorage::begin_dropping_columns(std::span<const size_t> positions) {
  lock_file_.counters().column_drops.begin(positions, saved()->schema->columns.size());
}

void OnDemandStorage::recover(bool writer_crashed, CallContext& context) {
  if (writer_crashed) remove_stale_temp_files(path().parent_path());
  files_.recover(context);
  move_epoch();
  reload();
  if (file_state().needs_compaction) compact(context);
}

void OnDemandStorage::compact(CallContext& context) {
  files_.compact(*saved(), file_state().image, context);
  finish_compaction(context);
}

void OnDemandStorage::rewrite(CallContext& context) {
  const SnapshotPtr rows = saved();
  files_.rewrite(*rows, keep_columns(*rows->schema), context);
  finish_compaction(context);
}

void OnDemandStorage::finish_compaction(CallContext& context) {
  retry_compaction_at_ = 0;
  move_epoch();
  reload();
  if (!file_state().compacted_flags()) return;
  files_.recover(context);
  reload();
}

void OnDemandStorage::maybe_compact(CallContext& context) {
  if (in_memory_) return;
  const uint64_t appended = file_state().appended_bytes();
  const bool is_due = appended >= retry_compaction_at_ && is_due_for_compaction(file_state());
  if (!is_due && !file_state().compacted_flags()) return;
  try {
    modify_files([&] {
      if (!file_state().compacted_flags()) return compact(context);
      files_.recover(context);
      reload();
    });
  } catch (const Error&) {
    retry_compaction_at_ = appended + kBytesBetweenCompactionAttempts;
  }
}

void OnDemandStorage::reload() {
  std::lock_guard guard(mutex_);
  refresh(Refresh::all_files);
}

SnapshotPtr OnDemandStorage::saved() {
  std::lock_guard guard(mutex_);
  return saved_.get();
}

std::vector<ChangeSet> OnDemandStorage::memtable_changes(CallContext& context) {
  std::lock_guard guard(mutex_);
  return memtable_ ? memtable_->as_changes(context) : std::vector<ChangeSet>{};
}

bool OnDemandStorage::may_hold_key(int column, const Value& key, CallContext& context) {
  std::unique_lock guard(mutex_);
  if (saved_.buffered_rows().contains(column, key)) return true;
  const SnapshotPtr rest = saved_.without_buffered_rows();
  guard.unlock();
  return quorvane::may_hold_key(*rest, column, key, context);
}

void OnDemandStorage::move_epoch() { ++lock_file_.counters().epoch; }

void OnDemandStorage::modify_files(FunctionRef<void()> steps) {
  QV_ASSERT(lock_depth_ > 0);
  try {
    steps();
  } catch (...) {
    invalidate();
    throw;
  }
}

/// Leaves `activity` set, so that the next writer of any process runs crash recovery.
void OnDemandStorage::invalidate() {
  std::lock_guard guard(mutex_);
  if (in_memory_ || !std::exchange(writing_, false)) return;
  loader_.forget();
  move_epoch();
}

void OnDemandStorage::finish_publishing() {
  QV_ASSERT(lock_depth_ > 0);
  was_written = true;
  move_epoch();
  if (std::exchange(files_changed_, false)) {
    refresh(Refresh::all_files);
    if (saved_) lock_file_.counters().column_drops.settle(saved_.schema()->columns.size());
    return;
  }
  loader_.note_epoch(epoch());
  saved_.set_epoch(epoch());
}

void OnDemandStorage::note(std::vector<ChangeSet> changes, SnapshotPtr with_them) {
  for (ChangeSet& change : changes) {
    if (!change.insert_ids.empty())
      file_state().highest_id = std::max(file_state().highest_id, change.insert_ids.back());
    if (!with_them) saved_.add(std::move(change));
  }
  if (!with_them) return;
  auto next = std::make_shared<Snapshot>(*with_them);
  next->incarnation = incarnation_;
  next->epoch = TableEpoch{number_of(epoch()) + 1};
  saved_ = LazySnapshot(std::move(next));
}

void OnDemandStorage::note_row(RowId id, std::span<const Value> row) {
  file_state().highest_id = std::max(file_state().highest_id, id);
  saved_.add_row(id, row);
}

void OnDemandStorage::note_new_incarnation(uint64_t last_id) {
  // A thread that takes an id without the lock reads the incarnation first. Incrementing it on both sides of the reset
  // ensures that no id from before the reset is paired with the final incarnation.
  SharedCounters& counters = lock_file_.counters();
  ++counters.incarnation;
  counters.last_id = last_id;
  counters.reserved_numbers = 0;
  ++counters.incarnation;
  incarnation_ = lock_file_.incarnation();
  file_state().highest_id = {};
  changed_by_id = false;
  clear_memtable();
}

void OnDemandStorage::clear_memtable() {
  memtable_.reset();
  visible_ = visible_from_ = nullptr;
}

void OnDemandStorage::forget_declared_constraints(CallContext& context) {
  std::optional<TableSchema> declared = catalog_.declared_schema(name_);
  if (!declared || !declared->has_constraints()) return;
  if (!file_state().image->footer.schema->has_constraints()) {
    files_.write_schema(saved()->schema, context);
    reload();
  }
  files_.sync_all();
  for (Column& column : declared->columns) column.constraints = {};
  catalog_.declare_schema(name_, *declared, context);
  catalog_.sync();
}

// Creating and dropping

void OnDemandStorage::finish_interrupted_drop(CallContext& context) {
  if (in_memory_) return;
  {
    std::lock_guard guard(mutex_);
    lock_file_.attach_to_locked_file();
  }
  if (lock_file_.counters().activity != Activity::dropping) return;
  hide(sync_for_drop(context));
  finish_drop(sync_for_drop(context), context);
}

Sync OnDemandStorage::sync_for_drop(const CallContext& context) const {
  return in_memory_ ? Sync::no : std::max(sync_for(context), files_.sync_before_naming());
}

void OnDemandStorage::hide(Sync sync) {
  std::atomic<Activity>& activity = lock_file_.counters().activity;
  const Activity before = activity.exchange(Activity::dropping);
  try {
    // This is the decision. If files were removed before it is durable, a power cut would leave half a table.
    if (sync == Sync::yes) {
      lock_file_.sync();
      sync_directory_of(path());
    }
  } catch (const Error&) {
    activity = before;
    throw;
  }
  std::lock_guard guard(mutex_);
  note_new_incarnation(0);
  lock_file_.counters().created_incarnation = lock_file_.counters().incarnation.load();
  move_epoch();
  saved_ = {};
  file_state() = {.restarts = file_state().restarts + 1};
  loader_.forget();
  codec_in_memory = BlockCodec::none;
  unsavable_rows_ = 0;
  was_written = false;
  writing_ = true;
}

void OnDemandStorage::remove_files() {
  if (in_memory_) return;
  modify_files([&] {
    files_.remove_all();
    derived_files_.remove();
  });
}

void OnDemandStorage::end_create_or_drop(SnapshotPtr rows) {
  std::lock_guard guard(mutex_);
  if (rows) auto_flush = {.rows = kAutoFlushRowsOfNewTables};
  if (in_memory_ && rows) {
    lock_file_.counters().last_id = number_of(rows->highest_id());
    note({}, std::move(rows));
  }
  lock_file_.counters().activity = Activity::none;
  move_epoch();
  writing_ = false;
}

void OnDemandStorage::create(CallContext& context, FunctionRef<SnapshotPtr()> build) {
  const Sync sync = in_memory_ ? Sync::no : sync_for(context);
  hide(sync);
  SnapshotPtr rows;
  try {
    // While the table is hidden, the order in which its files reach the disk does not matter.
    lock_file_.counters().never_synced = !in_memory_;
    remove_files();
    rows = build();
    if (sync == Sync::yes) sync_first_time();
  } catch (...) {
    try {
      finish_drop(sync, context);
    } catch (const Error&) {
      // The table stays hidden, and the next holder of its lock removes the remains.
    }
    throw;
  }
  end_create_or_drop(std::move(rows));
  was_written = true;
  if (sync == Sync::yes) lock_file_.sync();
}

void OnDemandStorage::drop(CallContext& context) {
  hide(sync_for_drop(context));
  try {
    finish_drop(sync_for_drop(context), context);
  } catch (const Error&) {
    // The table is gone for everybody, so the DROP has succeeded.
  }
}

void OnDemandStorage::finish_drop(Sync sync, CallContext& context) {
  modify_files([&] {
    const std::string listed = in_memory_ ? name_ : catalog_.owner_of(path()).value_or(name_);
    remove_files();
    catalog_.remove(listed, context);
    if (sync == Sync::yes) catalog_.sync();
  });
  end_create_or_drop();
  if (!in_memory_) remove_stale_temp_files(path().parent_path());
}

void OnDemandStorage::reset_after_fork() {
  bool was_changing = !mutex_.try_lock();
  std::construct_at(&mutex_);
  std::construct_at(&write_mutex_);
  files_.reset_after_fork();
  lock_file_.close_inherited_handle();
  // State that another thread was modifying at the fork may be inconsistent. It is leaked and loaded again from the
  // files.
  if (was_changing || lock_depth_ > 0) {
    if (!in_memory_) std::construct_at(&saved_);
    std::construct_at(&memtable_);
    std::construct_at(&visible_);
    std::construct_at(&visible_from_);
    std::construct_at(&loader_, catalog_, name_, paths_, lock_file_);
    std::construct_at(&files_, paths_, loader_.state(), lock_file_);
  }
  lock_depth_ = 0;
  writing_ = false;
  clear_memtable();
  unsavable_rows_ = 0;
  was_written = false;
}

}  // namespace quorvane
