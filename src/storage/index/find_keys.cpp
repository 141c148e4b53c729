#include "storage/index/find_keys.h"

#include <algorithm>
#include <numeric>

#include "base/lazy.h"
#include "base/parallel.h"
#include "base/sorted.h"
#include "storage/scan/segment_reader.h"
#include "storage/scan/segment_search.h"

namespace quorvane {
namespace {

/// From this many keys on, a parallel search pays off.
constexpr uint32_t kParallelKeys = 256;

class KeySearch {
 public:
  KeySearch(const Snapshot& snapshot, std::span<const int> columns, const HashedKeys& keys, CallContext& context)
      : schema_(*snapshot.schema),
        columns_(columns),
        keys_(keys),
        bounds_(keys.keys().integer_bounds()),
        context_(context) {}

  std::vector<KeyMatch> in(const SegmentView& view) const {
    if (is_ruled_out(view)) return {};
    if (columns_.size() == 1 && keys_.keys().size() < view.segment->rows()) return verify(view, candidates(view));
    std::vector<uint32_t> all_rows(view.segment->rows());
    std::iota(all_rows.begin(), all_rows.end(), 0);
    return verify(view, all_rows);
  }

 private:
  bool is_ruled_out(const SegmentView& view) const {
    if (view.live_rows == 0) return true;
    int column = columns_.front();
    if (!bounds_ || view.is_patched(column)) return false;
    if (column != kIdColumn && traits(schema_.columns[column].type).physical != PhysicalType::int64) return false;
    const ZoneMap* zone = view.segment->zone(column);
    return zone && (zone->max < bounds_->first || zone->min > bounds_->second);
  }

  /// Returns a superset of the matching rows, in ascending order.
  std::vector<uint32_t> candidates(const SegmentView& view) const {
    int column = columns_.front();
    SegmentReader reader(schema_, view, context_);
    const KeyFilter& filter = key_filter(reader, column);
    const ColumnPatch* patches = view.column_patch(column);
    std::vector<uint32_t> rows = patches ? patches->rows : std::vector<uint32_t>();
    for (uint64_t hash : hashes()) {
      filter.for_each_candidate(hash, [&](uint32_t row) {
        rows.push_back(row);
        return true;
      });
    }
    return sorted_without_repeats(std::move(rows));
  }

  const std::vector<uint64_t>& hashes() const {
    return hashes_.get([&] {
      std::vector<uint64_t> hashes;
      for (uint32_t row = 0; row < keys_.keys().size(); ++row)
        keys_.keys().for_each_hash_of_equals(row, [&](uint64_t hash) { hashes.push_back(hash); });
      return sorted_without_repeats(std::move(hashes));
    });
  }

  std::vector<KeyMatch> verify(const SegmentView& view, std::span<const uint32_t> rows) const {
    std::vector<KeyMatch> matches;
    SegmentReader reader(schema_, view, context_);
    while (!rows.empty()) {
      int64_t first = rows.front();
      std::vector<uint16_t> selected;
      for (; !rows.empty() && rows.front() < first + kMorselRows; rows = rows.subspan(1))
        if (!view.is_deleted(rows.front())) selected.push_back(static_cast<uint16_t>(rows.front() - first));
      if (selected.empty()) continue;
      RowSelection block{first, std::ssize(selected), selected.data()};
      std::vector<ArrayPtr> parts;
      for (int column : columns_) parts.push_back(reader.values(column, block));
      Keys stored(parts);
      for (uint32_t i = 0; i < stored.size(); ++i)
        if (auto key = keys_.find(stored, i))
          matches.push_back({*key, view.segment->id(static_cast<uint32_t>(block[i]))});
    }
    return matches;
  }

  const TableSchema& schema_;
  std::span<const int> columns_;
  const HashedKeys& keys_;
  std::optional<std::pair<int64_t, int64_t>> bounds_;
  Lazy<std::vector<uint64_t>> hashes_;
  CallContext& context_;
};

}  // namespace

std::vector<KeyMatch> find_keys(const Snapshot& snapshot, std::span<const int> columns, const HashedKeys& keys,
                                CallContext& context) {
  KeySearch search(snapshot, columns, keys, context);
  std::vector<KeyMatch> matches;
  auto append = [&](const std::vector<KeyMatch>& more) { matches.insert(matches.end(), more.begin(), more.end()); };
  if (columns.size() == 1 && keys.keys().size() < kParallelKeys) {
    for (const SegmentView& view : snapshot.segments) append(search.in(view));
    return matches;
  }
  auto in_segment = [&](size_t segment) { return search.in(snapshot.segments[segment]); };
  std::ranges::for_each(map_ordered(context, snapshot.segments.size(), in_segment), append);
  return matches;
}

}  // namespace quorvane
