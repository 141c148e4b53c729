#include "storage/unsaved_rows.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "data/byte_count.h"
#include "data/fit.h"
#include "storage/format/segment.h"
#include "storage/live_rows.h"

namespace quorvane {
namespace {

constexpr size_t kMostUnsealedRows = 2048;

/// Finds a column by its name. One whose name is gone was renamed if a new name stands in its place.
std::optional<int> origin_of(size_t position, const TableSchema& now, const TableSchema& old) {
  std::optional<size_t> origin = old.column_index_by_name(now.columns[position].name);
  if (!origin && position < old.columns.size() && !now.column_index_by_name(old.columns[position].name))
    origin = position;
  return origin && same_column_type(old.columns[*origin].type, now.columns[position].type) ? origin : std::nullopt;
}

}  // namespace

bool UnsavedRows::suit(const TableSchema& schema) {
  return !schema.has_constraints() && std::ranges::none_of(schema.columns, is_vector, &Column::type);
}

RowId UnsavedRows::first_id() const {
  return sealed_.segments.empty() ? ids_[0] : sealed_.segments[0].segment->min_id();
}

void UnsavedRows::add(RowId id, std::span<const Value> row) {
  if (ids_.size() == kMostUnsealedRows) sealed();
  cells_.insert(cells_.end(), row.begin(), row.end());
  ids_.push_back(id);
  bytes_ += sizeof(RowId);
  for (const Value& cell : row) bytes_ += bytes_in(cell);
}

void UnsavedRows::follow(const SchemaPtr& schema) {
  if (schema == sealed_.schema) return;
  SchemaChange change{{schema->columns}, {}};
  for (size_t i = 0; i < schema->columns.size(); ++i) change.origins.push_back(origin_of(i, *schema, *sealed_.schema));
  Work work;
  sealed_ = with_columns(sealed(), change, work);
  sealed_.schema = schema;
}

const Snapshot& UnsavedRows::sealed() {
  if (ids_.empty()) return sealed_;
  const TableSchema& schema = *sealed_.schema;
  std::vector<ArrayPtr> columns;
  for (const Column& column : schema.columns)
    columns.push_back(fit(std::span(cells_).subspan(columns.size()), column, schema.columns.size()));
  sealed_.apply({.inserts = rows_of_table(schema, ids_.size(), std::move(columns)), .insert_ids = ids_});
  ids_.clear();
  cells_.clear();
  return sealed_;
}

std::vector<ChangeSet> UnsavedRows::as_changes() {
  std::vector<ChangeSet> changes;
  Work work;
  for (const SegmentView& view : sealed().segments) {
    std::vector<ArrayPtr> columns;
    for (int i = 0; i < std::ssize(sealed_.schema->columns); ++i)
      columns.push_back(live_values(view, i, *sealed_.schema, work));
    changes.push_back(
        {.inserts = rows_of_table(*sealed_.schema, view.live_rows, std::move(columns)), .insert_ids = live_ids(view)});
  }
  return changes;
}

Snapshot with_columns(const Snapshot& table, const SchemaChange& change, Work& work) {
  Snapshot next = table;
  next.schema = std::make_shared<TableSchema>(change.schema);
  if (change.keeps_rows_of(*table.schema)) return next;
  next.segments.clear();
  for (const SegmentView& view : table.segments)
    next.add_segment(make_segment(live_rows({&view, 1}, change, work), next.schema));
  next.recount();
  return next;
}

}  // namespace quorvane
