// Exclusive write locks on tables, which hold against other threads and other processes.
#pragma once

#include <deque>
#include <vector>

#include "storage/table/database.h"

namespace quorvane {

/// The write lock of one table, which need not exist, acquired within the context's deadline. It is reentrant: locks
/// and writers that the same thread opens on this table share it. The thread that acquired it must release it.
class TableLock {
 public:
  TableLock(Table&, CallContext&);
  TableLock(const TableLock&) = delete;
  ~TableLock();

 private:
  Table& table_;
};

/// Locks several tables in path order, which prevents deadlocks, and reloads them. They cannot change while it lives.
class TableLocks {
 public:
  TableLocks(std::vector<TablePtr>, CallContext&);

 private:
  std::vector<TablePtr> tables_;
  std::deque<TableLock> locks_;
};

/// Defines the global lock order.
bool is_locked_before(const Table&, const Table&);

}  // namespace quorvane
