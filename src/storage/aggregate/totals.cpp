#include "storage/aggregate/totals.h"

#include <algorithm>
#include <atomic>

#include "base/parallel.h"
#include "storage/format/column_stats.h"
#include "storage/format/tally.h"
#include "storage/scan/segment_search.h"

namespace quorvane {
namespace {

struct Totals {
  std::vector<Tally> of_morsels;
};

struct NullCounts {
  std::vector<uint32_t> of_morsels;
};

/// Calls visit(i, reader) for each of the segments. It uses the pool only if many rows lack a T for one of the columns.
template <class T>
void for_each_segment(const Snapshot& table, std::span<const SegmentView> segments, std::span<const int> columns,
                      CallContext& context, FunctionRef<void(size_t, SegmentReader&)> visit) {
  uint64_t rows = 0;
  for (const SegmentView& view : segments)
    for (int column : columns) rows += view.segment->find_derived<T>(column) ? 0 : view.segment->rows();
  parallel_for_rows(context, rows, segments.size(), [&](size_t i) {
    SegmentReader reader(*table.schema, segments[i], context);
    visit(i, reader);
  });
}

/// Adds the totals of segments to the tally of each column, in table order.
void add_totals(const Snapshot& table, std::span<const SegmentView> segments, std::span<const int> columns,
                std::span<Tally> tallies, CallContext& context) {
  if (columns.empty()) return;
  std::vector<std::span<const Tally>> totals(segments.size() * columns.size());
  for_each_segment<Totals>(table, segments, columns, context, [&](size_t segment, SegmentReader& reader) {
    for (size_t i = 0; i < columns.size(); ++i)
      totals[segment * columns.size() + i] = segment_totals(reader, columns[i]);
  });
  for (size_t i = 0; i < totals.size(); ++i)
    for (const Tally& morsel : totals[i]) tallies[i % columns.size()].merge(morsel);
}

/// Returns the snapshot's image if the leading segments are still exactly its row groups.
const TableImage* image_of_row_groups(const Snapshot& table) {
  if (!table.image) return nullptr;
  size_t matched = 0;
  for (const SegmentPtr& segment : table.image->segments) {
    if (segment->rows() == 0) continue;
    if (matched == table.stored_segments || table.segments[matched++].segment != segment) return nullptr;
  }
  return matched > 0 && matched == table.stored_segments ? table.image.get() : nullptr;
}

/// Returns the column as the file knows it, if ".stats" can have an entry for it.
const Column* column_with_stats(const TableImage& image, int column) {
  const std::vector<Column>& columns = image.footer.schema->columns;
  const bool is_stored = column != kIdColumn && column < std::ssize(columns);
  return is_stored && has_column_stats(columns[column].type) ? &columns[column] : nullptr;
}

std::vector<Tally> tally_row_groups(const Snapshot& table, const TableImage& image, std::span<const int> columns,
                                    CallContext& context) {
  std::vector<NumericColumnStats> entries = read_column_stats_file(image);
  auto entry_of = [&](const Column& column) {
    return std::ranges::find(entries, column.name, &NumericColumnStats::name);
  };

  std::vector<std::optional<Tally>> known;
  std::vector<int> missing;
  for (int column : columns) {
    const Column* stored = column_with_stats(image, column);
    const auto entry = stored ? entry_of(*stored) : entries.end();
    if (!known.emplace_back(entry == entries.end() ? std::nullopt : entry->exact_tally(stored->type)))
      missing.push_back(column);
  }
  std::vector<Tally> computed(missing.size());
  add_totals(table, std::span(table.segments).first(table.stored_segments), missing, computed, context);

  const size_t entries_in_file = entries.size();
  for (size_t i = 0; i < missing.size(); ++i) {
    const Column* stored = column_with_stats(image, missing[i]);
    if (stored && computed[i].count > 0 && entry_of(*stored) == entries.end())
      entries.push_back(NumericColumnStats::of(*stored, computed[i]));
  }
  if (entries.size() > entries_in_file) write_column_stats_file(image, entries);

  std::vector<Tally> tallies;
  for (auto next = computed.begin(); const auto& tally : known) tallies.push_back(tally ? *tally : *next++);
  return tallies;
}

}  // namespace

bool has_totals(const TableSchema& schema, int column) {
  if (column == kIdColumn) return true;
  const ColumnType type = schema.columns[column].type;
  return type == ColumnType::boolean || has_column_stats(type);
}

std::span<const Tally> segment_totals(SegmentReader& reader, int column) {
  auto compute = [&] { return Totals{tally_morsels(*reader.chunk(column))}; };
  return reader.view().segment->derived<Totals>(column, compute).of_morsels;
}

std::span<const uint32_t> segment_null_counts(SegmentReader& reader, int column) {
  auto compute = [&] {
    const ChunkPtr chunk = reader.chunk(column);
    NullCounts counts;
    for (int64_t first = 0; first < chunk->rows(); first += kMorselRows)
      counts.of_morsels.push_back(count_nulls(*chunk, {first, std::min(kMorselRows, chunk->rows() - first)}));
    return counts;
  };
  return reader.view().segment->derived<NullCounts>(column, compute).of_morsels;
}

Tally stored_tally(const Snapshot& table, int column, CallContext& context) {
  Tally tally;
  add_totals(table, table.segments, {&column, 1}, {&tally, 1}, context);
  return tally;
}

bool has_stored_nulls(const Snapshot& table, int column, CallContext& context) {
  std::atomic<bool> found = false;
  for_each_segment<NullCounts>(table, table.segments, {&column, 1}, context, [&](size_t, SegmentReader& reader) {
    if (!found && std::ranges::any_of(segment_null_counts(reader, column), std::identity())) found = true;
  });
  return found;
}

bool integers_ascend(const Snapshot& table, int column, CallContext& context) {
  const ColumnType type = column == kIdColumn ? ColumnType::int64 : table.schema->columns[column].type;
  if (!has_column_stats(type) || is_float(type)) return false;
  std::atomic<bool> ascends = true;
  std::vector<int64_t> ends(2 * table.segments.size());
  parallel_for_rows(context, table.live_rows, table.segments.size(), [&](size_t i) {
    SegmentReader reader(*table.schema, table.segments[i], context);
    if (!ascends || reader.view().is_patched(column) || !column_ascends(reader, column)) {
      ascends = false;
      return;
    }
    ends[2 * i] = segment_totals(reader, column).front().integers.min;
    ends[2 * i + 1] = segment_totals(reader, column).back().integers.max;
  });
  return ascends && std::ranges::is_sorted(ends);
}

std::vector<Tally> mmap_whole_column_aggregates(const Snapshot& table, std::span<const int> columns,
                                                CallContext& context) {
  const TableImage* image = columns.empty() ? nullptr : image_of_row_groups(table);
  std::vector<Tally> tallies =
      image ? tally_row_groups(table, *image, columns, context) : std::vector<Tally>(columns.size());
  add_totals(table, std::span(table.segments).subspan(image ? table.stored_segments : 0), columns, tallies, context);
  return tallies;
}

}  // namespace quorvane
