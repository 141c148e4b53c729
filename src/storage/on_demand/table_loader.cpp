#include "storage/on_demand/table_loader.h"

#include <algorithm>
#include <thread>

#include "base/bytes.h"
#include "base/error.h"
#include "base/sorted.h"
#include "storage/catalog/catalog.h"
#include "storage/on_demand/replay.h"
#include "storage/side_files/delta_store.h"
#include "storage/side_files/multi_table_recovery.h"

namespace quorvane {

/// The bytes that one attempt has read, and the file state that they lead to.
struct TableLoader::Reading {
  bool from_start;
  FileState state;
  std::string store = {};
  std::string delta = {};  // `delta` and `log` start at the `end` offsets of `state`.
  std::string log = {};
};

namespace {

constexpr int kTriesWithoutLock = 8;

uint64_t size_of(const Path& file) { return file_stamp(file).value_or(FileStamp{}).size; }

std::string read_from(const Path& path, AppendFileState& state) {
  std::optional<File> file = state.size > state.end ? File::open_if_exists(path, File::Mode::read) : std::nullopt;
  std::string bytes = file ? file->read(state.end) : "";
  state.size = state.end + bytes.size();
  return bytes;
}

/// Tells whether the header names a footer that never reached the disk, rather than one that was damaged there.
bool footer_is_missing(const File& file) {
  std::string start = file.read(read_file_header(file).footer_offset, 16);
  return start.find_first_not_of('\0') == start.npos;
}

/// Replays ".delta", except for the records at its end that hold nothing but the ascending `uncommitted` ids.
void replay_delta_records(std::string_view bytes, const RowIds& uncommitted, FileState& state,
                          ChangeReplayer& changes) {
  auto is_uncommitted = [&](RowId id) { return std::ranges::binary_search(uncommitted, id); };
  std::vector<DeltaRecord> held_back;
  while (std::optional<DeltaRecord> record = parse_delta_record(bytes)) {
    bytes.remove_prefix(record->size);
    if (std::ranges::all_of(held_back.emplace_back(*std::move(record)).ids, is_uncommitted)) continue;
    for (const DeltaRecord& kept : held_back) {
      changes.add(kept);
      state.delta_columns = kept.columns.size();
      state.delta.end += kept.size;
    }
    held_back.clear();
  }
}

void replay_delta_store(std::string_view bytes, const Path& path, ChangeReplayer& changes) {
  try {
    read_delta_store(bytes, [&](RowChange&& change) { changes.add(std::move(change)); });
  } catch (const Error& error) {
    throw Error{ErrorKind::invalid_data, "Cannot read '", path.native(), "': ", error.what()};
  }
}

/// Consumes the header of a log that is read from its start. Returns false for an empty log.
bool read_log_header(std::string_view& log, FileState& state) {
  if (state.log.end > 0) return true;
  std::optional<LogHeader> header = parse_log_header(log);
  if (!header) return false;
  state.log_header = *header;
  state.needs_compaction |= !header->has_checksums || !header->owns_rows;
  state.log.end = kLogHeaderSize;
  log.remove_prefix(kLogHeaderSize);
  return true;
}

/// Throws if the log goes on after a bad record. Reading only up to it would silently lose acknowledged changes.
void refuse_damage(std::string_view records, const LogEnd& end, const Path& path, const FileState& state) {
  const uint64_t offset = state.log.end + end.whole;
  if (!is_log_damaged(records.substr(end.whole), offset, state.log_header)) return;
  throw Error{ErrorKind::invalid_data, concat(end.fault, " at byte ", offset, " of '", path.native(), "'"),
              concat(". Later records are intact, so the file is damaged. Restore it from a backup, or truncate it to ",
                     offset, " bytes to give up all changes from there on")};
}

/// What a redo-only log adds to the other files, which may have its changes too, and even its uncommitted rows.
struct Redo {
  std::vector<RowChange> changes;
  RowIds uncommitted;  // Ascending.
};

/// Finds nothing if the checkpoint in ".wal.meta" is at the end. Otherwise inserts and deletions count from the start
/// of the log, unless the row groups have the row, and updates from the checkpoint.
Redo read_redo_log(std::string_view records, const Path& path, FileState& state) {
  std::string meta = read_file(meta_file_of(path)).value_or("");
  uint64_t checkpoint =
      std::max<uint64_t>(meta.size() == sizeof(uint64_t) ? load<uint64_t>(meta.data()) : 0, kLogHeaderSize);
  Redo redo;
  if (!records.empty() && checkpoint != state.log.size) {
    RowIds committed;
    auto report = [&](RowChange&& change) {
      if (change.kind == RowChange::Kind::insert) committed.push_back(change.id);
      if (change.kind != RowChange::Kind::insert || change.id > state.highest_id)
        redo.changes.push_back(std::move(change));
    };
    LogEnd end = read_log_records(records, state.log_header, report, checkpoint - kLogHeaderSize);
    refuse_damage(records, end, path, state);
    std::ranges::set_difference(sorted_without_repeats(std::move(end.uncommitted_inserts)),
                                sorted_without_repeats(std::move(committed)), std::back_inserter(redo.uncommitted));
  }
  state.log.end = state.log.size;
  return redo;
}

/// Returns false if the log grew while the deciding log was consulted about its last transaction.
bool replay_log(std::string_view bytes, const TablePaths& paths, FileState& state, ChangeReplayer& changes) {
  auto report = [&](RowChange&& change) {
    state.log_names_rows |= change.kind != RowChange::Kind::insert;
    state.log_has_updates |= change.kind == RowChange::Kind::update;
    changes.add(std::move(change));
  };
  LogEnd end = read_log_records(bytes, state.log_header, report);
  refuse_damage(bytes, end, paths.log, state);
  state.log_has_multi_table |= !end.multi_table.empty();
  if (end.records > 0) state.committed_elsewhere.reset();
  bool is_decided = end.open && is_decided_elsewhere(paths.table, end.open->transaction);
  if (is_decided) {
    for (RowChange& change : end.open->changes) report(std::move(change));
    state.committed_elsewhere = end.open->transaction;
  }
  state.log.end += end.open && !is_decided ? end.open->start : end.whole;
  // The deciding log was read after this one. Meanwhile this log may have received the rest of a half-written
  // transaction, or its Commit, after which the deciding log may have been removed.
  return !end.open || end.open->transaction.tables.empty() || size_of(paths.log) == state.log.size;
}

}  // namespace

Snapshot snapshot_of(const ImagePtr& image) {
  Snapshot table{.schema = image->footer.schema, .image = image};
  for (const SegmentPtr& segment : image->segments)
    if (segment->rows() > 0) table.add_segment(segment);
  table.stored_segments = table.segments.size();
  table.recount();
  return table;
}

bool TableLoader::FileVersion::same_groups(const FileVersion& other) const {
  bool same_file = table && other.table ? table->same_file(*other.table) : table == other.table;
  return incarnation == other.incarnation && dropping == other.dropping && same_file && header == other.header;
}

bool TableLoader::counters_have_moved() const {
  const SharedCounters& counters = lock_.counters();
  return !version_ || lock_.epoch() != version_->epoch || lock_.incarnation() != version_->incarnation ||
         (counters.activity == Activity::dropping) != version_->dropping;
}

bool TableLoader::may_be_stale() const {
  if (counters_have_moved() || !lock_.is_shared() || file_stamp(paths_.table) != version_->table) return true;
  return !version_->table && !lock_.is_attached();
}

void TableLoader::note_epoch(TableEpoch epoch) {
  if (version_) version_->epoch = epoch;
}

TableLoader::FileVersion TableLoader::current_version() {
  const SharedCounters& counters = lock_.counters();
  FileVersion version{lock_.epoch(),
                      lock_.incarnation(),
                      counters.activity == Activity::dropping,
                      file_stamp(paths_.table),
                      {},
                      counters.column_drops.progress()};
  if (!version.table || !file_ || !version.table->same_file(file_identity_)) {
    file_ = File::open_if_exists(paths_.table, File::Mode::read);
    version.table = file_ ? std::optional(file_identity_ = file_->stamp()) : std::nullopt;
  }
  if (!file_) return version;
  version.header.resize(kFileHeaderSize);
  version.header.resize(file_->read_into(0, version.header.data(), kFileHeaderSize));
  return version;
}

void TableLoader::reload(LazySnapshot& table) {
  for (int tries = 0;; ++tries) {
    lock_.try_to_attach();
    // A writer that holds the lock for long is not publishing anything meanwhile, so a reader never has to wait for it.
    std::optional<File> no_writers = tries >= kTriesWithoutLock ? lock_.try_lock_shared() : std::nullopt;
    bool is_last_resort = no_writers || tries >= 2 * kTriesWithoutLock;
    FileVersion version = current_version();
    std::optional<Reading> reading;
    try {
      reading = read(version, is_last_resort);
    } catch (const Error&) {
      if (is_last_resort && current_version().same_state(version)) throw;
    }
    bool is_consistent = current_version().same_state(version);
    if (no_writers) no_writers->unlock();
    if (reading && is_consistent && install(*reading, version, table)) return;
    if (is_last_resort) std::this_thread::sleep_for(std::chrono::microseconds(100));
  }
}

TableLoader::Reading TableLoader::read(const FileVersion& version, bool is_last_resort) {
  if (version.dropping || !version.table) return {!version_ || !version.same_state(*version_), {}};
  if (version_ && version.same_groups(*version_)) {
    Reading reading{false, state_};
    read_side_files(reading);
    return reading;
  }

  Reading reading{true, {}};
  try {
    reading.state.image = open_table_file(paths_.table, state_.image);
  } catch (const Error& error) {
    if (!is_last_resort || error.kind() != ErrorKind::invalid_data || !footer_is_missing(*file_)) throw;
    reading.state.image = open_at_last_whole_footer(paths_.table);
    if (!reading.state.image) throw;
    reading.state.rows_before_fallback = read_file_header(*file_).live_rows;
    reading.state.needs_compaction = true;
  }
  read_side_files(reading);
  return reading;
}

void TableLoader::read_side_files(Reading& reading) const {
  FileState& state = reading.state;
  bool log_counts = !(state.compacted_flags() & kLogCompactedFlag);
  std::optional<FileStamp> store = log_counts ? file_stamp(paths_.store) : std::nullopt;
  uint64_t delta_size = state.compacted_flags() & kDeltaCompactedFlag ? 0 : size_of(paths_.delta);
  uint64_t log_size = log_counts ? size_of(paths_.log) : 0;

  bool only_grew = store == state.store && delta_size >= state.delta.end && log_size >= state.log.end &&
                   (state.log_header.owns_rows || (log_size == state.log.size && delta_size == state.delta.size));
  if (!reading.from_start && !only_grew) {
    reading.from_start = true;
    state = {.image = state.image,
             .needs_compaction = state.needs_compaction,
             .rows_before_fallback = state.rows_before_fallback};
  }
  if (!reading.from_start && !state.log_header.owns_rows) return;  // Nothing has changed.
  if (reading.from_start && store) reading.store = read_file(paths_.store).value_or("");
  state.store = store;
  state.delta.size = delta_size;
  state.log.size = log_size;
  reading.delta = read_from(paths_.delta, state.delta);
  reading.log = read_from(paths_.log, state.log);
}

std::optional<Snapshot> TableLoader::start_of(Reading& reading) const {
  const ImagePtr& image = reading.state.image;
  std::optional<std::string> owner = catalog_.owner_of(paths_.table);
  bool named_exactly = image && paths_.table.filename() == concat(name_, kTableExtension);
  if (owner ? *owner != name_ : !named_exactly) return std::nullopt;
  if (!image)
    return Snapshot{.schema = std::make_shared<TableSchema>(catalog_.declared_schema(name_).value_or(TableSchema{}))};

  Snapshot table = snapshot_of(image);
  reading.state.highest_id = table.highest_id();
  if (table.schema->has_constraints()) return table;
  std::optional<TableSchema> declared = catalog_.declared_schema(name_);
  if (!declared || !declared->has_constraints()) return table;
  auto schema = std::make_shared<TableSchema>(*table.schema);
  for (const Column& column : declared->columns)
    if (auto position = schema->column_index_by_name(column.name))
      schema->columns[*position].constraints = column.constraints;
  table.schema = std::move(schema);
  return table;
}

bool TableLoader::install(Reading& reading, const FileVersion& version, LazySnapshot& table) {
  FileState& state = reading.state;
  std::optional<Snapshot> start = reading.from_start && !version.dropping ? start_of(reading) : std::nullopt;
  if (reading.from_start && !current_version().same_groups(version))
    return false;  // The catalog was read later than the rest.
  SchemaPtr schema = start ? start->schema : reading.from_start ? nullptr : table.schema();

  ChangeSet change;
  if (schema && (!reading.delta.empty() || !reading.log.empty() || (reading.from_start && state.store))) {
    ChangeReplayer changes(*schema);
    std::string_view log = reading.log;
    const bool has_log = read_log_header(log, state);
    Redo redo = has_log && !state.log_header.owns_rows ? read_redo_log(log, paths_.log, state) : Redo{};
    replay_delta_records(reading.delta, redo.uncommitted, state, changes);
    if (reading.from_start && state.store) replay_delta_store(reading.store, paths_.store, changes);
    for (RowChange& row : redo.changes) changes.add(std::move(row));
    if (has_log && state.log_header.owns_rows && !replay_log(log, paths_, state, changes)) return false;
    state.highest_id = std::max(state.highest_id, changes.highest_inserted());
    // An update or deletion of an id that is not given out yet would hit the row that gets this id later.
    state.needs_compaction |= changes.highest_named() > state.highest_id;
    change = changes.finish();
    state.appended_rows += change.insert_ids.size();
  }

  if (start) {
    start->incarnation = version.incarnation;
    start->epoch = version.epoch;
  }
  if (reading.from_start) table = start ? LazySnapshot(std::make_shared<Snapshot>(*std::move(start))) : LazySnapshot();
  changes_found_ += reading.from_start || change.inserts || change.names_rows();
  if (schema) state.column_drops = version.column_drops.drops_in(schema->columns.size());
  version_.reset();
  if (change.inserts || change.names_rows()) table.add(std::move(change));
  table.set_epoch(version.epoch);
  state.restarts = state_.restarts + reading.from_start;
  state_ = std::move(state);
  if (table) version_ = version;
  return true;
}

}  // namespace quorvane
