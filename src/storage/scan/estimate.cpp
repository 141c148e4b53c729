#include "storage/scan/estimate.h"

#include <algorithm>
#include <cmath>

#include "base/integer_set.h"
#include "base/numbers.h"
#include "storage/format/segment.h"

namespace quorvane {
namespace {

bool overlaps(const ZoneMap& zone, double low, double high) {
  if (zone.is_float) return zone.float_max() >= low && zone.float_min() <= high;
  return zone.max >= saturate<int64_t>(std::ceil(low)) && zone.min <= saturate<int64_t>(std::floor(high));
}

uint64_t estimate(const auto&, const Snapshot&, int) { return kUnknownRows; }

uint64_t estimate(const SharedIntegers& set, const Snapshot&, int) { return set->size(); }

template <class T>
uint64_t estimate(const OneOf<T>& list, const Snapshot&, int) {
  return list.values.size();
}

template <class T>
uint64_t estimate(const Range<T>& range, const Snapshot& snapshot, int column) {
  if constexpr (std::is_arithmetic_v<T>) {
    const double low = range.low ? double(range.low->value) : -HUGE_VAL;
    const double high = range.high ? double(range.high->value) : HUGE_VAL;
    return zone_map_range_estimate(snapshot, column, low, high).candidate_rows;
  } else {
    return range.sole_value() ? 0 : kUnknownRows;
  }
}

}  // namespace

ZoneMapEstimate zone_map_range_estimate(const Snapshot& snapshot, int column, double low, double high) {
  ZoneMapEstimate estimate{.live_rows = snapshot.live_rows, .segments = uint32_t(snapshot.segments.size())};
  for (const SegmentView& view : snapshot.segments) {
    const ZoneMap* zone = view.segment->zone(column);
    estimate.has_zones |= zone != nullptr;
    if (view.live_rows == 0 || (zone && !overlaps(*zone, low, high))) continue;
    estimate.candidate_rows += view.live_rows;
    ++estimate.candidate_segments;
  }
  return estimate;
}

uint64_t backend_estimate_filter_rows(const Snapshot& snapshot, const ColumnPredicate& predicate) {
  if (predicate.negated) return kUnknownRows;
  return std::visit([&](const auto& accepted) { return estimate(accepted, snapshot, predicate.column); },
                    predicate.accepted);
}

uint64_t backend_estimate_filter_rows(const Snapshot& snapshot, const Filter& filter) {
  const bool is_conjunction = filter.needs == Filter::Needs::all;
  uint64_t rows = is_conjunction ? kUnknownRows : 0;
  auto add = [&](const auto& part) {
    const uint64_t part_rows = backend_estimate_filter_rows(snapshot, part);
    rows = is_conjunction ? std::min(rows, part_rows) : saturating_add(rows, part_rows);
  };
  std::ranges::for_each(filter.tests, add);
  std::ranges::for_each(filter.parts, add);
  return rows;
}

}  // namespace quorvane
