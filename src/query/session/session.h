// A client's session with the databases under one root: its current database and table, its temporary tables and its
// open transaction.
//
// Any number of threads may use a session at the same time.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/call_context.h"
#include "query/session/result.h"
#include "storage/table/database.h"
#include "txn/transaction_slot.h"

namespace quorvane {

struct Snapshot;
using SnapshotPtr = std::shared_ptr<const Snapshot>;

/// Returns a table's name without the double quotes, then the backticks, around it.
std::string_view without_quotes(std::string_view name);

class Session {
 public:
  /// Starts in the root, without a current table.
  explicit Session(DatabasePtr root, DurabilityLevel = DurabilityLevel::fast);
  ~Session();

  TransactionSlot& transaction() { return transaction_; }

  /// Finds the table that a name means: a temporary one, else the one that "db.t" spells out, else one of the
  /// current database. "default" means the current table unless a table has that name. The table need not exist.
  TableRef resolve(std::string_view name) const;

  std::optional<TableRef> find_temporary_table(std::string_view name) const;

  /// Tells whether there was such a table. If it was the current one, none is now.
  bool drop_table(const TableRef&, CallContext&);

  const DatabasePtr& root() const { return root_; }
  DurabilityLevel durability() const { return durability_; }

  DatabasePtr current_database() const;
  /// Leaves no table current.
  void use_database(DatabasePtr);

  std::optional<TableRef> current_table() const;
  void use_table(const std::optional<TableRef>&);

  /// Returns the database of this session's temporary tables, which is created on first use.
  DatabasePtr temporary_database();
  /// Makes a new session keep its temporary tables in this database, where they outlive it.
  void borrow_temporary_database(DatabasePtr);

  /// Rolls back, drops the temporary tables and closes the databases, then throws the first error. The session stays
  /// usable. The destructor does the first two as well, but can't report a failure.
  void close(CallContext&);

 private:
  void drop_temporary_tables();

  const DatabasePtr root_;
  const DurabilityLevel durability_;
  TransactionSlot transaction_;

  mutable std::mutex mutex_;  // Guards what follows.
  DatabasePtr database_;
  DatabasePtr temporary_;
  bool borrows_temporary_ = false;
  std::shared_ptr<const TableRef> table_;
};

}  // namespace quorvane
