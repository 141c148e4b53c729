#include "storage/index/index_manager.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "base/parallel.h"
#include "base/sorted.h"
#include "storage/index/index_key.h"
#include "storage/on_demand/on_demand_storage.h"
#include "storage/scan/read.h"
#include "storage/scan/scan.h"
#include "storage/table/table_writer.h"

namespace quorvane {
namespace {

/// The incarnation of a table, and a counter that moves when its index catalog changes or its stale marker is removed.
using Version = std::pair<uint64_t, uint64_t>;

Version version_in(const LockFile& lock) { return {lock.incarnation(), lock.counters().index_version}; }

/// Takes rows with the columns of an index, and `_id` behind them.
IndexRun run_of(const arrow::RecordBatch& rows) {
  std::span<const ArrayPtr> columns = rows.columns();
  const RowId* ids = columns.back()->data()->GetValues<RowId>(1);
  IndexRun run;
  run.reserve(rows.num_rows());
  for_each_key(columns.first(columns.size() - 1), [&](int64_t row, std::string_view key) { run.add(key, ids[row]); });
  return run;
}

std::vector<int> columns_to_read(const IndexDefinition& index, const TableSchema& schema) {
  std::vector<int> columns = positions_of(index, schema).value();
  columns.push_back(kIdColumn);
  return columns;
}

IndexRun build(const IndexDefinition& index, const Snapshot& snapshot, CallContext& context) {
  std::vector<int> columns = columns_to_read(index, *snapshot.schema);
  std::vector<Selection> morsels = find_rows(Scan(snapshot, {}, {}, context));
  auto run_of_morsel = [&](size_t i) { return run_of(*gather(snapshot, std::span(&morsels[i], 1), columns, context)); };
  return IndexRun::sorted(map_ordered(context, morsels.size(), run_of_morsel), context);
}

/// Tells whether `changed_rows` can compare the two.
bool are_comparable(const Snapshot& before, const Snapshot& after) {
  return before.incarnation == after.incarnation && after.schema->extends(*before.schema);
}

void catch_up(IndexEntries& entries, const IndexDefinition& index, const Snapshot& before, const Snapshot& after,
              CallContext& context) {
  auto [fresh, superseded, deleted] = changed_rows(before, after, context);
  fresh.insert(fresh.end(), superseded.begin(), superseded.end());
  superseded.insert(superseded.end(), deleted.begin(), deleted.end());
  BatchPtr rows = read(after, {columns_to_read(index, *after.schema), std::span<const RowId>(fresh)}, context);
  IndexRun run = run_of(*rows);
  run.sort();
  entries.update(sorted_without_repeats(std::move(superseded)), std::move(run));
}

}  // namespace

struct IndexManager::Built {
  IndexDefinition index;
  SnapshotPtr snapshot;
  IndexEntries entries;
};

struct IndexManager::State {
  std::mutex mutex;  // Guards the members below. It is never held while rows are read.
  IndexDefinitions catalog;
  std::optional<Version> read_at;    // When the catalog was read.
  std::optional<Version> marked_at;  // When the stale marker was last seen.
  std::map<std::string, std::shared_ptr<const Built>> built;
};

IndexManager::IndexManager(Table& table) : table_(table), state_(table.attachments().get<State>()) {}

IndexDefinitions IndexManager::catalog() {
  std::lock_guard guard(state_->mutex);
  const LockFile& lock = table_.state().lock_file();
  const Version now = version_in(lock);
  if (has_files() && (now != state_->read_at || now.second % 2 == 1 || !lock.is_shared())) {
    state_->catalog = read_index_catalog(table_.path());
    state_->read_at = now;
    std::erase_if(state_->built,
                  [&](const auto& built) { return !std::ranges::count(state_->catalog, built.second->index); });
  }
  return state_->catalog;
}

void IndexManager::set_catalog(IndexDefinitions definitions) {
  std::atomic<uint64_t>& version = table_.state().lock_file().counters().index_version;
  version |= 1;
  if (has_files()) write_index_catalog(table_.path(), definitions);
  ++version;
  std::lock_guard guard(state_->mutex);
  std::erase_if(state_->built,
                [&](const auto& built) { return !std::ranges::count(definitions, built.second->index); });
  state_->catalog = std::move(definitions);
}

IndexDefinitions IndexManager::definitions(const TableSchema& schema) {
  // While columns are renamed or dropped, the catalog lists the indexes of both schemas.
  IndexDefinitions applicable;
  for (IndexDefinition& index : catalog())
    if (positions_of(index, schema) && !std::ranges::count(applicable, index.name, &IndexDefinition::name))
      applicable.push_back(std::move(index));
  return applicable;
}

IndexDefinitions IndexManager::readable_definitions(const TableSchema& schema) try {
  return definitions(schema);
} catch (const Error&) {
  return {};
}

IndexEntries IndexManager::entries(const IndexDefinition& index, const SnapshotPtr& snapshot, CallContext& context) {
  std::unique_lock guard(state_->mutex);
  auto found = state_->built.find(index.name);
  std::shared_ptr<const Built> known = found == state_->built.end() ? nullptr : found->second;
  guard.unlock();

  if (known && known->index == index && are_comparable(*known->snapshot, *snapshot)) {
    IndexEntries entries = known->entries;
    if (known->snapshot == snapshot) return entries;
    catch_up(entries, index, *known->snapshot, *snapshot, context);
    remember(index, snapshot, entries);
    return entries;
  }
  std::optional<IndexRun> saved = load(index, *snapshot);
  IndexEntries entries(saved ? std::move(*saved) : build(index, *snapshot, context));
  remember(index, snapshot, entries);
  return entries;
}

void IndexManager::remember(const IndexDefinition& index, const SnapshotPtr& snapshot, const IndexEntries& entries) {
  auto built = std::make_shared<const Built>(Built{index, snapshot, entries});
  std::lock_guard guard(state_->mutex);
  state_->built[index.name].swap(built);
}

std::optional<IndexRun> IndexManager::load(const IndexDefinition& index, const Snapshot& snapshot) {
  if (!has_files() || is_stale()) return std::nullopt;
  std::vector<ValueKind> kinds;
  for (const std::string& name : index.columns)
    kinds.push_back(key_kind_of(snapshot.schema->columns[*snapshot.schema->column_index_by_name(name)]));
  std::optional<IndexRun> run = read_index_file(table_.path(), index, kinds);
  // The file describes the newest snapshot, so it is usable only if the table has not changed in the meantime.
  if (!run || run->size() != snapshot.live_rows || table_.snapshot().get() != &snapshot) return std::nullopt;
  return run;
}

IndexEntries IndexManager::build_and_save(const IndexDefinition& index, const SnapshotPtr& snapshot,
                                          CallContext& context) {
  IndexEntries entries(build(index, *snapshot, context));
  if (index.unique && entries.merged().has_duplicate()) throw duplicate_key(index);
  if (has_files()) write_checkpoint(index, entries.merged(), context);
  return entries;
}

std::optional<uint64_t> IndexManager::create(IndexDefinition index, CallContext& context) {
  TableWriter writer(table_.shared_from_this(), context, Locking::alone);
  SnapshotPtr snapshot = writer.now();
  const TableSchema& schema = *snapshot->schema;
  IndexDefinitions all = definitions(schema);
  if (std::ranges::count(all, index.name, &IndexDefinition::name)) return std::nullopt;
  for (const std::string& column : index.columns)
    if (!schema.column_index_by_name(column))
      throw Error{ErrorKind::not_found, "Column '", column, "' not found in table '", table_.name(), "'"};
  index.data_type = traits(schema.columns[*schema.column_index_by_name(index.columns.front())].type).presented_as;
  index.created_at = std::chrono::floor<std::chrono::seconds>(context.now).time_since_epoch().count();

  auto refuse_taken_file = [&] {
    if (has_files() && is_index_file_taken(table_.path(), index))
      throw Error{ErrorKind::already_exists,
                  "Index '",
                  index.name,
                  "' on table '",
                  table_.name(),
                  "' would share its file with an index of another table; choose another name"};
  };
  refuse_taken_file();
  IndexEntries entries = build_and_save(index, snapshot, context);
  all.push_back(index);
  table_.database()->under_catalog_lock(context, [&] {
    refuse_taken_file();
    set_catalog(std::move(all));
  });
  remember(index, snapshot, entries);
  return snapshot->live_rows;
}

bool IndexManager::drop(std::string_view name, CallContext& context) {
  TableWriter writer(table_.shared_from_this(), context, Locking::alone);
  IndexDefinitions all = definitions(*writer.schema());
  auto found = std::ranges::find(all, name, &IndexDefinition::name);
  if (found == all.end()) return false;
  if (has_files()) remove_file(index_file_path(table_.path(), *found));
  all.erase(found);
  set_catalog(all);
  if (has_files() && all.empty()) remove_stale_marker();
  return true;
}

size_t IndexManager::rebuild(CallContext& context) {
  TableWriter writer(table_.shared_from_this(), context, Locking::alone);
  IndexDefinitions all = definitions(*writer.schema());
  if (all.empty()) return 0;
  SnapshotPtr snapshot = writer.now();
  for (IndexDefinition& index : all) {
    index.has_legacy_keys = false;
    remember(index, snapshot, build_and_save(index, snapshot, context));
  }
  set_catalog(all);
  if (has_files()) remove_stale_marker();
  return all.size();
}

void IndexManager::write_checkpoints(CallContext& context) {
  if (!is_stale()) return;
  TableWriter writer(table_.shared_from_this(), context, Locking::alone);
  if (!is_stale()) return;
  for (const IndexDefinition& index : definitions(*writer.schema())) {
    IndexEntries current = entries(index, writer.now(), context);
    write_checkpoint(index, current.merged(), context);
  }
  remove_stale_marker();
}

void IndexManager::write_checkpoint(const IndexDefinition& index, const IndexRun& run, CallContext& context) {
  TableFiles& files = table_.state().files();
  if (files.sync_before_naming() == Sync::no) table_.state().was_written = true;
  // A checkpoint must not survive a power cut that the rows which it describes do not survive.
  if (files.sync_before_naming() == Sync::yes) files.sync_all();
  write_index_file(table_.path(), index, run, files.sync_before_naming(), context);
}

void IndexManager::remove_stale_marker() {
  table_.state().lock_file().counters().index_version += 2;
  remove_file(stale_marker_path(table_.path()));
}

void IndexManager::mark_stale() {
  const Version now = version_in(table_.state().lock_file());
  // `marked_at` is only used under the table's lock.
  if (!has_files() || state_->marked_at == now || catalog().empty()) return;
  const Path marker = stale_marker_path(table_.path());
  if (!is_stale()) File(marker, File::Mode::create).write(0, "index maintenance incomplete\n");
  if (table_.state().files().sync_before_naming() == Sync::yes) sync_directory_of(marker);
  state_->marked_at = now;
}

void IndexManager::mark_stale_for(std::span<const ChangeSet> changes, const TableSchema& schema) {
  if (state_->marked_at == version_in(table_.state().lock_file())) return;
  auto is_indexed = [&](const Updates& updates) {
    return std::ranges::any_of(catalog(), [&](const IndexDefinition& index) {
      return std::ranges::count(index.columns, schema.columns[updates.column].name) > 0;
    });
  };
  for (const ChangeSet& change : changes)
    if (change.inserts || !change.deletes.empty() || std::ranges::any_of(change.updates, is_indexed))
      return mark_stale();
}

void IndexManager::follow_columns(const TableSchema& before, const SchemaChange& change, FunctionRef<void()> alter) {
  if (catalog().empty()) return alter();
  IndexDefinitions old = definitions(before), kept, dropped;
  for (const IndexDefinition& index : old) {
    IndexDefinition moved = index;
    moved.columns.clear();
    for (const std::string& name : index.columns) {
      auto origin = std::ranges::find(change.origins, static_cast<int>(*before.column_index_by_name(name)));
      if (origin != change.origins.end())
        moved.columns.push_back(change.schema.columns[origin - change.origins.begin()].name);
    }
    (moved.columns.size() == index.columns.size() ? kept : dropped).push_back(std::move(moved));
  }
  IndexDefinitions both = kept;
  std::ranges::copy_if(old, back_inserter(both), [&](const auto& index) { return !std::ranges::count(kept, index); });
  set_catalog(both);
  alter();
  try {
    for (const IndexDefinition& index : dropped)
      if (has_files()) remove_file(index_file_path(table_.path(), index));
    set_catalog(kept);
  } catch (const Error&) {
    // The columns have changed, and `definitions` skips the leftover entries for the old ones.
  }
}

void IndexManager::drop_leftovers(const TableSchema& schema) {
  if (IndexDefinitions applicable = definitions(schema); applicable != catalog()) set_catalog(std::move(applicable));
}

bool has_indexes(Table& table, const TableSchema& schema) {
  try {
    return !IndexManager(table).definitions(schema).empty();
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::invalid_data) throw;
    return true;
  }
}

std::optional<std::vector<int>> positions_of(const IndexDefinition& index, const TableSchema& schema) {
  std::vector<int> positions;
  for (const std::string& name : index.columns) {
    auto position = schema.column_index_by_name(name);
    if (!position) return std::nullopt;
    positions.push_back(static_cast<int>(*position));
  }
  return positions;
}

Error duplicate_key(const IndexDefinition& index) {
  return Error{ErrorKind::constraint,
               "Duplicate key in unique ",
               index.kind == IndexKind::hash ? "hash " : "",
               "index '",
               index.columns.front(),
               "'"};
}

}  // namespace quorvane
