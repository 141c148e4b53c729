#include "storage/scan/read.h"

#include <arrow/record_batch.h>

#include <algorithm>
#include <numeric>

#include "data/take_rows.h"
#include "storage/scan/scan.h"

namespace quorvane {
namespace {

std::optional<RowPlace> locate(const Snapshot& snapshot, RowId id) { return snapshot.locate(id); }

std::optional<RowPlace> locate(const Snapshot& snapshot, RowPosition position) {
  auto behind = std::ranges::upper_bound(snapshot.segments, position, {}, &SegmentView::first_position);
  if (behind == snapshot.segments.begin()) return std::nullopt;
  const SegmentView& view = *std::prev(behind);
  const uint64_t row = number_of(position) - number_of(view.first_position);
  if (row >= view.segment->rows() || view.is_deleted(row)) return std::nullopt;
  return RowPlace{uint32_t(&view - snapshot.segments.data()), uint32_t(row)};
}

void keep_passing(const Snapshot& snapshot, const Filter& filter, std::vector<RowPlace>& places, CallContext& context) {
  const Scan scan(snapshot, select_places(snapshot, in_table_order(places)), filter, {}, context);
  const std::vector<RowPlace> passing = places_of(snapshot, find_rows(scan));
  std::erase_if(places, [&](RowPlace place) { return !std::ranges::binary_search(passing, place); });
}

/// Visits each segment once, whatever the order of the places.
BatchPtr gather_places(const Snapshot& snapshot, std::span<const RowPlace> places, std::span<const int> columns,
                       CallContext& context) {
  if (std::ranges::adjacent_find(places, std::greater_equal{}) == places.end())
    return gather(snapshot, select_places(snapshot, places), columns, context);
  const std::vector<RowPlace> ordered = in_table_order({places.begin(), places.end()});
  std::vector<uint32_t> rows;
  for (RowPlace place : places) rows.push_back(std::ranges::lower_bound(ordered, place) - ordered.begin());
  return take_rows(*gather(snapshot, select_places(snapshot, ordered), columns, context), rows, context);
}

template <class Name>
BatchPtr read_rows(const Snapshot& snapshot, const ReadSpec& spec, std::span<const Name> listed, CallContext& context) {
  std::vector<RowPlace> places;
  places.reserve(listed.size());
  for (Name name : listed)
    if (auto place = locate(snapshot, name)) places.push_back(*place);
  if (!spec.filter.passes_every_row()) keep_passing(snapshot, spec.filter, places, context);
  const auto rest = std::span(places).subspan(std::min(spec.offset, places.size()));
  return gather_places(snapshot, rest.first(std::min(spec.limit, rest.size())), spec.columns, context);
}

BatchPtr read_rows(const Snapshot& snapshot, const ReadSpec& spec, AllRows, CallContext& context) {
  return gather(snapshot, find_rows(Scan(snapshot, spec.filter, {}, context), spec.offset, spec.limit), spec.columns,
                context);
}

}  // namespace

std::vector<int> all_columns(const TableSchema& schema) {
  std::vector<int> columns(schema.columns.size() + 1);
  std::iota(columns.begin(), columns.end(), kIdColumn);
  return columns;
}

BatchPtr read(const Snapshot& snapshot, const ReadSpec& spec, CallContext& context) {
  return std::visit([&](auto rows) { return read_rows(snapshot, spec, rows, context); }, spec.rows);
}

}  // namespace quorvane
