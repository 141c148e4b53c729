#include "storage/on_demand/on_demand_storage.h"

#include <algorithm>

#include "data/storage_error.h"
#include "storage/catalog/catalog.h"
#include "storage/format/stale_temporaries.h"
#include "storage/table/pinned_snapshots.h"

namespace quorvane {
namespace {

constexpr uint64_t kAutoFlushRowsOfNewTables = 100'000;

std::atomic<uint64_t> epoch_steps = 0;

void raise_to(std::atomic<uint64_t>& word, uint64_t least) {
  for (uint64_t seen = word; seen < least && !word.compare_exchange_weak(seen, least);) {
  }
}

}  // namespace

uint64_t epoch_bump_generation() { return epoch_steps; }

OnDemandStorage::OnDemandStorage(Catalog& catalog, std::string name, const Path& path, bool in_memory)
    : catalog_(catalog),
      name_(std::move(name)),
      paths_(path),
      in_memory_(in_memory),
      lock_file_(path),
      reader_(catalog, name_, paths_, lock_file_),
      files_(paths_, reader_.state(), catalog.files()) {}

// Reading

void OnDemandStorage::refresh(Look how) {
  if (how == Look::at_words && !reader_.words_have_moved()) return;
  // While a writer is at work, or after one has died, the files may be ahead of the epoch: a COMMIT would show in the
  // tables that are read anew and not in the others.
  bool is_settled = lock_file_.words().activity != Activity::writing;
  if (how == Look::at_table_file && is_settled && !reader_.may_be_stale()) return;
  // Without a lock file the epoch stands still, so the process counts the changes that it sees.
  SnapshotPtr unshared = saved_ && !lock_file_.is_shared() ? saved_.get() : nullptr;
  ImagePtr before = file_state().image;
  reader_.look(saved_);
  if (unshared && (!saved_ || saved_.get() != unshared)) ++unsaved_steps;
  incarnation_ = reader_.incarnation();
  follow_with_unsaved_rows(before);
}

void OnDemandStorage::follow_with_unsaved_rows(const ImagePtr& before) {
  if (!unsaved_) return;
  // Rows that the files have were saved by a step that then reported an error.
  if (!saved_ || unsaved_->incarnation() != incarnation_ || saved_.get()->locate(unsaved_->first_id()))
    return note_unsaved_rows_saved();
  const ImagePtr& image = file_state().image;
  bool same_file = before && image && before->stamp.same_file(image->stamp);
  unsaved_->follow(saved_.schema(), same_file ? FileNow::same : before ? FileNow::replaced : FileNow::first);
}

std::unique_lock<std::mutex> OnDemandStorage::look(Look how) {
  std::unique_lock guard(mutex_);
  if (!writing_ && !in_memory_) refresh(how);
  if (!saved_) throw table_does_not_exist(name_);
  return guard;
}

SnapshotPtr OnDemandStorage::find_snapshot() {
  std::lock_guard guard(mutex_);
  if (!writing_ && !in_memory_) refresh(Look::at_table_file);
  return visible();
}

bool OnDemandStorage::surely_exists() {
  std::lock_guard guard(mutex_);
  return saved_ && (writing_ || in_memory_ || !reader_.may_be_stale());
}

bool OnDemandStorage::is_idle() {
  std::lock_guard guard(mutex_);
  return in_memory_ ? !saved_ : !unsaved_;
}

bool OnDemandStorage::has_unsaved_rows() {
  std::lock_guard guard(mutex_);
  return unsaved_.has_value();
}

SnapshotPtr OnDemandStorage::visible() {
  if (!saved_) return nullptr;
  const SnapshotPtr& saved = saved_.get();
  if (!unsaved_) return saved;
  if (visible_ && visible_from_ == saved) return visible_;
  auto both = std::make_shared<Snapshot>(*saved);
  std::ranges::copy(unsaved_->sealed().segments, std::back_inserter(both->segments));
  both->recount();
  visible_from_ = saved;
  return visible_ = std::move(both);
}

// Ids and unsaved rows

RowId OnDemandStorage::take_ids(uint64_t count) {
  std::atomic<uint64_t>& last_id = lock_file_.words().last_id;
  if (incarnation_ == lock_file_.incarnation()) raise_to(last_id, number_of(file_state().highest_id));
  if (last_id > INT64_MAX - count) throw Error{ErrorKind::invalid_data, "Table '", name_, "' has run out of row ids"};
  return RowId{last_id.fetch_add(count)};
}

bool OnDemandStorage::give_back_ids(RowId first, RowId last, uint64_t incarnation) {
  uint64_t expected = number_of(last);
  return incarnation == lock_file_.incarnation() &&
         lock_file_.words().last_id.compare_exchange_strong(expected, number_of(first) - 1);
}

std::optional<RowId> OnDemandStorage::add_unsaved(const SchemaPtr& seen, std::span<const Value> row) {
  if (seen != saved_.schema() || (!unsaved_ && !Memtable::suit(*seen))) return std::nullopt;
  if (!in_memory_ && !lock_file_.is_shared()) return std::nullopt;
  RowId id{number_of(take_ids(1)) + 1};
  if (!unsaved_) unsaved_.emplace(seen, incarnation_);
  unsaved_->add(id, row);
  visible_ = nullptr;
  ++unsaved_steps;
  return id;
}

bool OnDemandStorage::is_due_for_auto_flush() const {
  auto reaches = [](uint64_t amount, uint64_t limit) { return limit != 0 && amount >= limit; };
  return unsaved_ && (reaches(unsaved_->rows(), auto_flush.rows) || reaches(unsaved_->bytes(), auto_flush.bytes));
}

Unflushed OnDemandStorage::unflushed() const {
  return {unsaved_ ? unsaved_->rows() : 0, unsaved_ ? unsaved_->bytes() : 0, changed_by_id};
}

// The writers' lock

std::unique_lock<std::recursive_timed_mutex> OnDemandStorage::lock_in_process(CallContext& context) {
  if (!writers_.try_lock())
    wait_for_lock(path(), context, [&] { return writers_.try_lock_for(std::chrono::milliseconds(1)); });
  return {writers_, std::adopt_lock};
}

void OnDemandStorage::lock(CallContext& context) {
  auto guard = lock_in_process(context);
  if (lock_depth_ == 0 && !in_memory_) lock_file_.lock(context);
  ++lock_depth_;
  guard.release();
}

void OnDemandStorage::unlock() {
  std::lock_guard guard(writers_, std::adopt_lock);
  if (--lock_depth_ > 0) return;
  if (writing_) {
    Activity writing = Activity::writing;
    lock_file_.words().activity.compare_exchange_strong(writing, Activity::none);
    std::lock_guard state(mutex_);
    writing_ = false;
  }
  if (!in_memory_) lock_file_.unlock();
}

// Writing

void OnDemandStorage::prepare(CallContext& context) {
  if (writing_ || in_memory_) return;
  finish_interrupted_drop(context);
  std::atomic<Activity>& activity = lock_file_.words().activity;
  // The word stands for a look at the length of every side file, which would cost more than a small change does.
  bool writer_died = activity != Activity::none;
  {
    std::lock_guard guard(mutex_);
    refresh(writer_died || file_state().needs_repair() ? Look::at_all_files : Look::at_table_file);
    if (!saved_) return;
    // The change may take the highest id out of the files.
    raise_to(lock_file_.words().last_id, number_of(file_state().highest_id));
    writing_ = true;
  }
  activity = Activity::writing;
  if (writer_died || file_state().needs_repair()) change_files([&] { repair(writer_died, context); });
}

void OnDemandStorage::repair(bool writer_died, CallContext& context) {
  if (writer_died) remove_stale_temp_files(path().parent_path());
  files_.repair(context);
  move_epoch();
  reload();
  if (file_state().needs_compaction) fold(context);
}

void OnDemandStorage::fold(CallContext& context) {
  files_.fold(*saved(), file_state().image, context);
  move_epoch();
  reload();
  files_.repair(context);
  reload();
}

void OnDemandStorage::maybe_compact(CallContext& context) {
  if (in_memory_ || !(file_state().folded_flags() || is_due_for_fold(file_state()))) return;
  try {
    change_files([&] {
      if (!file_state().folded_flags()) return fold(context);
      files_.repair(context);
      reload();
    });
  } catch (const Error&) {
  }
}

void OnDemandStorage::reload() {
  std::lock_guard guard(mutex_);
  refresh(Look::at_all_files);
}

SnapshotPtr OnDemandStorage::saved() {
  std::lock_guard guard(mutex_);
  return saved_.get();
}

std::vector<ChangeSet> OnDemandStorage::unsaved_changes() {
  std::lock_guard guard(mutex_);
  return unsaved_ ? unsaved_->as_changes() : std::vector<ChangeSet>{};
}

void OnDemandStorage::move_epoch() {
  ++lock_file_.words().epoch;
  ++epoch_steps;
}

void OnDemandStorage::change_files(FunctionRef<void()> steps) {
  try {
    steps();
  } catch (...) {
    invalidate();
    throw;
  }
}

/// Leaves the activity as it is, so that the next writer, of whichever process, takes this one for dead.
void OnDemandStorage::invalidate() {
  std::lock_guard guard(mutex_);
  if (in_memory_ || !std::exchange(writing_, false)) return;
  reader_.forget();
  move_epoch();
}

void OnDemandStorage::publish(std::span<Table* const> tables, FunctionRef<void()> change) {
  struct Locked {
    std::span<Table* const> tables;
    ~Locked() {
      for (Table* table : tables) table->state().mutex_.unlock();
    }
  };
  for (Table* table : tables) table->state().mutex_.lock();
  Locked locked{tables};
  PinnedSnapshots::hand_over(tables);
  change();
  for (Table* table : tables) {
    OnDemandStorage& state = table->state();
    state.move_epoch();
    if (std::exchange(state.files_changed_, false)) {
      state.refresh(Look::at_all_files);
    } else {
      state.reader_.note_epoch(state.epoch());
      state.saved_.set_epoch(state.epoch());
    }
  }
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
  next->epoch = epoch() + 1;
  saved_ = LazySnapshot(std::move(next));
}

void OnDemandStorage::note_new_incarnation(uint64_t last_id) {
  // Whoever takes an id without the lock reads the life first, so no id from before the reset gets the final life.
  SharedCounters& words = lock_file_.words();
  ++words.incarnation;
  words.last_id = last_id;
  words.reserved_numbers = 0;
  ++words.incarnation;
  incarnation_ = lock_file_.incarnation();
  file_state().highest_id = {};
  changed_by_id = false;
  note_unsaved_rows_saved();
}

void OnDemandStorage::note_unsaved_rows_saved() {
  unsaved_.reset();
  visible_ = visible_from_ = nullptr;
}

void OnDemandStorage::forget_declared_constraints(CallContext& context) {
  std::optional<TableSchema> declared = catalog_.declared_schema(name_);
  if (!declared || !declared->has_constraints()) return;
  if (!file_state().image->footer.schema->has_constraints()) {
    files_.write_schema(saved()->schema, context);
    reload();
  }
  files_.sync(DurabilityLevel::safe);
  for (Column& column : declared->columns) column.constraints = {};
  catalog_.declare_schema(name_, *declared, context);
}

// Creating and dropping

void OnDemandStorage::finish_interrupted_drop(CallContext& context) {
  if (in_memory_) return;
  {
    std::lock_guard guard(mutex_);
    lock_file_.attach_to_locked_file();
  }
  if (lock_file_.words().activity == Activity::dropping) drop(context);
}

void OnDemandStorage::begin_drop() {
  {
    std::lock_guard guard(mutex_);
    lock_file_.words().activity = Activity::dropping;
    note_new_incarnation(0);
    lock_file_.words().created_incarnation = lock_file_.words().incarnation.load();
    move_epoch();
    saved_ = {};
    file_state() = {.restarts = file_state().restarts + 1};
    reader_.forget();
    codec_in_memory = BlockCodec::none;
    writing_ = true;
  }
  if (!in_memory_) change_files([&] { files_.remove_all(); });
}

void OnDemandStorage::end_absence(SnapshotPtr rows) {
  std::lock_guard guard(mutex_);
  if (rows) auto_flush = {.rows = kAutoFlushRowsOfNewTables};
  if (in_memory_ && rows) {
    lock_file_.words().last_id = number_of(rows->highest_id());
    note({}, std::move(rows));
  }
  lock_file_.words().activity = Activity::none;
  move_epoch();
  writing_ = false;
}

void OnDemandStorage::create(CallContext& context, FunctionRef<SnapshotPtr()> build) {
  SnapshotPtr rows;
  try {
    begin_drop();
    rows = build();
  } catch (...) {
    try {
      drop(context);
    } catch (const Error&) {
      // The table stays absent, and whoever gets its lock next removes the rest.
    }
    throw;
  }
  end_absence(std::move(rows));
}

void OnDemandStorage::drop(CallContext& context) {
  std::string listed = in_memory_ ? name_ : catalog_.owner_of(path()).value_or(name_);
  begin_drop();
  change_files([&] { catalog_.remove(listed, context); });
  end_absence();
  if (!in_memory_) remove_stale_temp_files(path().parent_path());
}

void OnDemandStorage::reset_after_fork() {
  bool was_changing = !mutex_.try_lock();
  std::construct_at(&mutex_);
  std::construct_at(&writers_);
  files_.reset_after_fork();
  lock_file_.forget_parents_lock();
  // What another thread was changing is left behind as it is, and read again from the files.
  if (was_changing || lock_depth_ > 0) {
    if (!in_memory_) std::construct_at(&saved_);
    std::construct_at(&unsaved_);
    std::construct_at(&visible_);
    std::construct_at(&visible_from_);
    std::construct_at(&reader_, catalog_, name_, paths_, lock_file_);
    std::construct_at(&files_, paths_, reader_.state(), catalog_.files());
  }
  lock_depth_ = 0;
  writing_ = false;
  note_unsaved_rows_saved();
}

}  // namespace quorvane
