#include "fts/engine.h"

#include <algorithm>

#include "base/sorted.h"
#include "base/try_lock.h"
#include "fts/catch_up.h"
#include "fts/errors.h"
#include "storage/table/table_version.h"

namespace quorvane::fts {
namespace {

constexpr uint64_t kMaxRowsInForeground = 100'000;

/// Waits without a deadline: the holder is indexing or writing, which takes as long as it takes.
std::unique_lock<std::timed_mutex> lock_cancellably(std::timed_mutex& mutex, CallContext& context) {
  while (!try_lock_briefly(mutex)) context.check_cancelled();
  return {mutex, std::adopt_lock};
}

/// Makes every document whose id the table has given out look outdated, so that it is analysed again or removed.
void suspect_all_rows(FtsIndexState& state, RowId highest) {
  std::vector<RowHash> rows;
  for (const FtsLayer& layer : state.layers)
    for (uint32_t document = 0; document < layer.index->document_count(); ++document)
      if (DocId id = layer.index->id(document); id > 0 && id <= number_of(highest)) rows.push_back({id, kUnknownText});
  state.rows.update(std::move(rows));
}

/// Wraps a background job so that it does not fail because its table has gone. The error would otherwise be reported
/// for the next table of that name.
auto while_table_exists(Table& table, auto job) {
  return [&table, job](CallContext& context) {
    try {
      job(context);
    } catch (const Error&) {
      if (table.database()->find_table(table.name())) throw;
    }
  };
}

}  // namespace

FtsEngine::FtsEngine(TablePtr table) : table_(std::move(table)) {
  if (!table_->database()->in_memory()) files_.emplace(table_->database()->directory(), table_->name());
}

FtsEngine::~FtsEngine() { backfill_thread_.cancel(); }

// Settings and state

void FtsEngine::configure(const FtsConfig& config) {
  std::lock_guard guard(mutex_);
  config_ = config;
}

FtsConfig FtsEngine::config() const {
  std::lock_guard guard(mutex_);
  return config_;
}

FuzzyConfig FtsEngine::fuzzy_config() const {
  std::lock_guard guard(mutex_);
  return fuzzy_config_;
}

void FtsEngine::set_fuzzy_config(FuzzyConfig config) {
  config.threshold = config.threshold > 0 ? std::min(config.threshold, 1.0) : 0;
  std::lock_guard guard(mutex_);
  fuzzy_config_ = config;
}

FtsIndexStatePtr FtsEngine::state() const {
  std::lock_guard guard(mutex_);
  return state_;
}

void FtsEngine::publish(FtsIndexState state) {
  auto next = std::make_shared<const FtsIndexState>(std::move(state));
  std::lock_guard guard(mutex_);
  state_.swap(next);
}

bool FtsEngine::reflects(const FtsIndexState* state, const SnapshotPtr& snapshot) const {
  if (!state || state->table != snapshot) return false;
  std::lock_guard guard(mutex_);
  return state->columns == indexed_columns(config_.index_fields, *snapshot->schema);
}

TableVersion FtsEngine::version_of(const FtsIndexState& state) const {
  return {shared_incarnation(*state.table), state.columns, stored_version(*table_, *state.table).value_or("")};
}

// Loading and catching up

std::optional<FtsIndexState> FtsEngine::read_files(const SnapshotPtr& snapshot, IndexStore::Access access,
                                                   CallContext& context) {
  const FtsConfig settings = config();
  std::optional<StoredIndex> stored = files_->load(settings, shared_incarnation(*snapshot), access, context);
  if (!stored) return std::nullopt;
  FtsIndexState& state = stored->state;
  state.table = snapshot;
  state.incarnation = snapshot->incarnation;
  state.columns = indexed_columns(settings.index_fields, *snapshot->schema);
  if (!stored->table) suspect_all_rows(state, highest_id_given(*table_, *snapshot));
  if (!stored->table || stored->table->version.empty() || *stored->table != version_of(state)) state.table = nullptr;
  return std::move(state);
}

void FtsEngine::load(CallContext& context) {
  if (state()) return;
  const SnapshotPtr snapshot = table_->snapshot();
  std::optional<FtsIndexState> stored = with_io_errors([&]() -> std::optional<FtsIndexState> {
    if (!files_ || is_detached_ || !files_->exists()) return std::nullopt;
    std::optional<IndexStore::Lock> lock;
    try {
      lock.emplace(*files_, context);
    } catch (const Error& error) {
      if (error.kind() != ErrorKind::permission_denied) throw;
    }
    return read_files(snapshot, lock ? IndexStore::Access::repair : IndexStore::Access::read_only, context);
  });
  needs_rebuild_ = !stored || !files_->can_append();
  publish(std::move(stored).value_or(FtsIndexState{.incarnation = snapshot->incarnation}));
}

void FtsEngine::open(CallContext& context) {
  if (state()) return;
  const auto updating = lock_cancellably(update_mutex_, context);
  load(context);
}

void FtsEngine::advance(const SnapshotPtr& newest, CallContext& context) {
  const FtsIndexStatePtr before = state();
  if (reflects(before.get(), newest)) return;
  FtsIndexState next = *before;
  const DocIds changed = catch_up(next, newest, config().index_fields, {}, context);
  if (next.incarnation != before->incarnation) pending_ops_ = {.starts_anew = true};
  if (files_) pending_ops_.add_rows(changed);
  publish(std::move(next));
  needs_rebuild_ = false;
}

/// Moves the engine's own state to the newest snapshot.
FtsIndexStatePtr FtsEngine::update(CallContext& context) {
  auto updating = lock_cancellably(update_mutex_, context);
  load(context);
  const bool is_backfill = !state()->table;
  advance(table_->snapshot(), context);
  FtsIndexStatePtr newest = state();
  updating.unlock();
  if (is_backfill) start_background_flush(context);
  return newest;
}

FtsIndexStatePtr FtsEngine::state_for(const SnapshotPtr& snapshot, CallContext& context) {
  backfill_thread_.wait(context);
  FtsIndexStatePtr own = state();
  if (reflects(own.get(), snapshot)) return own;
  own = update(context);
  if (own->table == snapshot) return own;
  auto other = std::make_shared<FtsIndexState>(*own);
  catch_up(*other, snapshot, config().index_fields, {}, context);
  return other;
}

FtsIndexStatePtr FtsEngine::begin_search(const SnapshotPtr& snapshot, CallContext& context) {
  ++search_count_;
  backfill_thread_.wait(context);
  backfill_thread_.report_error();
  return state_for(snapshot, context);
}

void FtsEngine::backfill(CallContext& context) {
  if (is_backfilling()) return;
  open(context);
  const SnapshotPtr snapshot = table_->snapshot();
  if (reflects(state().get(), snapshot)) return;

  auto index_rows = [this](CallContext& job) {
    auto updating = lock_cancellably(update_mutex_, job);
    advance(table_->snapshot(), job);
    updating.unlock();
    start_background_flush(job);
  };
  if (files_ && snapshot->live_rows > kMaxRowsInForeground)
    return backfill_thread_.start(while_table_exists(*table_, index_rows), context);
  index_rows(context);
  if (state()->documents == 0) flush_thread_.wait(context);  // An empty index has its file when the call returns.
}

void FtsEngine::fts_index_documents(IndexChange change, CallContext& context) {
  backfill_thread_.wait(context);
  update(context);
  const auto updating = lock_cancellably(update_mutex_, context);
  const DocIds ids = change.ids();
  FtsIndexState next = *state();
  next.apply(std::move(change), context);
  if (files_) pending_ops_.add_explicit(ids);
  publish(std::move(next));
}

// Flushing

/// Makes the state what the files hold plus `pending_ops_`, whatever other processes have written to them. Their
/// changes win, except over this process's explicit documents, and the rows that they touched are then compared with
/// the table.
void FtsEngine::merge_foreign_changes(CallContext& context) {
  if (pending_ops_.starts_anew) files_->forget();
  std::optional<IndexChange> appended = files_->read_appended(context);
  if (appended && appended->rows.empty()) return;

  const FtsIndexStatePtr own = state();
  std::optional<FtsIndexState> next = appended ? *own : read_files(own->table, IndexStore::Access::repair, context);
  if (!next) {
    pending_ops_.starts_anew = false;
    return;
  }
  PendingOps pending;
  DocIds suspects;
  if (appended) {
    suspects = sorted_without_repeats(appended->ids());
    pending = pending_ops_;
    std::erase_if(pending.ids, [&](DocId id) { return std::ranges::binary_search(suspects, id); });
    next->apply(*std::move(appended), context);
  }
  const DocIds explicit_ids(pending_ops_.explicit_ids.begin(), pending_ops_.explicit_ids.end());
  next->apply(own->extract(explicit_ids), context);
  pending.add_explicit(explicit_ids);
  pending.add_rows(catch_up(*next, own->table, config().index_fields, suspects, context));
  pending_ops_ = std::move(pending);
  publish(*std::move(next));
}

/// Returns the state as it is in the new index file, if one was written.
std::optional<FtsIndexState> FtsEngine::write_changes(const FtsIndexState& state, const PendingOps& pending, Sync sync,
                                                      CallContext& context) {
  const TableVersion version = version_of(state);
  return with_io_errors([&]() -> std::optional<FtsIndexState> {
    if (!pending.needs_index_file && files_->can_append() &&
        files_->append_fts_wal(state.extract(sorted_without_repeats(pending.ids)), version, sync, context))
      return std::nullopt;
    FtsIndexState compacted = state;
    compacted.compact(context);
    files_->write_fts_snapshot(compacted, version);
    if (const FtsConfig settings = config(); settings.lazy_load) {
      if (std::optional<StoredIndex> mapped = files_->load(settings, 0, IndexStore::Access::read_only, context)) {
        compacted.layers = std::move(mapped->state.layers);
        compacted.rows = std::move(mapped->state.rows);
      }
    }
    return compacted;
  });
}

void FtsEngine::flush(FlushMode mode, Sync sync, CallContext& context) {
  const auto flushing = lock_cancellably(flush_mutex_, context);
  auto updating = lock_cancellably(update_mutex_, context);
  load(context);
  advance(table_->snapshot(), context);  // This may take long, so it comes before other processes are locked out.
  if (!files_ || is_detached_) return;

  std::optional<IndexStore::Lock> lock;
  with_io_errors([&] { lock.emplace(*files_, context); });
  advance(table_->snapshot(), context);  // The state must not be older than what others have flushed.
  try {
    with_io_errors([&] { merge_foreign_changes(context); });
  } catch (...) {
    files_->forget();
    throw;
  }
  const FtsIndexStatePtr flushed = state();
  PendingOps pending = std::exchange(pending_ops_, {});
  pending.needs_index_file |= mode == FlushMode::new_index_file;
  updating.unlock();

  std::optional<FtsIndexState> compacted;
  try {
    compacted = write_changes(*flushed, pending, sync, context);
  } catch (...) {
    updating.lock();
    pending.add(pending_ops_);
    pending_ops_ = std::move(pending);
    throw;
  }
  if (!compacted) return;
  lock.reset();
  updating.lock();
  if (state() == flushed) return publish(*std::move(compacted));
  // The index has moved on. If it still has the layer that was written as it was, that gives way to the mapped file.
  FtsIndexState next = *state();
  if (flushed->is_compact() && flushed->documents > 0 && !next.layers.empty() &&
      next.layers.front().index == flushed->layers.front().index)
    next.layers.front().index = compacted->layers.front().index;
  publish(std::move(next));
}

void FtsEngine::start_background_flush(CallContext& context) {
  if (!files_) return;
  auto job = [this](CallContext& background) {
    try {
      flush(FlushMode::automatic, Sync::yes, background);
    } catch (const Error&) {
      throw;
    } catch (const std::exception&) {
      throw Error{ErrorKind::other, "VrelFTS background flush error: flush thread panicked"};
    }
  };
  flush_thread_.start(while_table_exists(*table_, job), context);
}

void FtsEngine::join_background_threads(CallContext& context) {
  backfill_thread_.wait(context);
  flush_thread_.wait(context);
  backfill_thread_.report_error();
  flush_thread_.report_error();
}

void FtsEngine::flush_fts_engine(CallContext& context) {
  join_background_threads(context);
  flush(FlushMode::automatic, Sync::yes, context);
}

void FtsEngine::compact(CallContext& context) {
  join_background_threads(context);
  flush(FlushMode::new_index_file, Sync::yes, context);
}

void FtsEngine::keep_up(CallContext& context) {
  if (!files_ || is_backfilling()) return;
  open(context);
  if (!needs_rebuild_) flush(FlushMode::automatic, Sync{context.durability == DurabilityLevel::max}, context);
}

void FtsEngine::detach_from_files(CallContext& context) {
  is_detached_ = true;
  backfill_thread_.cancel();
  flush_thread_.cancel();
  lock_cancellably(flush_mutex_, context);
  join_background_threads(context);
}

bool FtsEngine::is_idle() {
  if (is_backfilling() || flush_thread_.is_running()) return false;
  const std::unique_lock updating(update_mutex_, std::try_to_lock);
  return updating && pending_ops_.explicit_ids.empty();
}

void FtsEngine::close(CallContext& context) {
  backfill_thread_.wait(context);
  flush_thread_.wait(context);
  if (!files_ || needs_rebuild_) return;
  try {
    flush(FlushMode::automatic, sync_for(context), context);
  } catch (const Error&) {
    const auto updating = lock_cancellably(update_mutex_, context);
    if (!pending_ops_.explicit_ids.empty() && table_->database()->find_table(table_->name())) throw;
  }
}

}  // namespace quorvane::fts
