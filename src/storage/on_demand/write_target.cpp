#include "storage/on_demand/write_target.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "data/byte_count.h"
#include "data/text_column.h"
#include "storage/on_demand/compaction.h"
#include "storage/side_files/delta_file.h"
#include "storage/snapshot/row_finder.h"

namespace quorvane {
namespace {

constexpr uint64_t kCompactionThreshold = 10 << 20;
constexpr size_t kLargestLoggedBlob = 64 << 10;

// The overhead of a record and of a cell in the write-ahead log.
constexpr uint64_t kRecordBytes = 37;
constexpr uint64_t kCellBytes = 7;

uint64_t bulk_update_threshold(const FileState& files) {
  return std::max(kCompactionThreshold, files.image ? files.image->stamp.size / 16 : 0);
}

uint64_t log_compaction_threshold(const FileState& files) {
  // Scattered updates and deletions make a compaction rewrite much of the table, so a large table waits for more.
  if (!files.log_names_rows && !files.store) return kCompactionThreshold;
  return bulk_update_threshold(files);
}

bool has_large_blob(const arrow::Array& values) {
  TextColumn blobs(values);
  for (int64_t row = 0; row < blobs.size(); ++row)
    if (!blobs.is_null(row) && blobs[row].size() > kLargestLoggedBlob) return true;
  return false;
}

struct ChangeSize {
  uint64_t inserted = 0;
  uint64_t updated = 0;  // Counts the rows of the largest update.
  uint64_t deleted = 0;
  uint64_t log_bytes = 0;
  uint64_t update_bytes = 0;
  bool large_blob = false;

  void add_inserts(const arrow::RecordBatch& rows, const TableSchema& schema) {
    inserted += rows.num_rows();
    log_bytes += rows.num_rows() * kRecordBytes + bytes_in(rows);
    for (int i = 0; i < rows.num_columns(); ++i) {
      log_bytes += rows.num_rows() * (kCellBytes + schema.columns[i].name.size());
      large_blob |= schema.columns[i].type == ColumnType::blob && has_large_blob(*rows.column(i));
    }
  }

  void add_updates(const Updates& updates, const Column& column) {
    uint64_t bytes = updates.ids.size() * (kRecordBytes + kCellBytes + column.name.size());
    if (const ArrayPtr* values = std::get_if<ArrayPtr>(&updates.values)) {
      bytes += bytes_in(**values);
      large_blob |= column.type == ColumnType::blob && has_large_blob(**values);
    } else {
      size_t each = bytes_in(std::get<Value>(updates.values));
      bytes += updates.ids.size() * each;
      large_blob |= column.type == ColumnType::blob && each > kLargestLoggedBlob;
    }
    updated = std::max<uint64_t>(updated, updates.ids.size());
    update_bytes += bytes;
    log_bytes += bytes;
  }
};

ChangeSize measure(std::span<const ChangeSet> changes, const TableSchema& schema) {
  ChangeSize size;
  for (const ChangeSet& change : changes) {
    if (change.inserts) size.add_inserts(*change.inserts, schema);
    for (const Updates& updates : change.updates) size.add_updates(updates, schema.columns[updates.column]);
    size.deleted += change.deletes.size();
    size.log_bytes += change.deletes.size() * kRecordBytes;
  }
  return size;
}

bool has_columns_of_delta(const TableSchema& schema, const FileState& files) {
  return files.delta.end == 0 || files.delta_columns == schema.columns.size();
}

std::optional<WriteTarget> target_for_plain_rows(const ChangeSet& change, const TableSchema& schema,
                                                 const FileState& files, DurabilityLevel durability) {
  if (!change.inserts || change.names_rows()) return std::nullopt;
  const arrow::RecordBatch& rows = *change.inserts;
  const RowIds& ids = change.insert_ids;
  if (rows.num_columns() != std::ssize(schema.columns) || !are_plain_rows(rows, schema)) return std::nullopt;
  if (!has_columns_of_delta(schema, files)) return std::nullopt;
  if (bytes_in(rows) + ids.size() * sizeof(RowId) > kLargestSmallChange) return WriteTarget::groups;
  if (durability == DurabilityLevel::fast) return WriteTarget::delta;
  if (ids.size() == 1 && may_append_to_delta(files, schema, encode_delta_record(ids, rows, schema).size(), durability))
    return WriteTarget::delta;
  bool consecutive = number_of(ids.back()) - number_of(ids[0]) == ids.size() - 1;
  return consecutive ? std::optional(WriteTarget::log_batch) : std::nullopt;
}

/// Counts the live rows of the segments in which there are updates or deletions.
uint64_t rows_in_touched_segments(std::span<const ChangeSet> changes, const Snapshot& table) {
  std::vector<bool> touched(table.segments.size());
  RowFinder finder(table);
  auto touch = [&](const RowIds& ids) {
    for (RowId id : ids)
      if (std::optional<RowPlace> place = finder.locate(id)) touched[place->segment] = true;
  };
  for (const ChangeSet& change : changes) {
    for (const Updates& updates : change.updates) touch(updates.ids);
    touch(change.deletes);
  }
  uint64_t rows = 0;
  for (size_t i = 0; i < touched.size(); ++i) rows += touched[i] ? table.segments[i].live_rows : 0;
  return rows;
}

}  // namespace

WriteTarget choose_write_target(std::span<const ChangeSet> changes, const TableSchema& schema, const FileState& files,
                                DurabilityLevel durability, FunctionRef<SnapshotPtr()> before) {
  if (changes.size() == 1)
    if (std::optional<WriteTarget> target = target_for_plain_rows(changes[0], schema, files, durability))
      return *target;

  ChangeSize size = measure(changes, schema);
  if (size.large_blob) return WriteTarget::groups;
  if (size.log_bytes <= kLargestSmallChange) return WriteTarget::log;
  if (size.inserted > 0) return WriteTarget::groups;
  if (files.image && is_mostly_deleted(*before(), *files.image, size.deleted)) return WriteTarget::groups;
  // If fewer rows stay than go, writing the survivors is cheaper than a delta store, which is rewritten for each
  // change.
  if (size.updated == 0)
    return rows_in_touched_segments(changes, *before()) < 2 * size.deleted ? WriteTarget::groups
                                                                           : WriteTarget::delta_store;
  if (size.update_bytes >= bulk_update_threshold(files) ||
      size.updated >= rows_in_touched_segments(changes, *before()) / 10)
    return WriteTarget::groups;
  // The log is replayed after the delta store, so an older update in the log would hide a newer one in the store.
  return files.log_has_updates ? WriteTarget::log : WriteTarget::delta_store;
}

bool may_append_to_delta(const FileState& files, const TableSchema& schema, uint64_t bytes,
                         DurabilityLevel durability) {
  if (!has_columns_of_delta(schema, files)) return false;
  return durability == DurabilityLevel::fast ||
         (files.log.end == 0 && files.delta.end % kDiskPageSize + bytes <= kDiskPageSize);
}

bool is_due_for_compaction(const FileState& files) {
  return files.delta.end >= kCompactionThreshold ||
         files.log.end + (files.store ? files.store->size : 0) >= log_compaction_threshold(files);
}

}  // namespace quorvane
