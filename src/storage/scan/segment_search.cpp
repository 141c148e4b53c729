#include "storage/scan/segment_search.h"

#include <algorithm>
#include <atomic>

#include "base/sorted.h"
#include "storage/format/segment_cache.h"
#include "storage/scan/chunk_blooms.h"

namespace quorvane {
namespace {

/// A key with more rows than this in one segment is found sooner by a scan.
constexpr size_t kMostCandidates = 64;

/// A KeyFilter is only built where a value can be expected in no more rows than this.
constexpr uint64_t kMostRowsPerValue = 16;

// A structure is built once the scans that it would have saved have cost about as much as building it.
constexpr uint32_t kTextSearchesPerBuild = 2;
constexpr uint32_t kIntegerSearchesPerBuild = 16;

/// Cached on the segment: how often a column was searched without the structure T.
template <class T>
struct SearchCount {
  mutable uint32_t value = 0;
};

template <class T>
bool is_due(const Segment& segment, int column, uint32_t searches_per_build) {
  const auto& count = segment.derived<SearchCount<T>>(column, [] { return SearchCount<T>{}; });
  return ++std::atomic_ref(count.value) % searches_per_build == 0;
}

/// A small segment is scanned in no time. Several workers share a larger one, and each would build the structure.
bool is_worth_indexing(const Segment& segment) {
  return segment.rows() > kFilterBlockRows && segment.rows() <= kMorselRows;
}

/// Cached on the segment: whether no value of a column is NULL, NaN or smaller than the one before it.
struct Ascends {
  bool value;
};

template <class T>
bool number_column_is_sorted(const Chunk& chunk) {
  // Consecutive blocks share one row.
  for (int64_t first = 0; first + 1 < chunk.rows(); first += kFilterBlockRows - 1) {
    BlockValues<T> values;
    const int64_t count = std::min(kFilterBlockRows, chunk.rows() - first);
    chunk.read({first, count}, values.data());
    int descents = 0;
    for (int64_t i = 1; i < count; ++i) descents |= !(values[i - 1] <= values[i]);
    if (descents) return false;
  }
  return true;
}

bool string_column_is_sorted(const Chunk& chunk) {
  for (int64_t row = 1; row < chunk.rows(); ++row)
    if (chunk.text(row) < chunk.text(row - 1)) return false;
  return true;
}

bool is_plain_text(const Chunk& chunk) {
  return chunk.layout().physical == PhysicalType::bytes && chunk.encoding() == ChunkForm::plain;
}

bool is_sorted(const Chunk& chunk) {
  if (chunk.has_nulls()) return false;
  if (chunk.layout().physical == PhysicalType::int64) return number_column_is_sorted<int64_t>(chunk);
  if (chunk.layout().physical == PhysicalType::float64) return number_column_is_sorted<double>(chunk);
  return is_plain_text(chunk) && string_column_is_sorted(chunk);
}

/// Returns the rows that an existing KeyFilter proposes, unless there is none or they are many.
std::optional<std::vector<uint32_t>> look_up(std::span<const uint64_t> hashes, const Segment& segment, int column) {
  const KeyFilter* filter = hashes.empty() ? nullptr : segment.find_derived<KeyFilter>(column);
  if (!filter) return std::nullopt;
  std::vector<uint32_t> rows;
  for (uint64_t hash : hashes) {
    filter->for_each_candidate(hash, [&](uint32_t row) {
      rows.push_back(row);
      return rows.size() <= kMostCandidates;
    });
  }
  if (rows.size() > kMostCandidates) return std::nullopt;
  return rows;
}

bool has_many_integers(const Segment& segment, const Chunk& chunk, int column) {
  const ZoneMap* zone =
      column != kIdColumn && chunk.layout().physical == PhysicalType::int64 ? segment.zone(column) : nullptr;
  return zone && static_cast<uint64_t>(zone->max) - zone->min >= segment.rows() / kMostRowsPerValue;
}

/// Returns the column's Bloom filters if it has some by now.
std::shared_ptr<const ChunkBlooms> count_key_search(SegmentReader& reader, int column) {
  const Segment& segment = *reader.view().segment;
  if (auto blooms = SegmentCache::find<ChunkBlooms>(segment, {column})) return blooms;
  const ChunkPtr chunk = reader.chunk(column);
  if (is_plain_text(*chunk) && is_due<ChunkBlooms>(segment, column, kTextSearchesPerBuild))
    return SegmentCache::put(segment, {column}, build_chunk_blooms(*chunk));
  if (has_many_integers(segment, *chunk, column) && is_due<KeyFilter>(segment, column, kIntegerSearchesPerBuild))
    key_filter(reader, column);
  return nullptr;
}

}  // namespace

std::optional<CandidateRanges> search_segment(const ValueSet& values, SegmentReader& reader, int column) {
  const Segment& segment = *reader.view().segment;
  if (auto rows = look_up(values.key_hashes(), segment, column)) {
    CandidateRanges candidates;
    for (uint32_t row : sorted_without_repeats(*std::move(rows))) candidates.ranges.push_back({row, row + int64_t{1}});
    return candidates;
  }
  if (!is_worth_indexing(segment)) return std::nullopt;

  if (values.is_interval() && column_ascends(reader, column)) {
    const RowRange rows = values.bisect(*reader.chunk(column));
    return rows.begin < rows.end ? CandidateRanges{.ranges = {rows}, .all_match = true} : CandidateRanges{};
  }
  const auto blooms = values.key_hashes().empty() ? nullptr : count_key_search(reader, column);
  if (!blooms) return std::nullopt;
  return CandidateRanges{bloom_candidate_ranges(*blooms, values.key_hashes())};
}

int64_t rows_to_search(const ValueSet& values, const Segment& segment, int column) {
  if (const auto rows = look_up(values.key_hashes(), segment, column)) return rows->size();
  const Ascends* ascends = values.is_interval() ? segment.find_derived<Ascends>(column) : nullptr;
  return ascends && ascends->value ? kFilterBlockRows : segment.rows();
}

bool column_ascends(SegmentReader& reader, int column) {
  return reader.view()
      .segment->derived<Ascends>(column, [&] { return Ascends{is_sorted(*reader.chunk(column))}; })
      .value;
}

void prefetch_search(const ValueSet& values, const Segment& segment, int column) {
  const KeyFilter* filter = values.key_hashes().size() == 1 ? segment.find_derived<KeyFilter>(column) : nullptr;
  if (filter) filter->prefetch(values.key_hashes().front());
}

const KeyFilter& key_filter(SegmentReader& reader, int column) {
  const Segment& segment = *reader.view().segment;
  return segment.derived<KeyFilter>(column, [&] {
    return KeyFilter(Keys(reader.stored_values(column, {0, segment.rows()})));
  });
}

bool may_hold_key(const Snapshot& table, int column, const Value& key, CallContext& context) {
  const uint64_t hash = key.is_string() ? hash_of_key(key.as_bytes()) : hash_of_key(key.as_int64());
  return std::ranges::any_of(table.segments, [&](const SegmentView& view) {
    if (view.is_patched(column)) return true;
    const ZoneMap* zone = key.is_string() ? nullptr : view.segment->zone(column);
    if (zone && (key.as_int64() < zone->min || key.as_int64() > zone->max)) return false;
    const KeyFilter* filter = view.segment->find_derived<KeyFilter>(column);
    if (!filter) {
      SegmentReader reader(*table.schema, view, context);
      filter = &key_filter(reader, column);
    }
    bool has_candidate = false;
    filter->for_each_candidate(hash, [&](uint32_t row) { return !(has_candidate = !view.is_deleted(row)); });
    return has_candidate;
  });
}

void string_first_id_index(SegmentReader& reader, int column) {
  const Segment& segment = *reader.view().segment;
  if (!is_worth_indexing(segment) || segment.find_derived<KeyFilter>(column)) return;
  const ChunkPtr chunk = reader.chunk(column);
  const bool has_many_texts = is_plain_text(*chunk) || chunk->code_count() >= segment.rows() / kMostRowsPerValue;
  if (has_many_texts && is_due<KeyFilter>(segment, column, kTextSearchesPerBuild)) key_filter(reader, column);
}

}  // namespace quorvane
