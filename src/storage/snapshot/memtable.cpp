#include "storage/snapshot/memtable.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/assert.h"
#include "data/byte_count.h"
#include "data/coerce.h"
#include "storage/format/segment.h"
#include "storage/snapshot/live_rows.h"
#include "storage/snapshot/shared_state_context.h"

namespace quorvane {
namespace {

constexpr size_t kMostUnsealedRows = 2048;

/// Tells whether a column with a new name is the old one in its place, rather than added after that was dropped.
bool was_renamed(size_t position, const TableSchema& now, const TableSchema& old, FileSuccession file) {
  if (position >= old.columns.size() || now.column_index_by_name(old.columns[position].name)) return false;
  for (size_t later = position + 1; later < std::min(now.columns.size(), old.columns.size()); ++later)
    if (now.columns[later].name == old.columns[later].name) return true;  // An added one would stand behind it.
  return file == FileSuccession::first;
}

std::optional<int> origin_of(size_t position, const TableSchema& now, const TableSchema& old, FileSuccession file) {
  std::optional<size_t> origin = old.column_index_by_name(now.columns[position].name);
  if (file == FileSuccession::same || (!origin && was_renamed(position, now, old, file))) origin = position;
  bool has_same_type =
      origin && *origin < old.columns.size() && same_column_type(old.columns[*origin].type, now.columns[position].type);
  return has_same_type ? origin : std::nullopt;
}

}  // namespace

bool Memtable::accepts(const TableSchema& schema) {
  return !schema.has_constraints() && std::ranges::none_of(schema.columns, is_vector, &Column::type);
}

RowId Memtable::first_id() const { return sealed_.segments.empty() ? ids_[0] : sealed_.segments[0].segment->min_id(); }

void Memtable::add(RowId id, std::span<const Value> row) {
  QV_ASSERT(row.size() == sealed_.schema->columns.size());
  if (ids_.size() == kMostUnsealedRows) sealed();
  cells_.insert(cells_.end(), row.begin(), row.end());
  ids_.push_back(id);
  bytes_ += sizeof(RowId);
  for (const Value& cell : row) bytes_ += bytes_in(cell);
}

void Memtable::follow(const SchemaPtr& schema, FileSuccession file) {
  if (schema == sealed_.schema) return;
  SchemaChange change{{schema->columns}, {}};
  for (size_t i = 0; i < schema->columns.size(); ++i)
    change.origins.push_back(origin_of(i, *schema, *sealed_.schema, file));
  SharedStateContext context;
  sealed_ = with_columns(sealed(), change, context);
  sealed_.schema = schema;
}

const Snapshot& Memtable::sealed() {
  if (ids_.empty()) return sealed_;
  const TableSchema& schema = *sealed_.schema;
  std::vector<ArrayPtr> columns;
  for (const Column& column : schema.columns)
    columns.push_back(coerce(std::span(cells_).subspan(columns.size()), column, schema.columns.size()));
  SharedStateContext context;
  sealed_.apply({.inserts = rows_of_table(schema, ids_.size(), std::move(columns)), .insert_ids = ids_}, context);
  ids_.clear();
  cells_.clear();
  return sealed_;
}

std::vector<ChangeSet> Memtable::as_changes(CallContext& context) {
  std::vector<ChangeSet> changes;
  for (const SegmentView& view : sealed().segments) {
    std::vector<ArrayPtr> columns;
    for (int i = 0; i < std::ssize(sealed_.schema->columns); ++i)
      columns.push_back(live_values(view, i, *sealed_.schema, context));
    changes.push_back({.inserts = rows_of_table(*sealed_.schema, view.live_rows, std::move(columns)),
                       .insert_ids = live_ids(view, context)});
  }
  return changes;
}

Snapshot with_columns(const Snapshot& table, const SchemaChange& change, CallContext& context) {
  Snapshot next = table;
  next.schema = std::make_shared<TableSchema>(change.schema);
  if (change.keeps_rows_of(*table.schema)) return next;
  next.segments.clear();
  for (const SegmentView& view : table.segments)
    next.add_segment(make_segment(live_rows({&view, 1}, change, context), next.schema));
  next.recount();
  return next;
}

}  // namespace quorvane
