#include "storage/on_demand/table_files.h"

#include <algorithm>

#include "base/error.h"
#include "storage/format/blob_store.h"
#include "storage/format/stale_temporaries.h"
#include "storage/on_demand/compaction.h"
#include "storage/on_demand/replay.h"
#include "storage/side_files/delta_store.h"
#include "storage/side_files/multi_table_recovery.h"

namespace quorvane {
namespace {

void sync_if_exists(const Path& path) {
  if (std::optional<File> file = File::open_if_exists(path, File::Mode::read)) file->sync();
}

void remove_if_exists(const Path& path) {
  if (file_stamp(path)) remove_file(path);
}

bool has_updates(std::span<const ChangeSet> changes) {
  return std::ranges::any_of(changes, [](const ChangeSet& change) { return !change.updates.empty(); });
}

void sync_blobs(const Path& table) {
  for (const Path& directory : {blob_store_dir(table) / "objects", blob_store_dir(table)}) {
    for (const std::string& name : list_directory(directory)) sync_if_exists(directory / name);
    sync_if_exists(directory);
  }
}

}  // namespace

TableFiles::TableFiles(const TablePaths& paths, FileState& state, std::vector<Path> catalog_files)
    : paths_(paths), state_(state), listing_files_(std::move(catalog_files)) {
  listing_files_.push_back(beside(paths.table, ".lock"));
}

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

void TableFiles::recover(CallContext& context) {
  if (state_.compacted_flags()) return finish_compaction(context);
  if (state_.committed_elsewhere) {
    std::string commit = encode_log_commit(*state_.committed_elsewhere);
    handle_of(log).write(state_.log.end, commit);
    state_.log.end += commit.size();
    unsynced_ |= log;
  }
  if (state_.log.size > state_.log.end) handle_of(log).resize(state_.log.end);
  if (state_.delta.size > state_.delta.end) handle_of(delta).resize(state_.delta.end);
}

ImagePtr TableFiles::create(const Snapshot& rows, CallContext& context) {
  for (const Path* side_file : {&paths_.delta, &paths_.log, &paths_.store}) remove_if_exists(*side_file);
  WriteOptions options{.exclusive = true, .sync = sync_before_naming(false, context)};
  ImagePtr image = quorvane::rewrite(rows, keep_columns(*rows.schema), paths_.table, options, context);
  if (options.sync == Sync::no) unsynced_ |= table | directory;
  return image;
}

void TableFiles::write_side_file(WriteTarget target, std::span<const ChangeSet> changes, const TableSchema& schema,
                                 CallContext& context) {
  const ChangeSet& first = changes[0];
  if (target == WriteTarget::delta_store) return replace_delta_store(changes, schema, context);
  if (target == WriteTarget::delta) {
    append(delta, encode_delta_record(first.insert_ids, *first.inserts, schema));
    state_.delta_columns = schema.columns.size();
    return;
  }
  LogTransaction transaction = new_log_transaction(context);
  append(log, target == WriteTarget::log_batch
                  ? encode_log_batch(first.insert_ids[0], *first.inserts, schema, transaction.seconds)
                  : encode_log_records(transaction, changes, schema).append(encode_log_commit(transaction)));
  state_.log_has_updates |= has_updates(changes);
}

void TableFiles::prepare(const LogTransaction& transaction, std::span<const ChangeSet> changes,
                         const TableSchema& schema) {
  append(log, encode_log_records(transaction, changes, schema));
  state_.log_has_updates |= has_updates(changes);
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

  TemporaryFile file(paths_.store);
  store.write(file.file());
  if (state_.store || context.durability != DurabilityLevel::fast) file.file().sync();
  FileStamp stamp = file.file().stamp();
  file.replace_target(Sync::no);
  state_.store = stamp;
  unsynced_ |= table | directory;
}

uint32_t TableFiles::compaction_flags() const {
  uint32_t flags = state_.image ? state_.image->header.flags : 0;
  if (state_.delta.size > 0) flags |= kDeltaCompactedFlag;
  if (state_.log.size > 0 || state_.store) flags |= kLogCompactedFlag;
  return flags;
}

Sync TableFiles::sync_before_naming(bool replaces_files, const CallContext& context) {
  if (replaces_files || context.durability != DurabilityLevel::fast) return Sync::yes;
  unsynced_ |= blobs;
  return Sync::no;
}

ImagePtr TableFiles::write_groups_ahead(const Snapshot& rows, const ImagePtr& image, CallContext& context) {
  Sync sync = sync_before_naming(compaction_flags() & ~kCodecFlags, context);
  StreamingChange file(image, sync, context);
  quorvane::compact(rows, *image, file, sync, context);
  return file.unpublished();
}

void TableFiles::compact(const Snapshot& rows, const ImagePtr& image, CallContext& context) {
  if (is_mostly_dead_after_compaction(rows, *image)) return rewrite(rows, keep_columns(*rows.schema), context);
  if (state_.log_has_multi_table) commit_in_other_logs(paths_.table);
  uint32_t flags = compaction_flags();
  Sync sync = sync_before_naming(flags & ~kCodecFlags, context);
  StreamingChange file(image, sync, context);
  quorvane::compact(rows, *image, file, sync, context);
  file.add({.flags = flags});
  file.publish();
  unsynced_ |= table;
}

void TableFiles::rewrite(const Snapshot& rows, const SchemaChange& columns, CallContext& context) {
  if (state_.log_has_multi_table) commit_in_other_logs(paths_.table);
  remove_stale_temp_files(paths_.table.parent_path());
  WriteOptions options{.flags = compaction_flags(), .sync = Sync::yes};
  if (state_.image) options.created_secs = state_.image->header.created_secs;
  quorvane::rewrite(rows, columns, paths_.table, options, context);
}

void TableFiles::write_schema(SchemaPtr schema, CallContext& context) {
  publish(state_.image, {.schema = std::move(schema)}, sync_before_naming(false, context), context);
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
  unsynced_ |= directory | listing;
  try {
    commit_in_other_logs(paths_.table);
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::invalid_data) throw;  // A damaged log has decided nothing.
  }
  remove_if_exists(paths_.table);
  remove_side_files(paths_.table);
}

void TableFiles::sync(DurabilityLevel level) {
  if (level == DurabilityLevel::max) sync_parts(~blobs);
  if (level == DurabilityLevel::safe) sync_parts(table | directory | listing);
}

void TableFiles::sync_all() { sync_parts(~0u); }

void TableFiles::sync_parts(unsigned parts) {
  std::lock_guard guard(syncing_);
  unsigned due = unsynced_.fetch_and(~parts) & parts;
  try {
    if (due & blobs) sync_blobs(paths_.table);
    if (due & table) std::ranges::for_each(std::array{paths_.table, paths_.store}, sync_if_exists);
    if (due & delta) sync_if_exists(paths_.delta);
    if (due & log) sync_if_exists(paths_.log);
    if (due & listing) std::ranges::for_each(listing_files_, sync_if_exists);
    if (due & directory) sync_if_exists(paths_.table.parent_path());
  } catch (const Error&) {
    unsynced_ |= due;
    throw;
  }
}

}  // namespace quorvane
