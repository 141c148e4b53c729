#include "storage/on_demand/compaction.h"

#include <algorithm>
#include <deque>

#include "base/parallel.h"
#include "data/byte_count.h"
#include "storage/format/blob_store.h"
#include "storage/format/group_plan.h"
#include "storage/snapshot/live_rows.h"

namespace quorvane {
namespace {

constexpr uint64_t kLeastDeadBytes = 64 << 20;
/// Segments are joined to save footer entries, which is worth a copy only while they are small.
constexpr uint64_t kMostJoinedBytes = kMostBytesPerGroup / 4;
constexpr uint64_t kRoundBytes = 48 << 20;
constexpr uint64_t kUsualDecodedSize = 8;  // As a multiple of the encoded size of a group.

/// The segments that become one batch of the file, and the group that this batch replaces, if any.
struct PlannedBatch {
  std::span<const SegmentView> views;
  std::optional<size_t> replaces = {};
};

/// Estimates the memory that the rows of a segment take once they are decoded.
uint64_t decoded_bytes(const SegmentView& view, const TableSchema& schema) {
  const ChunkPtr keeps_group_decompressed = view.segment->chunk(kIdColumn);
  const uint32_t rows = view.segment->rows();
  uint64_t bytes = 0;
  for (int position = 0; const Column& column : schema.columns) {
    bytes += uint64_t{rows} * std::max(sizeof(int64_t), column.dimension * sizeof(float));
    if (traits(column.type).physical == PhysicalType::bytes)
      bytes += view.segment->chunk(position)->text_size({0, rows});
    ++position;
  }
  return bytes;
}

/// Plans one batch for each run of neighbouring segments whose ids ascend and whose rows fit into one group.
void plan_batches(std::span<const SegmentView> views, const TableSchema& schema, std::vector<PlannedBatch>& batches,
                  const TableImage* replaced = nullptr) {
  while (!views.empty()) {
    if (replaced) evict_pages(*replaced);
    size_t count = 1;
    for (uint64_t rows = views[0].live_rows, bytes = 0; count < views.size(); ++count) {
      rows += views[count].live_rows;
      if (rows > kRowsPerGroup || views[count].segment->min_id() <= views[count - 1].segment->max_id()) break;
      if (count == 1) bytes = decoded_bytes(views[0], schema);
      bytes += decoded_bytes(views[count], schema);
      if (bytes > kMostJoinedBytes) break;
    }
    batches.push_back({views.first(count)});
    views = views.subspan(count);
  }
}

/// Returns the first segment that goes into new groups. New groups absorb the small trailing groups that are no larger
/// and hold lower ids. Otherwise many small loads would write a quadratic number of footer entries.
size_t first_to_append(const Snapshot& table) {
  size_t first = table.stored_segments;
  uint64_t rows = 0, absorbed_bytes = 0;
  for (const SegmentView& view : std::span(table.segments).subspan(first)) rows += view.live_rows;
  for (; rows > 0 && first > 0; --first) {
    const SegmentView& before = table.segments[first - 1];
    if (before.live_rows > rows || before.live_rows + rows > kRowsPerGroup) break;
    if (before.segment->max_id() >= table.segments[first].segment->min_id()) break;
    absorbed_bytes += decoded_bytes(before, *table.schema);
    if (absorbed_bytes > kMostJoinedBytes) break;
    rows += before.live_rows;
  }
  return first;
}

/// Replacing every group once leaves exactly half of a file dead. The margin keeps old footers from deciding that case.
bool outweighs(uint64_t dead_bytes, uint64_t live_bytes) { return dead_bytes - dead_bytes / 32 > live_bytes; }

/// Returns for each stored segment of the snapshot its place in the image's directory.
std::vector<size_t> groups_with_rows(const TableImage& image) {
  std::vector<size_t> groups;
  for (size_t i = 0; i < image.segments.size(); ++i)
    if (image.segments[i]->rows() > 0) groups.push_back(i);
  return groups;
}

/// A group without deletions in which only the patched columns need to be encoded again.
struct PatchedGroup {
  const SegmentView& view;
  size_t group;
  std::vector<int> columns = {};
};

std::optional<PatchedGroup> as_patched(const SegmentView& view, size_t group, const TableSchema& schema,
                                       const TableImage& image) {
  if (view.deletion_bits || !view.patches) return std::nullopt;
  PatchedGroup patched{view, group};
  uint64_t patch_bytes = 0;
  for (int column = 0; column < std::ssize(schema.columns); ++column) {
    if (!view.is_patched(column)) continue;
    patched.columns.push_back(column);
    patch_bytes += bytes_in(*view.column_patch(column)->values);
  }
  return can_edit_columns(image, group, patched.columns, patch_bytes) ? std::optional(patched) : std::nullopt;
}

ColumnEdit edit_for(const PatchedGroup& patched, const TableSchema& schema, const BlobDestination& blobs,
                    CallContext& context) {
  SchemaChange only_patched;
  for (int column : patched.columns) {
    only_patched.schema.columns.push_back(schema.columns[column]);
    only_patched.origins.push_back(column);
  }
  return {patched.group, patched.columns, live_rows({&patched.view, 1}, only_patched, context, &blobs)};
}

/// Reads the planned batches in parallel, as many per round as memory allows.
class BatchReader {
 public:
  BatchReader(std::span<const PlannedBatch> batches, const SchemaChange& columns, BlobDestination blobs,
              CallContext& context)
      : batches_(batches), columns_(columns), blobs_(blobs), context_(context) {}

  /// Returns an empty list after the last round.
  std::vector<GroupEdit> next_round() {
    std::span<const PlannedBatch> round = batches_.first(std::min(batches_.size(), round_size_));
    batches_ = batches_.subspan(round.size());
    std::vector<GroupEdit> edits = map_ordered(context_, round.size(), [&](size_t i) { return edit_for(round[i]); });
    uint64_t largest = 1;
    for (const GroupEdit& edit : edits)
      if (edit.rows) largest = std::max(largest, bytes_in(*edit.rows));
    expect(largest);
    return edits;
  }

  /// Sizes the next round for batches of this many bytes.
  void expect(uint64_t bytes) { round_size_ = std::clamp<size_t>(kRoundBytes / bytes, 1, 2 * worker_count()); }

 private:
  GroupEdit edit_for(const PlannedBatch& batch) const {
    bool has_rows = std::ranges::any_of(batch.views, &SegmentView::live_rows);
    return {batch.replaces, has_rows ? live_rows(batch.views, columns_, context_, &blobs_) : nullptr};
  }

  std::span<const PlannedBatch> batches_;
  const SchemaChange& columns_;
  BlobDestination blobs_;
  CallContext& context_;
  size_t round_size_ = 1;
};

}  // namespace

void compact(const Snapshot& table, const TableImage& image, StreamingChange& file, Sync sync, CallContext& context) {
  std::vector<size_t> groups = groups_with_rows(image);
  std::span<const SegmentView> views = table.segments;
  size_t first_appended = first_to_append(table);
  std::vector<PlannedBatch> batches;
  std::vector<PatchedGroup> patched;
  for (size_t i = 0; i < table.stored_segments; ++i) {
    if (i >= first_appended)
      batches.push_back({{}, groups[i]});
    else if (std::optional<PatchedGroup> group = as_patched(views[i], groups[i], *table.schema, image))
      patched.push_back(*std::move(group));
    else if (views[i].deletion_bits || views[i].patches)
      batches.push_back({views.subspan(i, 1), groups[i]});
  }
  plan_batches(views.subspan(first_appended), *table.schema, batches);

  file.add({.schema = table.schema});
  BlobStore store(image.path);
  BlobDestination blobs{store, sync};
  file.edit_columns(patched.size(), [&](size_t i) { return edit_for(patched[i], *table.schema, blobs, context); });

  SchemaChange columns = keep_columns(*table.schema);
  BatchReader reader(batches, columns, blobs, context);
  if (table.stored_segments > 0 && image.header.codec() == BlockCodec::none)
    reader.expect(kUsualDecodedSize * std::ranges::max(image.footer.row_groups, {}, &RowGroupMeta::length).length);
  for (std::vector<GroupEdit> round; !(round = reader.next_round()).empty();) file.add({.groups = std::move(round)});
}

bool is_mostly_deleted(const Snapshot& table, const TableImage& image, uint64_t more) {
  uint64_t rows = 0, bytes = 0, live = 0;
  for (const RowGroupMeta& group : image.footer.row_groups) {
    rows += group.rows;
    bytes += group.length;
  }
  for (const SegmentView& view : std::span(table.segments).first(table.stored_segments)) live += view.live_rows;
  uint64_t deleted = rows - live + std::min(more, live);
  return deleted > rows / 2 && bytes / rows * deleted > kLeastDeadBytes;
}

bool is_mostly_dead_after_compaction(const Snapshot& table, const TableImage& image) {
  std::vector<size_t> groups = groups_with_rows(image);
  uint64_t kept = 0, copied = 0;
  for (size_t i = 0; i < table.stored_segments; ++i) {
    const SegmentView& view = table.segments[i];
    const RowGroupMeta& group = image.footer.row_groups[groups[i]];
    if (view.deletion_bits || view.patches)
      copied += group.length * view.live_rows / group.rows;
    else
      kept += group.length;
  }
  uint64_t dead = image.stamp.size - std::min(kept, image.stamp.size);
  return dead > kLeastDeadBytes && outweighs(dead, kept + copied);
}

bool is_mostly_dead(const Snapshot& table, const FileState& files) {
  if (!files.image) return false;
  const TableImage& image = *files.image;
  uint64_t rows = files.appended_rows, live_bytes = 0, live_appended_rows = table.live_rows;
  for (size_t segment = 0; const RowGroupMeta& group : image.footer.row_groups) {
    const uint64_t live_rows = group.rows > 0 ? table.segments[segment++].live_rows : 0;
    rows += group.rows;
    live_bytes += group.rows > 0 ? group.length * live_rows / group.rows : group.length;
    live_appended_rows -= live_rows;
  }
  if (2 * table.live_rows < rows) return true;
  // Whatever follows the start of the live footer is taken to belong to it.
  const uint64_t data_bytes = image.header.footer_offset - kFileHeaderSize;
  const uint64_t live_side_bytes = live_appended_rows > 0 ? files.appended_bytes() : 0;
  return outweighs(data_bytes - std::min(live_bytes, data_bytes), live_bytes + live_side_bytes + kDiskPageSize);
}

ImagePtr rewrite(const Snapshot& table, const TableImage* replaced, const SchemaChange& columns, const Path& path,
                 const WriteOptions& options, CallContext& context) {
  std::vector<PlannedBatch> batches;
  plan_batches(table.segments, *table.schema, batches, replaced);
  BlobStore store(path);
  BatchReader reader(batches, columns, {store, options.sync}, context);
  std::deque<BatchPtr> ready;
  auto next_batch = [&]() -> BatchPtr {
    while (ready.empty()) {
      if (replaced) evict_pages(*replaced);
      std::vector<GroupEdit> round = reader.next_round();
      if (round.empty()) return nullptr;
      for (GroupEdit& edit : round)
        if (edit.rows) ready.push_back(std::move(edit.rows));
    }
    BatchPtr rows = std::move(ready.front());
    ready.pop_front();
    return rows;
  };
  return write_table(path, columns.schema, table.live_rows ? BatchSource(next_batch) : nullptr, options, context);
}

}  // namespace quorvane
