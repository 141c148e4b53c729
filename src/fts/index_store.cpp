#include "fts/index_store.h"

#include <algorithm>
#include <cstdio>

#include "base/assert.h"
#include "fts/errors.h"
#include "storage/side_files/table_paths.h"

namespace quorvane::fts {
namespace {

constexpr std::string_view kRowsExtension = ".rows";
constexpr size_t kChecksumDigits = 8;

Path index_path_of(const Path& database_directory, std::string_view table) {
  require_table_name(table);
  return database_directory / kIndexFolder / concat(table, ".afts");
}

SharedBytes load_bytes(const File& file, bool lazy_load) {
  return lazy_load ? SharedBytes::mapped(file) : SharedBytes::in_memory(file.read());
}

std::string read_from(const Path& path, uint64_t offset) {
  const std::optional<File> file = File::open_if_exists(path, File::Mode::read);
  return file ? file->read(offset) : std::string();
}

void cut_file(const Path& path, uint64_t length) {
  if (file_stamp(path).value_or(FileStamp{}).size <= length) return;
  File file(path, File::Mode::write);
  file.resize(length);
  file.sync();
}

void append_to(const Path& path, uint64_t end, std::string_view bytes, Sync sync) {
  if (bytes.empty() && (sync == Sync::no || end == 0)) return;
  File file(path, File::Mode::create);
  if (!bytes.empty()) file.write(end, bytes);
  if (sync == Sync::yes) file.sync();
}

/// Creates the folder of the indexes, but does not bring back a database that has been removed.
File open_lock_file(const Path& path) {
  if (const Path folder = path.parent_path(); !file_stamp(folder) && file_stamp(folder.parent_path()))
    make_directories(folder);
  return File(path, File::Mode::create);
}

}  // namespace

IndexStore::IndexStore(const Path& database_directory, std::string_view table)
    : index_path_(index_path_of(database_directory, table)) {}

IndexStore::Lock::Lock(const IndexStore& store, CallContext& context)
    : file_(open_lock_file(store.with_suffix(".lock"))), lock_(file_, LockMode::exclusive, context) {}

bool IndexStore::exists() const { return file_stamp(index_path_) || file_stamp(log_path_); }

Path IndexStore::rows_path_for(uint32_t checksum) const {
  char digits[kChecksumDigits + 1];
  std::snprintf(digits, sizeof digits, "%08x", checksum);
  return with_suffix(concat('.', digits, kRowsExtension));
}

void IndexStore::remove_rows_files(const Path& except) const {
  const std::string prefix = index_path_.filename().native() + '.';
  for (const std::string& name : list_directory(index_path_.parent_path()))
    if (name.starts_with(prefix) && name.ends_with(kRowsExtension) &&
        name.size() == prefix.size() + kChecksumDigits + kRowsExtension.size() && name != except.filename())
      remove_file(index_path_.parent_path() / name);
}

// Reading

/// Returns null if the file is missing or damaged.
MappedSnapshotPtr IndexStore::open_index_file(const FtsConfig& config, Access access, CallContext& context) {
  const std::optional<File> file = File::open_if_exists(index_path_, File::Mode::read);
  index_file_ = file ? std::optional(file->stamp()) : std::nullopt;
  if (!file) return nullptr;
  const SharedBytes bytes = load_bytes(*file, config.lazy_load);
  try {
    MappedSnapshotPtr layer = open_mapped_snapshot(bytes, index_path_, config.lazy_cache_size(), context);
    checksum_ = stored_index_checksum(bytes.view);
    return layer;
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::invalid_data) throw;
  }
  if (access == Access::repair) {
    // If these fail, the next index file replaces them.
    ignoring_errors([&] { remove_file(log_path_); });
    ignoring_errors([&] { rename_file(index_path_, with_suffix(".incompatible")); });
    index_file_ = file_stamp(index_path_);
  }
  return nullptr;
}

/// Moves the position over those of the records that the sound frames of the log reach, and returns their changes. The
/// records and the log are those that follow the position.
IndexChange IndexStore::advance(std::span<const RowsRecord> records, std::string_view log, CallContext& context) {
  Position& position = *position_;
  const uint64_t log_start = position.log_length, sound_end = log_start + sound_length_of_fts_wal(log);
  std::vector<RowHash> rows;
  size_t rows_read = 0;
  for (const RowsRecord& record : records) {
    if (record.log_length < position.log_length || record.log_length > sound_end) break;
    append_row_hashes(record.rows, rows);
    position.log_length = record.log_length;
    position.table = record.table;
    rows_read = record.end;
  }
  position.rows_file.size += rows_read;
  IndexChange change = replay_fts_wal(log.substr(0, position.log_length - log_start), context);
  change.rows = std::move(rows);
  return change;
}

void IndexStore::cut_uncommitted_tails() const {
  // A record that outlived its frames would commit whatever is appended to the log next, so it goes first.
  cut_file(position_->rows_path, position_->rows_file.size);
  cut_file(log_path_, position_->log_length);
}

std::optional<StoredIndex> IndexStore::load(const FtsConfig& config, uint64_t incarnation, Access access,
                                            CallContext& context) {
  is_known_ = false;
  position_.reset();
  const MappedSnapshotPtr layer = open_index_file(config, access, context);
  if (!layer && (index_file_ || !file_stamp(log_path_))) {
    is_known_ = true;
    return std::nullopt;
  }
  StoredIndex stored;
  if (layer)
    stored.state = {.layers = {FtsLayer(layer)}, .documents = layer->document_count(), .tokens = layer->token_count()};

  const std::string log = read_from(log_path_, 0);
  const auto rows_file = layer ? File::open_if_exists(rows_path_for(checksum_), File::Mode::read) : std::nullopt;
  const SharedBytes rows = rows_file ? load_bytes(*rows_file, config.lazy_load) : SharedBytes{};
  std::vector<RowsRecord> records = read_rows_records(rows.view, config.lazy_load ? Checksum::trust : Checksum::verify);
  if (records.empty()) {
    stored.state.apply(replay_fts_wal(log, context), context);
    if (access == Access::repair) cut_file(log_path_, sound_length_of_fts_wal(log));
  } else if (records.front().table.incarnation < incarnation) {
    is_known_ = true;
    return std::nullopt;
  } else {
    // The first record is used in place.
    stored.state.rows = RowHashes({std::exchange(records.front().rows, {}), rows.owner});
    records.front().log_length = 0;
    position_ = {.rows_path = rows_file->path(), .rows_file = rows_file->stamp()};
    position_->rows_file.size = 0;
    stored.state.apply(advance(records, log, context), context);
    stored.table = position_->table;
    if (access == Access::repair) cut_uncommitted_tails();
  }
  is_known_ = true;
  return stored;
}

std::optional<IndexChange> IndexStore::read_appended(CallContext& context) {
  if (!is_known_ || file_stamp(index_path_) != index_file_) return std::nullopt;
  if (!position_) return IndexChange{};
  const std::optional<FileStamp> rows_file = file_stamp(position_->rows_path);
  const uint64_t log_size = file_stamp(log_path_).value_or(FileStamp{}).size;
  if (!rows_file || !rows_file->same_file(position_->rows_file) || rows_file->size < position_->rows_file.size ||
      log_size < position_->log_length)
    return std::nullopt;
  if (rows_file->size == position_->rows_file.size && log_size == position_->log_length) return IndexChange{};

  const std::string rows = read_from(position_->rows_path, position_->rows_file.size);
  IndexChange change = advance(read_rows_records(rows), read_from(log_path_, position_->log_length), context);
  cut_uncommitted_tails();
  return change;
}

// Writing

bool IndexStore::append_fts_wal(const IndexChange& change, const TableVersion& table, Sync sync, CallContext& context) {
  QV_ASSERT(can_append());
  const std::optional<std::string> frames = encode_fts_wal(change, context);
  if (!frames) return false;
  Position& position = *position_;
  const uint64_t log_length = position.log_length + frames->size();
  const bool has_news = !frames->empty() || (!table.version.empty() && table != position.table);
  const std::string record = has_news ? encode_rows_record({log_length, table, bytes_of(change.rows)}) : "";

  append_to(log_path_, position.log_length, *frames, sync);
  if (sync == Sync::yes && log_length > 0) sync_directory_of(log_path_);
  append_to(position.rows_path, position.rows_file.size, record, sync);
  position.log_length = log_length;
  position.rows_file.size += record.size();
  if (has_news) position.table = table;
  return true;
}

/// The lock makes one temporary name enough, and the next write replaces what a crash has left under it.
void IndexStore::write_durably(const Path& target, std::initializer_list<std::string_view> parts) const {
  const Path temporary = with_suffix(".tmp");
  File file(temporary, File::Mode::create);
  file.resize(0);
  for (uint64_t end = 0; std::string_view part : parts) file.write(std::exchange(end, end + part.size()), part);
  file.sync();
  rename_file(temporary, target);
  sync_directory_of(target);
}

void IndexStore::write_fts_snapshot(const FtsIndexState& state, const TableVersion& table) {
  QV_ASSERT(state.is_compact());
  const std::string_view bytes = state.layers.front().index->bytes();
  const uint32_t checksum = compute_index_checksum(bytes);
  // A layer that was loaded lazily has not been checked, and a new checksum would hide its damage.
  if (const uint32_t stored = stored_index_checksum(bytes); stored != 0 && stored != checksum)
    throw index_error("snapshot checksum mismatch");
  ByteWriter trailer;
  trailer.write<uint32_t>(checksum);

  is_known_ = false;
  const Path rows_path = rows_path_for(checksum);
  write_durably(rows_path, {encode_rows_record({0, table, bytes_of(state.rows.all())})});
  write_durably(index_path_, {bytes.substr(0, bytes.size() - kChecksumBytes), trailer.view()});
  remove_file(log_path_);
  remove_rows_files(rows_path);
  index_file_ = file_stamp(index_path_);
  position_ = {.rows_path = rows_path, .rows_file = file_stamp(rows_path).value_or(FileStamp{}), .table = table};
  is_known_ = true;
}

void IndexStore::remove(CallContext& context) {
  if (!file_stamp(index_path_.parent_path())) return;
  std::optional<Lock> lock;
  if (exists()) lock.emplace(*this, context);
  const Path older_format = Path(index_path_).replace_extension(".nfts");
  for (const Path& path : {log_path_, index_path_, with_suffix(".tmp"), older_format, beside(older_format, ".wal")})
    if (file_stamp(path)) remove_file(path);
  remove_rows_files({});
}

}  // namespace quorvane::fts
