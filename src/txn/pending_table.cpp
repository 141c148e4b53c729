#include "txn/pending_table.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/error.h"
#include "base/sorted.h"
#include "data/array_writer.h"
#include "data/cell.h"
#include "data/coerce.h"
#include "storage/constraints/defaults.h"
#include "storage/format/stored_values.h"
#include "storage/on_demand/on_demand_storage.h"
#include "storage/scan/read.h"
#include "storage/scan/segment_reader.h"
#include "storage/snapshot/schema_change.h"
#include "storage/table/table_locks.h"

namespace quorvane {

SnapshotPtr with_added_columns(const SnapshotPtr& snapshot, const TableSchema& newest, CallContext& context) {
  if (!newest.extends(*snapshot->schema)) return snapshot;  // COMMIT will report the conflict.
  auto schema = std::make_shared<TableSchema>(*snapshot->schema);
  for (const Column& column : std::span(newest.columns).subspan(schema->columns.size())) schema->add_column(column);
  return snapshot->with({.schema = std::move(schema)}, context);
}

void PendingTable::add_columns(const TableSchema& newest, CallContext& context) {
  base_ = with_added_columns(base_, newest, context);
  now_.view = with_added_columns(now_.view, newest, context);
}

PendingTable::~PendingTable() {
  if (holds_last_reservation()) table_->give_back_numbers(numbers_.after, numbers_.last);
  if (ids_.size() == kept_ids_) return;
  size_t first = ids_.size() - 1;
  while (first > kept_ids_ && number_of(ids_[first - 1]) + 1 == number_of(ids_[first])) --first;
  table_->give_back_ids(ids_[first], ids_.back(), base_->incarnation);
}

bool PendingTable::holds_last_reservation() const {
  return numbers_.last != 0 && numbers_.incarnation == table_->state().lock_file().incarnation() &&
         numbers_.last == table_->reserved_numbers();
}

void PendingTable::check_numbers(const Snapshot& now, CallContext& context) const {
  if (incarnation_of_first_number_.value_or(now.incarnation) == now.incarnation) return;
  int64_t taken = holds_last_reservation() ? numbers_.after : table_->reserved_numbers();
  for (int position = 0; position < std::ssize(now.schema->columns); ++position)
    if (is_numbered(now.schema->columns[position])) taken = std::max(taken, highest_number(now, position, context));
  if (taken >= lowest_number_)
    throw Error{ErrorKind::would_block, "Table '", table_->name(),
                "' was emptied during the transaction, and its AUTOINCREMENT numbers were given out again"};
}

BatchPtr PendingTable::with_defaults(BatchPtr rows, CallContext& context) {
  // AUTOINCREMENT numbers are reserved under the lock, or a writer that is about to publish could take the same.
  std::optional<TableLocks> lock;
  auto highest_taken = [&](int column) {
    if (!lock) lock.emplace(std::vector{table_}, context);
    SnapshotPtr newest = table_->snapshot();
    if (!holds_last_reservation()) numbers_ = {table_->reserved_numbers(), 0, newest->incarnation};
    int64_t highest = std::max(numbers_.after, highest_number(*view(), column, context));
    if (newest != base_ && newest->schema->extends(*base_->schema))
      highest = std::max(highest, highest_number(*newest, column, context));
    if (highest < lowest_number_) lowest_number_ = highest + 1;
    if (!incarnation_of_first_number_) incarnation_of_first_number_ = newest->incarnation;
    return highest;
  };
  auto [complete_rows, last_number] = fill_defaults(std::move(rows), *view()->schema, highest_taken, context.now);
  if (last_number > numbers_.last) table_->reserve_numbers(numbers_.last = last_number);
  return complete_rows;
}

RowIds PendingTable::next_ids(size_t count) {
  size_t end = now_.inserted + count;
  if (ids_.size() < end) {
    RowIds more = table_->take_ids(end - ids_.size());
    // Ids that start again mean that the table was truncated. The rows then get others at COMMIT, and any will do here.
    RowId highest = std::max(base_->highest_id(), ids_.empty() ? RowId{} : ids_.back());
    if (more.front() <= highest) more = ids_after(highest, more.size());
    ids_.insert(ids_.end(), more.begin(), more.end());
  }
  return {ids_.begin() + now_.inserted, ids_.begin() + end};
}

void PendingTable::change(ChangeSet change, CallContext& context) {
  const TableSchema& schema = *view()->schema;
  if (change.inserts) {
    change.inserts = with_defaults(std::move(change.inserts), context);
    for (const auto& field : change.inserts->schema()->fields())
      given_columns_.insert(static_cast<int>(schema.column_index_by_name(field->name()).value()));
  }
  change = coerce_change(std::move(change), schema);
  if (change.inserts) change.insert_ids = next_ids(change.inserts->num_rows());
  SnapshotPtr changed = view()->with(change, context);

  updated_.resize(now_.updated);
  for (const Updates& updates : change.updates) {
    given_columns_.insert(updates.column);
    for (RowId id : updates.ids) updated_.push_back({updates.column, id});
  }
  deleted_.resize(now_.deleted);
  deleted_.insert(deleted_.end(), change.deletes.begin(), change.deletes.end());
  remember_vectors(change);
  now_ = {std::move(changed), now_.inserted + change.insert_ids.size(), updated_.size(), deleted_.size(),
          vectors_.size()};
}

void PendingTable::remember_vectors(const ChangeSet& change) {
  vectors_.resize(now_.vectors);
  auto remember = [&](int column, const RowIds& ids, const std::variant<ArrayPtr, Value>& values) {
    if (!is_quantized(view()->schema->columns[column].type)) return;
    const Value* for_all = std::get_if<Value>(&values);
    for (size_t i = 0; i < ids.size(); ++i)
      vectors_.emplace_back(Cell{column, ids[i]},
                            for_all ? *for_all : value_from_array(*std::get<ArrayPtr>(values), i));
  };
  for (int column = 0; change.inserts && column < change.inserts->num_columns(); ++column)
    remember(column, change.insert_ids, change.inserts->column(column));
  for (const Updates& updates : change.updates) remember(updates.column, updates.ids, updates.values);
}

ArrayPtr PendingTable::values_of(int column, const RowIds& ids, CallContext& context) const {
  const Column& declared = view()->schema->columns[column];
  if (!is_quantized(declared.type)) return read(*view(), {{column}, std::span(ids)}, context)->column(0);
  std::vector<Value> latest(ids.size());
  for (const auto& [cell, vector] : std::span(vectors_).first(now_.vectors))
    if (auto found = std::ranges::equal_range(ids, cell.id); found && cell.column == column)
      latest[found.begin() - ids.begin()] = vector;
  return coerce(latest, declared);
}

bool PendingTable::is_inserted(RowId id) const {
  return std::ranges::binary_search(std::span(ids_).first(now_.inserted), id);
}

RowIds PendingTable::written_ids() const {
  RowIds ids(deleted_.begin(), deleted_.begin() + now_.deleted);
  for (const Cell& cell : std::span(updated_).first(now_.updated)) ids.push_back(cell.id);
  std::erase_if(ids, [&](RowId id) { return is_inserted(id); });
  return sorted_without_repeats(std::move(ids));
}

ChangeSet PendingTable::net_change(CallContext& context) const {
  RowIds deleted = sorted_without_repeats(RowIds(deleted_.begin(), deleted_.begin() + now_.deleted));
  const TableSchema& schema = *view()->schema;
  // Quantized copies are made from their sources again when the change is coerced.
  auto is_derived = [&](int column) {
    return source_of_derived_column(schema, schema.columns[column].name).has_value();
  };
  ChangeSet change;
  std::ranges::set_difference(std::span(ids_).first(now_.inserted), deleted, back_inserter(change.insert_ids));
  std::ranges::set_difference(deleted, std::span(ids_).first(now_.inserted), back_inserter(change.deletes));
  if (!change.insert_ids.empty()) {
    std::vector<int> columns;
    std::ranges::remove_copy_if(given_columns_, back_inserter(columns), is_derived);
    std::vector<ArrayPtr> values;
    for (int column : columns) values.push_back(values_of(column, change.insert_ids, context));
    change.inserts = make_batch(schema_of_columns(schema, columns), std::ssize(change.insert_ids), std::move(values));
  }
  for (auto [column, id] : sorted_without_repeats(std::vector(updated_.begin(), updated_.begin() + now_.updated))) {
    if (is_derived(column) || is_inserted(id) || std::ranges::binary_search(deleted, id)) continue;
    if (change.updates.empty() || change.updates.back().column != column) change.updates.push_back({{}, column, {}});
    change.updates.back().ids.push_back(id);
  }
  for (Updates& updates : change.updates) updates.values = values_of(updates.column, updates.ids, context);
  return change;
}

}  // namespace quorvane
