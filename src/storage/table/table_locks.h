// Keeps all other writers, of this process and of others, away from some tables.
#pragma once

#include <deque>
#include <vector>

#include "storage/table/database.h"

namespace quorvane {

/// Holds the lock of one table, which need not exist, taken within the work's deadline. Locks and writers that the same
/// thread takes meanwhile on this table join it. It is released by the thread that made it.
class TableLock {
 public:
  TableLock(Table&, CallContext&);
  TableLock(const TableLock&) = delete;
  ~TableLock();

 private:
  Table& table_;
};

/// Locks several tables in the order of their paths, and brings them up to date: what they show stays true meanwhile.
class TableLocks {
 public:
  TableLocks(std::vector<TablePtr>, CallContext&);

 private:
  std::vector<TablePtr> tables_;
  std::deque<TableLock> locks_;
};

/// Gives the order in which tables are locked.
bool is_locked_before(const Table&, const Table&);

}  // namespace quorvane
