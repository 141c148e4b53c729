#include "txn/transaction.h"

#include <arrow/record_batch.h>

#include <algorithm>
#include <ranges>

#include "base/at_exit.h"
#include "data/storage_error.h"
#include "storage/constraints/check.h"
#include "storage/constraints/foreign_keys.h"
#include "storage/on_demand/on_demand_storage.h"
#include "storage/table/table_locks.h"

namespace quorvane {
namespace {

/// The change to one table, validated against the table's state under the lock.
struct PreparedChange {
  PendingTable& pending;
  SnapshotPtr now;
  RowIds written;
  ArrowSchemaPtr given;
  ChangeSet change;
};

/// Tells whether one of the ids is taken. That happens without a new incarnation if an overwrite crashes just after
/// publishing its rows, whose ids start again at 1.
bool holds_any(const Snapshot& table, const RowIds& ids) {
  auto candidates = std::ranges::subrange(ids.begin(), std::ranges::upper_bound(ids, table.highest_id()));
  return std::ranges::any_of(candidates, [&](RowId id) { return table.locate(id).has_value(); });
}

PreparedChange prepare(PendingTable& pending, CallContext& context) {
  Table& table = *pending.table();
  const Snapshot& base = *pending.base();
  SnapshotPtr now = table.snapshot();
  if (table.state().lock_file().was_dropped_since(base.incarnation))
    throw Error{ErrorKind::would_block, "Table '", table.name(),
                "' was dropped and created anew during the transaction"};
  if (!now->schema->extends(*base.schema))
    throw Error{ErrorKind::would_block, "The columns of table '", table.name(),
                "' were changed during the transaction"};
  RowIds written = pending.written_ids();
  check_write_conflicts(table, base, *now, written, context);
  pending.check_numbers(*now, context);

  ChangeSet change = pending.net_change(context);
  if (change.inserts && (now->incarnation != base.incarnation || holds_any(*now, change.insert_ids)))
    change.insert_ids = table.take_ids(change.insert_ids.size());
  ArrowSchemaPtr given = change.inserts ? change.inserts->schema() : nullptr;
  return {pending, now, std::move(written), std::move(given), coerce_change(std::move(change), *now->schema)};
}

void check(std::span<const PreparedChange> prepared, CallContext& context) {
  std::vector<ChangedTable> changes;
  for (const auto& [pending, now, written, given, change] : prepared)
    changes.emplace_back(pending.table(), now, change, given, context);
  check_constraints(changes);
}

}  // namespace

Error savepoint_not_found(std::string_view name) {
  return Error{ErrorKind::not_found, "Savepoint '", name, "' not found"};
}

std::list<PendingTable>::iterator Transaction::find(const TablePtr& table) {
  return std::ranges::find(tables_, table, &PendingTable::table);
}

SnapshotPtr Transaction::snapshot(const TablePtr& table) {
  auto pending = find(table);
  return pending == tables_.end() ? pinned_.snapshot(table) : pending->view();
}

void Transaction::pin_again(const std::vector<TablePtr>& fresh, std::span<const TablePtr> tables,
                            CallContext& context) {
  TableLocks locks(fresh, context);
  for (const TablePtr& table : fresh) pinned_.forget(table);
  if (sees_one_moment(tables)) return;
  auto names = tables | std::views::transform([](const TablePtr& table) { return concat("'", table->name(), "'"); });
  throw Error{ErrorKind::would_block, "Read conflict: another process has changed the tables ", join(names, ", "),
              " between the times at which this transaction first read them. Roll back and try again"};
}

void Transaction::require_writable() const {
  if (read_only_) throw Error{ErrorKind::permission_denied, "Cannot write in a read-only transaction"};
}

PendingTable& Transaction::start_changing(const TablePtr& table) {
  require_writable();
  auto pending = find(table);
  return pending == tables_.end() ? tables_.emplace_back(table, pinned_.snapshot(table)) : *pending;
}

void Transaction::change(const TablePtr& table, ChangeSet change, uint64_t count, CallContext& context) {
  if (!change.inserts && change.updates.empty() && change.deletes.empty()) return;
  start_changing(table).change(std::move(change), context);
  count_ += count;
}

bool Transaction::has_changes() const { return std::ranges::any_of(tables_, &PendingTable::is_changed); }

BatchPtr Transaction::with_defaults(const TablePtr& table, BatchPtr rows, CallContext& context) {
  return start_changing(table).with_defaults(std::move(rows), context);
}

void Transaction::follow_added_columns(const TablePtr& table, CallContext& context) {
  if (!has_changed(table)) return forget(table);
  const SchemaPtr newest = table->schema();
  PendingTable& pending = *find(table);
  pending.add_columns(*newest, context);
  for (Savepoint& savepoint : savepoints_)
    for (auto& [marked, mark] : savepoint.marks)
      if (marked == &pending) mark.view = with_added_columns(mark.view, *newest, context);
}

bool Transaction::has_changed(const TablePtr& table) const {
  auto pending = std::ranges::find(tables_, table, &PendingTable::table);
  return pending != tables_.end() && pending->is_changed();
}

std::vector<TablePtr> Transaction::changed_tables() const {
  std::vector<TablePtr> changed;
  for (const PendingTable& pending : tables_)
    if (pending.is_changed()) changed.push_back(pending.table());
  return changed;
}

void Transaction::forget(const TablePtr& table) {
  pinned_.forget(table);
  auto pending = find(table);
  if (pending == tables_.end()) return;
  for (Savepoint& savepoint : savepoints_)
    std::erase_if(savepoint.marks, [&](const auto& mark) { return mark.first == &*pending; });
  tables_.erase(pending);
}

void Transaction::savepoint(std::string_view name) {
  Savepoint savepoint{std::string(name), count_, {}};
  for (const PendingTable& pending : tables_) savepoint.marks.emplace_back(&pending, pending.mark());
  savepoints_.push_back(std::move(savepoint));
}

std::vector<Transaction::Savepoint>::iterator Transaction::savepoint_named(std::string_view name) {
  auto found = std::ranges::find(savepoints_.rbegin(), savepoints_.rend(), name, &Savepoint::name);
  if (found == savepoints_.rend()) throw savepoint_not_found(name);
  return found.base() - 1;
}

void Transaction::release(std::string_view name) { savepoints_.erase(savepoint_named(name)); }

void Transaction::roll_back_to(std::string_view name) {
  savepoints_.erase(savepoint_named(name) + 1, savepoints_.end());
  const auto& [_, count, marks] = savepoints_.back();
  count_ = count;
  for (PendingTable& pending : tables_) {
    auto found = std::ranges::find(marks, &pending, [](const auto& mark) { return mark.first; });
    pending.roll_back_to(found == marks.end() ? PendingTable::Mark{pending.base()} : found->second);
  }
}

void Transaction::all_or_none(FunctionRef<void()> steps) {
  savepoint("");
  AtExit release([&] { savepoints_.pop_back(); });
  try {
    steps();
  } catch (...) {
    roll_back_to("");
    throw;
  }
}

uint64_t Transaction::commit(FunctionRef<OpenTransactionIds()> others, CallContext& context) {
  auto changed = tables_ | std::views::filter(&PendingTable::is_changed);
  if (changed.empty()) return count_;
  std::optional<TableLocks> locks;
  std::vector<PreparedChange> prepared;
  try {
    std::vector<TablePtr> related;
    for (const PendingTable& pending : changed)
      std::ranges::copy(related_tables(pending.table()), back_inserter(related));
    locks.emplace(std::move(related), context);
    for (PendingTable& pending : changed) prepared.push_back(prepare(pending, context));
    check(prepared, context);
  } catch (const Error& error) {
    throw CommitError(id_, CommitOutcome::not_committed, error);
  }

  std::vector<TableChanges> changes;
  for (PreparedChange& one : prepared) {
    one.pending.keep_ids();
    changes.push_back({one.pending.table(), {std::move(one.change)}});
  }
  commit_changes(id_, std::move(changes), context);
  for (PreparedChange& one : prepared)
    remember_commit(*one.pending.table(), id_, one.now->epoch, std::move(one.written), others());
  return count_;
}

}  // namespace quorvane
