#include <arrow/array.h>
#include <arrow/compare.h>

#include <algorithm>
#include <unordered_map>

#include "data/concatenate.h"
#include "storage/format/segment.h"
#include "storage/snapshot/live_rows.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {
namespace {

/// Compares two views of one segment.
void compare_views(const Snapshot& before, uint32_t old_index, const Snapshot& after, uint32_t new_index,
                   ChangedRows& changed) {
  const SegmentView& old_view = before.segments[old_index];
  const SegmentView& new_view = after.segments[new_index];
  const Segment& segment = *old_view.segment;
  if (old_view.deletion_bits != new_view.deletion_bits) {
    std::vector<uint64_t> flipped(words_for_bits(segment.rows()));
    for (const uint64_t* bits : {old_view.deleted(), new_view.deleted()})
      for (size_t i = 0; bits && i < flipped.size(); ++i) flipped[i] ^= bits[i];
    for_each_set_bit(flipped.data(), segment.rows(), [&](size_t row) {
      (new_view.is_deleted(row) ? changed.deleted : changed.inserted).push_back(segment.id(row));
    });
  }

  const Patches* patches[] = {old_view.patches.get(), new_view.patches.get()};
  if (patches[0] == patches[1]) return;
  for (int side : {0, 1}) {
    if (!patches[side]) continue;
    for (uint32_t row : patches[side]->rows_not_shared_with(patches[1 - side])) {
      if (old_view.is_deleted(row) || new_view.is_deleted(row)) continue;
      for (int column = 0; column < std::ssize(before.schema->columns); ++column) {
        if (!old_view.is_patched(column) && !new_view.is_patched(column)) continue;
        if (before.cell({old_index, row}, column) != after.cell({new_index, row}, column))
          changed.updated.push_back(segment.id(row));
      }
    }
  }
}

/// The live rows of a segment that only one of the two snapshots has.
struct Unshared {
  const SegmentView* view;
  RowIds ids;
};

/// A range of rows with the same ids in two segments.
struct Run {
  int64_t old_start, new_start, length;
};

std::vector<Run> common_runs(const RowIds& old_ids, const RowIds& new_ids) {
  std::vector<Run> runs;
  if (old_ids.empty() || new_ids.empty() || old_ids.back() < new_ids[0] || new_ids.back() < old_ids[0]) return runs;
  for (int64_t i = 0, k = 0; i < std::ssize(old_ids) && k < std::ssize(new_ids);) {
    if (old_ids[i] != new_ids[k]) {
      ++(old_ids[i] < new_ids[k] ? i : k);
      continue;
    }
    if (runs.empty() || runs.back().old_start + runs.back().length != i ||
        runs.back().new_start + runs.back().length != k)
      runs.push_back({i, k, 0});
    ++runs.back().length;
    ++i;
    ++k;
  }
  return runs;
}

/// Bisects a range until it has found the rows that differ.
void find_differences(const arrow::Array& old_values, const arrow::Array& new_values, Run run, const RowIds& old_ids,
                      RowIds& updated) {
  static const auto same_bits = arrow::EqualOptions::Defaults().nans_equal(true).signed_zeros_equal(false);
  auto [old_start, new_start, length] = run;
  if (old_values.RangeEquals(old_start, old_start + length, new_start, new_values, same_bits)) return;
  if (length == 1) return updated.push_back(old_ids[old_start]);
  int64_t half = length / 2;
  find_differences(old_values, new_values, {old_start, new_start, half}, old_ids, updated);
  find_differences(old_values, new_values, {old_start + half, new_start + half, length - half}, old_ids, updated);
}

void compare_values(const Unshared& old_rows, const Unshared& new_rows, const TableSchema& schema, RowIds& updated,
                    CallContext& context) {
  std::vector<Run> runs = common_runs(old_rows.ids, new_rows.ids);
  if (runs.empty()) return;
  // Holding a chunk keeps its group decompressed.
  ChunkPtr unpacked[] = {old_rows.view->segment->chunk(kIdColumn), new_rows.view->segment->chunk(kIdColumn)};
  for (int column = 0; column < std::ssize(schema.columns); ++column) {
    // A patch of a whole segment keeps the width of its offsets, and arrays of different types never compare equal.
    auto values_of = [&](const Unshared& rows) {
      const ArrayPtr values = live_values(*rows.view, column, schema, context);
      const TypePtr type = schema.columns[column].arrow_type();
      return values->type_id() == type->id() ? values : concatenate(type, {&values, 1}, context);
    };
    const ArrayPtr old_values = values_of(old_rows), new_values = values_of(new_rows);
    for (Run run : runs) find_differences(*old_values, *new_values, run, old_rows.ids, updated);
  }
}

RowIds all_ids(const std::vector<Unshared>& segments) {
  RowIds ids;
  for (const Unshared& segment : segments) ids.insert(ids.end(), segment.ids.begin(), segment.ids.end());
  sort_and_drop_repeats(ids);
  return ids;
}

/// Returns the schema that reads the rows of both snapshots, whose vector columns may lack their dimension in one.
TableSchema common_schema(const Snapshot& before, const Snapshot& after) {
  TableSchema schema = *before.schema;
  for (size_t i = 0; i < std::min(schema.columns.size(), after.schema->columns.size()); ++i)
    schema.columns[i].dimension = std::max(schema.columns[i].dimension, after.schema->columns[i].dimension);
  return schema;
}

bool keeps_columns(const TableSchema& before, const TableSchema& after) {
  auto alike = [](const Column& a, const Column& b) {
    return same_column_type(a.type, b.type) && (a.dimension == b.dimension || !a.dimension || !b.dimension);
  };
  return before.columns.size() <= after.columns.size() &&
         std::equal(before.columns.begin(), before.columns.end(), after.columns.begin(), alike);
}

}  // namespace

ChangedRows changed_rows(const Snapshot& before, const Snapshot& after, CallContext& context) {
  ChangedRows changed;
  std::unordered_map<const Segment*, uint32_t> old_segments;
  for (uint32_t i = 0; i < before.segments.size(); ++i) old_segments.emplace(before.segments[i].segment.get(), i);

  std::vector<Unshared> old_rows, new_rows;
  for (uint32_t i = 0; i < after.segments.size(); ++i) {
    if (auto shared = old_segments.extract(after.segments[i].segment.get()))
      compare_views(before, shared.mapped(), after, i, changed);
    else
      new_rows.push_back({&after.segments[i], live_ids(after.segments[i], context)});
  }
  for (auto [segment, i] : old_segments)
    old_rows.push_back({&before.segments[i], live_ids(before.segments[i], context)});

  RowIds old_ids = all_ids(old_rows), new_ids = all_ids(new_rows);
  std::ranges::set_difference(old_ids, new_ids, std::back_inserter(changed.deleted));
  std::ranges::set_difference(new_ids, old_ids, std::back_inserter(changed.inserted));
  if (!keeps_columns(*before.schema, *after.schema)) {
    std::ranges::set_intersection(old_ids, new_ids, std::back_inserter(changed.updated));
  } else if (!old_rows.empty()) {
    TableSchema schema = common_schema(before, after);
    for (const Unshared& old_segment : old_rows)
      for (const Unshared& new_segment : new_rows)
        compare_values(old_segment, new_segment, schema, changed.updated, context);
  }
  for (RowIds* ids : {&changed.inserted, &changed.updated, &changed.deleted}) sort_and_drop_repeats(*ids);
  return changed;
}

}  // namespace quorvane
