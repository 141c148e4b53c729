#include "storage/snapshot/memtable.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/assert.h"
#include "data/byte_count.h"
#include "storage/format/segment.h"
#include "storage/snapshot/live_rows.h"
#include "storage/snapshot/shared_state_context.h"

namespace quorvane {

namespace {

constexpr size_t kMostUnsealedRows = 2048;

}  // namespace

bool Memtable::accepts(const TableSchema& schema) {
  return !schema.has_constraints() && std::ranges::none_of(schema.columns, is_vector, &Column::type);
}

RowId Memtable::first_id() const {
  return sealed_.segments.empty() ? buffer_.first_id() : sealed_.segments[0].segment->min_id();
}

void Memtable::add(RowId id, std::span<const Value> row) {
  QV_ASSERT(row.size() == sealed_.schema->columns.size());
  if (buffer_.size() == kMostUnsealedRows) sealed();
  buffer_.add(id, row);
  bytes_ += sizeof(RowId);
  for (const Value& cell : row) bytes_ += bytes_in(cell);
}

bool Memtable::follow(const SchemaPtr& schema, std::span<const size_t> dropped) {
  if (schema == sealed_.schema && dropped.empty()) return true;
  SchemaChange change{{schema->columns}, keep_columns(*sealed_.schema).origins};
  for (size_t position : dropped)
    if (position < change.origins.size()) change.origins.erase(change.origins.begin() + position);
  if (change.origins.size() > schema->columns.size()) return false;
  for (size_t i = 0; i < change.origins.size(); ++i)
    if (!same_column_type(sealed_.schema->columns[*change.origins[i]].type, schema->columns[i].type)) return false;
  change.origins.resize(schema->columns.size());

  SharedStateContext context;
  sealed_ = with_columns(sealed(), change, context);
  sealed_.schema = schema;
  column_drops_ += dropped.size();
  return true;
}

const Snapshot& Memtable::sealed() {
  if (buffer_.empty()) return sealed_;
  SharedStateContext context;
  sealed_.apply(buffer_.take(*sealed_.schema), context);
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
