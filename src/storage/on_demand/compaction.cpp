#include "storage/on_demand/compaction.h"

#include <algorithm>
#include <deque>

#include "base/parallel.h"
#include "data/byte_count.h"
#include "storage/format/blob_store.h"
#include "storage/snapshot/live_rows.h"

namespace quorvane {
namespace {

constexpr uint64_t kRowsPerGroup = 65536;
constexpr uint64_t kLeastDeadBytes = 64 << 20;
constexpr uint64_t kWaveBytes = 64 << 20;
constexpr uint64_t kUsualDecodedSize = 8;  // Counts in sizes of the encoded group.

/// Is what becomes one batch for the file.
struct Piece {
  std::span<const SegmentView> views;
  std::optional<size_t> replaces = {};
};

/// Joins neighbours into pieces of up to a group's rows, as long as their ids ascend.
void add_pieces(std::span<const SegmentView> views, std::vector<Piece>& pieces) {
  while (!views.empty()) {
    size_t count = 1;
    for (uint64_t rows = views[0].live_rows; count < views.size(); ++count) {
      rows += views[count].live_rows;
      if (rows > kRowsPerGroup || views[count].segment->min_id() <= views[count - 1].segment->max_id()) break;
    }
    pieces.push_back({views.first(count)});
    views = views.subspan(count);
  }
}

/// Returns the first segment that goes into new groups. They take in the last groups that are no larger and hold lower
/// ids, so that many small loads don't make the footer grow with the square.
size_t first_to_append(const Snapshot& table) {
  size_t first = table.stored_segments;
  uint64_t rows = 0;
  for (const SegmentView& view : std::span(table.segments).subspan(first)) rows += view.live_rows;
  for (; rows > 0 && first > 0; --first) {
    const SegmentView& before = table.segments[first - 1];
    if (before.live_rows > rows || before.live_rows + rows > kRowsPerGroup) break;
    if (before.segment->max_id() >= table.segments[first].segment->min_id()) break;
    rows += before.live_rows;
  }
  return first;
}

/// Returns for each stored segment of the snapshot its place in the image's directory.
std::vector<size_t> groups_with_rows(const TableImage& image) {
  std::vector<size_t> groups;
  for (size_t i = 0; i < image.segments.size(); ++i)
    if (image.segments[i]->rows() > 0) groups.push_back(i);
  return groups;
}

/// Is a group that keeps all its rows, and the bytes of all but some columns.
struct PatchedGroup {
  const SegmentView& view;
  size_t group;
  std::vector<int> columns = {};
};

std::optional<PatchedGroup> as_patched(const SegmentView& view, size_t group, const TableSchema& schema,
                                       const TableImage& image) {
  if (view.deletion_bits || !view.patches) return std::nullopt;
  PatchedGroup patched{view, group};
  uint64_t staged_bytes = 0;
  for (int column = 0; column < std::ssize(schema.columns); ++column) {
    if (!view.is_patched(column)) continue;
    patched.columns.push_back(column);
    staged_bytes += bytes_in(*view.staged_cells(column)->values);
  }
  return can_edit_columns(image, group, patched.columns, staged_bytes) ? std::optional(patched) : std::nullopt;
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

/// Reads pieces ahead in parallel, as many at a time as memory allows.
class PieceReader {
 public:
  PieceReader(std::span<const Piece> pieces, const SchemaChange& columns, BlobDestination blobs, CallContext& context)
      : pieces_(pieces), columns_(columns), blobs_(blobs), context_(context) {}

  /// Returns nothing at the end.
  std::vector<GroupEdit> next_wave() {
    std::span<const Piece> wave = pieces_.first(std::min(pieces_.size(), wave_size_));
    pieces_ = pieces_.subspan(wave.size());
    std::vector<GroupEdit> edits = map_ordered(context_, wave.size(), [&](size_t i) { return edit_for(wave[i]); });
    uint64_t largest = 1;
    for (const GroupEdit& edit : edits)
      if (edit.rows) largest = std::max(largest, bytes_in(*edit.rows));
    expect(largest);
    return edits;
  }

  /// Sizes the next wave for pieces of so many bytes.
  void expect(uint64_t bytes) { wave_size_ = std::clamp<size_t>(kWaveBytes / bytes, 1, 2 * worker_count()); }

 private:
  GroupEdit edit_for(const Piece& piece) const {
    bool has_rows = std::ranges::any_of(piece.views, &SegmentView::live_rows);
    return {piece.replaces, has_rows ? live_rows(piece.views, columns_, context_, &blobs_) : nullptr};
  }

  std::span<const Piece> pieces_;
  const SchemaChange& columns_;
  BlobDestination blobs_;
  CallContext& context_;
  size_t wave_size_ = 1;
};

}  // namespace

void fold(const Snapshot& table, const TableImage& image, StagedChange& file, Sync sync, CallContext& context) {
  std::vector<size_t> groups = groups_with_rows(image);
  std::span<const SegmentView> views = table.segments;
  size_t first_appended = first_to_append(table);
  std::vector<Piece> pieces;
  std::vector<PatchedGroup> patched;
  for (size_t i = 0; i < table.stored_segments; ++i) {
    if (i >= first_appended)
      pieces.push_back({{}, groups[i]});
    else if (std::optional<PatchedGroup> group = as_patched(views[i], groups[i], *table.schema, image))
      patched.push_back(*std::move(group));
    else if (views[i].deletion_bits || views[i].patches)
      pieces.push_back({views.subspan(i, 1), groups[i]});
  }
  add_pieces(views.subspan(first_appended), pieces);

  file.add({.schema = table.schema});
  BlobStore store(image.path);
  BlobDestination blobs{store, sync};
  file.edit_columns(patched.size(), [&](size_t i) { return edit_for(patched[i], *table.schema, blobs, context); });

  SchemaChange columns = keep_columns(*table.schema);
  PieceReader reader(pieces, columns, blobs, context);
  if (table.stored_segments > 0 && image.header.codec() == BlockCodec::none)
    reader.expect(kUsualDecodedSize * std::ranges::max(image.footer.row_groups, {}, &RowGroupMeta::length).length);
  for (std::vector<GroupEdit> wave; !(wave = reader.next_wave()).empty();) file.add({.groups = std::move(wave)});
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

bool is_mostly_dead_after_fold(const Snapshot& table, const TableImage& image) {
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
  // Replacing every group once leaves half of a file dead. Its old footers must not tip the scales.
  return dead > kLeastDeadBytes && dead - dead / 32 > kept + copied;
}

ImagePtr rewrite(const Snapshot& table, const SchemaChange& columns, const Path& path, const WriteOptions& options,
                 CallContext& context) {
  std::vector<Piece> pieces;
  add_pieces(table.segments, pieces);
  BlobStore store(path);
  PieceReader reader(pieces, columns, {store, options.sync}, context);
  std::deque<BatchPtr> ready;
  auto next_batch = [&]() -> BatchPtr {
    while (ready.empty()) {
      std::vector<GroupEdit> wave = reader.next_wave();
      if (wave.empty()) return nullptr;
      for (GroupEdit& edit : wave)
        if (edit.rows) ready.push_back(std::move(edit.rows));
    }
    BatchPtr rows = std::move(ready.front());
    ready.pop_front();
    return rows;
  };
  return write_table(path, columns.schema, table.live_rows ? BatchSource(next_batch) : nullptr, options, context);
}

}  // namespace quorvane
