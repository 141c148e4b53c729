#include "storage/snapshot/lazy_snapshot.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "data/concatenate.h"
#include "storage/snapshot/live_rows.h"
#include "storage/snapshot/shared_state_context.h"

namespace quorvane {
namespace {

/// Bounds the memory of pending changes, whose Arrow objects are far larger than their values.
constexpr size_t kMostPending = 256;
constexpr size_t kFewRows = 256;
/// Enough to spread the cost of making arrays, and few enough for a uniqueness check to compare them all.
constexpr size_t kMostBufferedRows = 512;

/// A transaction's rows may predate a column or its dimension. Such a change is applied on its own.
bool can_be_joined(const ChangeSet& change, const TableSchema& schema) {
  if (!change.inserts || change.insert_ids.size() > kFewRows || change.schema || change.names_rows()) return false;
  return std::ranges::equal(change.inserts->column_data(), schema.columns,
                            [](const auto& values, const Column& column) {
                              return column.dimension == 0 || values->type->id() == arrow::Type::FIXED_SIZE_LIST;
                            });
}

ChangeSet join_inserts(std::span<const ChangeSet> changes, const TableSchema& schema, CallContext& context) {
  ChangeSet joined;
  for (const ChangeSet& change : changes)
    joined.insert_ids.insert(joined.insert_ids.end(), change.insert_ids.begin(), change.insert_ids.end());
  std::vector<ArrayPtr> columns, parts;
  for (const Column& column : schema.columns) {
    parts.clear();
    for (const ChangeSet& change : changes) parts.push_back(change.inserts->column(columns.size()));
    columns.push_back(concatenate(column.arrow_type(), parts, context));
  }
  joined.inserts = rows_of_table(schema, joined.insert_ids.size(), std::move(columns));
  return joined;
}

}  // namespace

void LazySnapshot::add(ChangeSet change) {
  queue_buffered_rows();
  if (pending_.size() >= kMostPending) get();
  schema_ = schema_after(schema_, change);
  pending_.push_back(std::move(change));
}

void LazySnapshot::add_row(RowId id, std::span<const Value> row) {
  if (buffer_.size() == kMostBufferedRows) add(buffer_.take(*schema_));
  buffer_.add(id, row);
}

void LazySnapshot::queue_buffered_rows() {
  if (!buffer_.empty()) pending_.push_back(buffer_.take(*schema_));
}

const SnapshotPtr& LazySnapshot::get() {
  queue_buffered_rows();
  if (!pending_.empty() || built_->epoch != epoch_) apply_pending();
  return built_;
}

const SnapshotPtr& LazySnapshot::without_buffered_rows() {
  if (!pending_.empty()) apply_pending();
  return built_;
}

void LazySnapshot::apply_pending() {
  SharedStateContext context;
  auto next = std::make_shared<Snapshot>(*built_);
  for (auto first = pending_.begin(); first != pending_.end();) {
    auto joins = [&](const ChangeSet& change) { return can_be_joined(change, *next->schema); };
    auto end = std::max(first + 1, std::find_if_not(first, pending_.end(), joins));
    if (end - first == 1)
      next->apply(*first, context);
    else
      next->apply(join_inserts({first, end}, *next->schema, context), context);
    first = end;
  }
  next->schema = schema_;
  next->epoch = epoch_;
  pending_.clear();
  built_ = std::move(next);
}

}  // namespace quorvane
