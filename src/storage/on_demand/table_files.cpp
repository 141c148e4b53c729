#include "storage/on_demand/table_files.h"

#include <algorithm>

#include "base/error.h"
#include "storage/format/stale_temporaries.h"
#include "storage/on_demand/compaction.h"
#include "storage/on_demand/replay.h"
#include "storage/side_files/delta_store.h"
#include "storage/side_files/multi_table_recovery.h"

namespace quorvane {
namespace {

void remove_if_exists(const Path& path) {
  if (file_stamp(path)) remove_file(path);
}

void note_appended(std::span<const ChangeSet> changes, FileState& state) {
  for (const ChangeSet& change : changes) {
    state.appended_rows += change.insert_ids.size();
    state.log_names_rows |= change.names_rows();
    state.log_has_updates |= !change.updates.empty();
  }
}

}  // namespace

void TableFiles::close_handles() {
  delta_.reset();
  log_.reset();
}

File& TableFiles::handle_of(Part part) {
  if (std::exchange(restarts_, state_.restarts) != state_.restarts) close_handles();
  std::optional<File>& handle = part == delta ? delta_ : log_;
  if (handle) return *handle;
  const Path& path = part == delta ? paths_.delta : paths_.log;
  // A ".meta" file left by another program would no longer describe this file after we append.
  remove_if_exists(meta_file_of(path));
  // An append is durable only together with the directory entry of its file and a header that does not flag the file as
  // compacted. Another process may have written both without syncing them.
  unsynced_ |= table | directory;
  return handle.emplace(path, File::Mode::create);
}

void TableFiles::append(Part part, std::string_view bytes) {
  AppendFileState& file = part == delta ? state_.delta : state_.log;
  std::string with_header;
  if (part == log && file.end == 0)
    bytes = with_header = encode_log_header(RowId{number_of(state_.highest_id) + 1}).append(bytes);
  File& handle = handle_of(part);
  try {
    handle.write(file.end, bytes);
  } catch (const Error&) {
    handle.resize(file.end);
    throw;
  }
  file.size = file.end += bytes.size();
  unsynced_ |= part;
}

/// Above "fast", a change that survives a power cut must find all earlier ones there, also those in other files.
void TableFiles::sync_earlier_appends(const CallContext& context) {
  if (context.durability == DurabilityLevel::fast) return;
  if (state_.delta.end > 0) sync_if_exists(paths_.delta);
  if (state_.log.end > 0) sync_if_exists(paths_.log);
}

void TableFiles::append_to_log(std::string_view records, const CallContext& context) {
  if (state_.log.end == 0) sync_earlier_appends(context);
  append(log, records);
}

void TableFiles::recover(CallContext& context) {
  if (state_.compacted_flags()) return finish_compaction(context);
  if (state_.committed_elsewhere) {
    sync_deciding_log(paths_.table, *state_.committed_elsewhere);
    std::string commit = encode_log_commit(*state_.committed_elsewhere);
    handle_of(log).write(state_.log.end, commit);
    state_.log.end += commit.size();
  }
  if (state_.log.size > state_.log.end) handle_of(log).resize(state_.log.end);
  if (state_.delta.size > state_.delta.end) handle_of(delta).resize(state_.delta.end);
  // Otherwise a power cut could mix pages of the old tail with those of the next appends.
  for (const Path* file : {&paths_.log, &paths_.delta}) sync_if_exists(*file);
}

ImagePtr TableFiles::create(const Snapshot& rows, CallContext& context) {
  for (const Path* side_file : {&paths_.delta, &paths_.log, &paths_.store}) remove_if_exists(*side_file);
  note_named_extents();
  WriteOptions options{.exclusive = true, .sync = sync_before_naming()};
  ImagePtr image = quorvane::rewrite(rows, nullptr, keep_columns(*rows.schema), paths_.table, options, context);
  named_.reset();
  return image;
}

void TableFiles::write_side_file(WriteTarget target, std::span<const ChangeSet> changes, const TableSchema& schema,
                                 CallContext& context) {
  const ChangeSet& first = changes[0];
  if (target == WriteTarget::delta_store) return replace_delta_store(changes, schema, context);
  if (target == WriteTarget::delta) {
    append(delta, encode_delta_record(first.insert_ids, *first.inserts, schema));
    state_.delta_columns = schema.columns.size();
  } else {
    LogTransaction transaction = new_log_transaction(context);
    append_to_log(target == WriteTarget::log_batch
                      ? encode_log_batch(first.insert_ids[0], *first.inserts, schema, transaction.seconds)
                      : encode_log_records(transaction, changes, schema).append(encode_log_commit(transaction)),
                  context);
  }
  note_appended(changes, state_);
}

void TableFiles::append_row(RowId id, std::span<const Value> row, const TableSchema& schema, CallContext& context) {
  const std::string record = is_plain_row(row, schema) ? encode_delta_record(id, row, schema) : "";
  if (!record.empty() && may_append_to_delta(state_, schema, record.size(), context.durability)) {
    append(delta, record);
    state_.delta_columns = schema.columns.size();
  } else {
    append_to_log(encode_log_insert(id, row, schema, new_log_transaction(context).seconds), context);
  }
  ++state_.appended_rows;
}

void TableFiles::prepare(const LogTransaction& transaction, std::span<const ChangeSet> changes,
                         const TableSchema& schema, CallContext& context) {
  append_to_log(encode_log_records(transaction, changes, schema), context);
  note_appended(changes, state_);
  state_.log_has_multi_table = true;
}

void TableFiles::commit(const LogTransaction& transaction) { append(log, encode_log_commit(transaction)); }

void TableFiles::replace_delta_store(std::span<const ChangeSet> changes, const TableSchema& schema,
                                     CallContext& context) {
  DeltaStoreEncoder store(state_.store ? read_file(paths_.store).value_or("") : "");
  for (const ChangeSet& change : changes) {
    for_each_updated_row(change, schema, [&](auto& row) { store.add_update(row); });
    store.add_deletions(change.deletes);
  }

  sync_earlier_appends(context);
  TemporaryFile file(paths_.store);
  store.write(file.file());
  FileStamp stamp = file.file().stamp();
  file.replace_target(state_.store ? Sync::yes : sync_before_naming());
  state_.store = stamp;
  // The store counts only under a header that does not flag it as compacted, and that one may not be synced yet.
  unsynced_ |= table;
}

uint32_t TableFiles::compaction_flags() const {
  uint32_t flags = state_.image ? state_.image->header.flags : 0;
  if (state_.delta.size > 0) flags |= kDeltaCompactedFlag;
  if (state_.log.size > 0 || state_.store) flags |= kLogCompactedFlag;
  return flags;
}

/// Groups that take the place of side files are always synced: those may have reached the disk long ago.
Sync TableFiles::sync_for_groups() const {
  return compaction_flags() & ~kCodecFlags ? Sync::yes : sync_before_naming();
}

/// The old groups and side files know more than the rows that are about to replace them.
void TableFiles::preserve_what_rows_lack(const Snapshot& rows) {
  if (state_.log_has_multi_table) commit_in_other_logs(paths_.table);
  // If the row with the highest id is deleted, only the lock file will keep that id from being given out again.
  if (state_.highest_id != RowId{} && !rows.locate(state_.highest_id)) lock_file_.sync();
}

void TableFiles::note_named_extents() {
  if (!named_) named_ = {file_stamp(paths_.table), BlobStore(paths_.table).extent()};
}

void TableFiles::discard_unnamed_bytes() noexcept try {
  const std::optional<Extents> named = std::exchange(named_, std::nullopt);
  if (!named) return;
  const std::optional<FileStamp> now = file_stamp(paths_.table);
  // A new file may have taken its name before the error, and then it names the blobs.
  if (now && !(named->table && named->table->same_file(*now))) return;
  if (now && now->size > named->table->size) File(paths_.table, File::Mode::write).resize(named->table->size);
  BlobStore(paths_.table).cut_back_to(named->blobs);
} catch (const std::exception&) {
  // The bytes stay as dead space.
}

ImagePtr TableFiles::write_groups_ahead(const Snapshot& rows, const ImagePtr& image, CallContext& context) {
  note_named_extents();
  StreamingChange file(image, sync_for_groups(), context);
  quorvane::compact(rows, *image, file, sync_for_groups(), context);
  return file.unpublished();
}

void TableFiles::compact(const Snapshot& rows, const ImagePtr& image, CallContext& context) {
  // A header whose footer is missing must never find other bytes in its place.
  if (state_.rows_before_fallback || is_mostly_dead_after_compaction(rows, *image))
    return rewrite(rows, keep_columns(*rows.schema), context);
  preserve_what_rows_lack(rows);
  note_named_extents();
  StreamingChange file(image, sync_for_groups(), context);
  quorvane::compact(rows, *image, file, sync_for_groups(), context);
  file.add({.flags = compaction_flags()});
  file.write_footer();
  named_.reset();
  file.publish();
  unsynced_ |= table;
}

void TableFiles::rewrite(const Snapshot& rows, const SchemaChange& columns, CallContext& context) {
  preserve_what_rows_lack(rows);
  remove_stale_temp_files(paths_.table.parent_path());
  note_named_extents();
  WriteOptions options{.flags = compaction_flags(), .sync = Sync::yes};
  if (state_.image) options.created_secs = state_.image->header.created_secs;
  quorvane::rewrite(rows, state_.image.get(), columns, paths_.table, options, context);
  named_.reset();
}

void TableFiles::write_schema(SchemaPtr schema, CallContext& context) {
  sync_earlier_appends(context);
  named_.reset();
  publish(state_.image, {.schema = std::move(schema)}, sync_before_naming(), context);
  unsynced_ |= table;
}

void TableFiles::write_codec(BlockCodec codec, CallContext& context) {
  uint32_t flags = (state_.image->header.flags & ~kCodecFlags) | static_cast<uint32_t>(codec);
  publish(state_.image, {.flags = flags}, Sync::no, context);
  unsynced_ |= table;
}

void TableFiles::finish_compaction(CallContext& context) {
  close_handles();
  uint32_t compacted = state_.compacted_flags();
  sync_if_exists(paths_.table);
  if (compacted & kDeltaCompactedFlag) {
    for (const Path& file : {paths_.delta, meta_file_of(paths_.delta)}) remove_if_exists(file);
  }
  if (compacted & kLogCompactedFlag) {
    for (const Path& file : {paths_.log, meta_file_of(paths_.log), paths_.store}) remove_if_exists(file);
  }
  // The removals must be durable first: a side file that reappeared after a power cut would be replayed again once the
  // flags are cleared.
  sync_directory_of(paths_.table);
  publish(state_.image, {.flags = state_.image->header.flags & ~compacted}, Sync::no, context);
  unsynced_ |= table;
}

void TableFiles::remove_all() {
  close_handles();
  named_.reset();
  try {
    commit_in_other_logs(paths_.table);
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::invalid_data) throw;  // A damaged log has decided nothing.
  }
  remove_if_exists(paths_.table);
  remove_side_files(paths_.table);
}

void TableFiles::sync(DurabilityLevel level) {
  if (level == DurabilityLevel::max) sync_parts(table | delta | log | directory);
  if (level == DurabilityLevel::safe) sync_parts(table | directory);
}

void TableFiles::sync_all() { sync_parts(~0u); }

void TableFiles::sync_parts(unsigned parts) {
  std::lock_guard guard(syncing_);
  unsigned due = unsynced_.fetch_and(~parts) & parts;
  try {
    if (due & foreign) sync_if_exists(paths_.store);
    if (due & (foreign | table)) sync_if_exists(paths_.table);
    if (due & (foreign | delta)) sync_if_exists(paths_.delta);
    if (due & (foreign | log)) sync_if_exists(paths_.log);
    if (due & (foreign | directory)) sync_if_exists(paths_.table.parent_path());
  } catch (const Error&) {
    unsynced_ |= due;
    throw;
  }
}

}  // namespace quorvane
