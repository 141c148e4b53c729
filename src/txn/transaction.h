// One open transaction under snapshot isolation: it reads the tables as they were when it began, with its own changes
// laid over them. Concurrency control is optimistic: nothing reaches a table before `commit`, and no lock is held
// between statements. One thread uses it at a time.
#pragma once

#include <list>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/function_ref.h"
#include "storage/table/multi_table_commit.h"
#include "txn/conflicts.h"
#include "txn/pending_table.h"

namespace quorvane {

Error savepoint_not_found(std::string_view name);

class Transaction {
 public:
  Transaction(uint64_t id, bool read_only) : id_(id), read_only_(read_only) {}

  /// Returns the table as the transaction sees it.
  SnapshotPtr snapshot(const TablePtr&);

  /// Tells whether the transaction has pinned a snapshot of the table already.
  bool has_seen(const TablePtr& table) const { return pinned_.is_pinned(table); }

  /// Tells whether a statement may read these tables together. Changes of other processes are not pinned at BEGIN, so
  /// tables that were first read at different times may show half a COMMIT.
  bool sees_one_moment(std::span<const TablePtr> tables) { return pinned_.show_one_moment(tables); }

  /// Pins `fresh` anew, those of `tables` that only the running statement has read. Throws a conflict if the tables
  /// still do not show one moment: moving the others forward would change what the transaction has already seen.
  void pin_again(const std::vector<TablePtr>& fresh, std::span<const TablePtr> tables, CallContext&);

  /// Throws if the transaction is read-only.
  void require_writable() const;

  /// Makes a change whose ids name live rows of `snapshot(table)`. A value of a wrong type is refused at once, and
  /// then nothing has changed; constraints are checked by `commit`, which returns the sum of the counts.
  void change(const TablePtr&, ChangeSet, uint64_t count, CallContext&);

  bool has_changes() const;

  /// Returns the rows with their defaults and with AUTOINCREMENT numbers, which it reserves.
  BatchPtr with_defaults(const TablePtr&, BatchPtr rows, CallContext&);

  bool has_changed(const TablePtr&) const;
  std::vector<TablePtr> changed_tables() const;

  /// Keeps the changes to a table, and lets them and its savepoints see the columns that it has gained.
  void follow_added_columns(const TablePtr&, CallContext&);
  /// Drops the changes to a table, for savepoints too, and sees its newest state from now on.
  void forget(const TablePtr&);

  // A name may be used again, and then means the newest savepoint that has it.

  void savepoint(std::string_view name);
  /// Removes only this savepoint.
  void release(std::string_view name);
  /// Undoes what came after the savepoint, which stays.
  void roll_back_to(std::string_view name);

  /// Runs steps that make several changes, and undoes them all if one fails.
  void all_or_none(FunctionRef<void()> steps);

  /// Validates all changes and applies them atomically. Every failure is a CommitError. Nothing may follow it.
  uint64_t commit(FunctionRef<OpenTransactionIds()> others, CallContext&);

 private:
  struct Savepoint {
    std::string name;
    uint64_t count;
    std::vector<std::pair<const PendingTable*, PendingTable::Mark>> marks;
  };

  std::list<PendingTable>::iterator find(const TablePtr&);
  PendingTable& start_changing(const TablePtr&);
  std::vector<Savepoint>::iterator savepoint_named(std::string_view);

  const uint64_t id_;
  const bool read_only_;
  PinnedSnapshots pinned_;
  std::list<PendingTable> tables_;
  std::vector<Savepoint> savepoints_;
  uint64_t count_ = 0;
};

}  // namespace quorvane
