#include "txn/pending_table.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/sorted.h"
#include "storage/constraints/complete.h"
#include "storage/scan/read.h"
#include "storage/table_locks.h"

namespace quorvane {

PendingTable::~PendingTable() {
  if (numbers_.last != 0) table_->give_back_numbers(numbers_.after, numbers_.last);
  if (ids_.size() == kept_ids_) return;
  size_t first = ids_.size() - 1;
  while (first > kept_ids_ && number_of(ids_[first - 1]) + 1 == number_of(ids_[first])) --first;
  table_->give_back_ids(ids_[first], ids_.back(), base_->life);
}

BatchPtr PendingTable::completed(BatchPtr rows, Work& work) {
  // Numbers are drawn and reserved under the lock, or a writer that is about to publish could draw the same.
  std::optional<TableLocks> lock;
  auto highest_taken = [&](int column) {
    if (!lock) lock.emplace(std::vector{table_}, work);
    if (int64_t reserved = table_->reserved_numbers(); reserved != numbers_.last) numbers_ = {reserved, 0};
    int64_t highest = std::max(numbers_.after, highest_number(*view(), column, work));
    SnapshotPtr newest = table_->snapshot();
    if (newest == base_ || !newest->schema->extends(*base_->schema)) return highest;
    return std::max(highest, highest_number(*newest, column, work));
  };
  auto [complete_rows, last_number] = complete(std::move(rows), *view()->schema, highest_taken, work.now);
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

void PendingTable::change(ChangeSet change, Work& work) {
  const TableSchema& schema = *view()->schema;
  if (change.inserts) {
    change.inserts = completed(std::move(change.inserts), work);
    for (const auto& field : change.inserts->schema()->fields())
      given_columns_.insert(static_cast<int>(schema.column_index_by_name(field->name()).value()));
  }
  change = conform(std::move(change), schema);
  if (change.inserts) change.insert_ids = next_ids(change.inserts->num_rows());
  SnapshotPtr changed = view()->with(change);

  updated_.resize(now_.updated);
  for (const Updates& updates : change.updates) {
    given_columns_.insert(updates.column);
    for (RowId id : updates.ids) updated_.push_back({updates.column, id});
  }
  deleted_.resize(now_.deleted);
  deleted_.insert(deleted_.end(), change.deletes.begin(), change.deletes.end());
  now_ = {std::move(changed), now_.inserted + change.insert_ids.size(), updated_.size(), deleted_.size()};
}

bool PendingTable::is_inserted(RowId id) const {
  return std::ranges::binary_search(std::span(ids_).first(now_.inserted), id);
}

RowIds PendingTable::written_ids() const {
  RowIds ids(deleted_.begin(), deleted_.begin() + now_.deleted);
  for (const UpdatedCell& cell : std::span(updated_).first(now_.updated)) ids.push_back(cell.id);
  std::erase_if(ids, [&](RowId id) { return is_inserted(id); });
  return sorted_without_repeats(std::move(ids));
}

ChangeSet PendingTable::net_change(Work& work) const {
  RowIds deleted = sorted_without_repeats(RowIds(deleted_.begin(), deleted_.begin() + now_.deleted));
  const TableSchema& schema = *view()->schema;
  // Quantized copies are made from their sources again when the change is conformed.
  auto is_derived = [&](int column) {
    return std::ranges::count(schema.vector_derivations, schema.columns[column].name, &VectorDerivation::target) > 0;
  };
  ChangeSet change;
  std::ranges::set_difference(std::span(ids_).first(now_.inserted), deleted, back_inserter(change.insert_ids));
  std::ranges::set_difference(deleted, std::span(ids_).first(now_.inserted), back_inserter(change.deletes));
  if (!change.insert_ids.empty()) {
    ReadSpec inserted{.columns = {}, .rows = std::span<const RowId>(change.insert_ids)};
    std::ranges::remove_copy_if(given_columns_, back_inserter(inserted.columns), is_derived);
    change.inserts = read(*view(), inserted, work);
  }
  for (auto [column, id] : sorted_without_repeats(std::vector(updated_.begin(), updated_.begin() + now_.updated))) {
    if (is_derived(column) || is_inserted(id) || std::ranges::binary_search(deleted, id)) continue;
    if (change.updates.empty() || change.updates.back().column != column) change.updates.push_back({{}, column, {}});
    change.updates.back().ids.push_back(id);
  }
  for (Updates& updates : change.updates)
    updates.values = read(*view(), {{updates.column}, std::span<const RowId>(updates.ids)}, work)->column(0);
  return change;
}

}  // namespace quorvane
