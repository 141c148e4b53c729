// Keeps all other writers, of this process and of others, away from some tables.
#pragma once

#include <span>
#include <vector>

#include "storage/database.h"

namespace quorvane {

/// Locks in the order of paths, within the work's deadline. Locks and writers that the same thread takes meanwhile on
/// these tables join it. It is released by the thread that made it.
class TableLocks {
 public:
  TableLocks(std::vector<TablePtr>, Work&);
  TableLocks(const TableLocks&) = delete;
  ~TableLocks() { release(); }

  void release();

 private:
  std::vector<TablePtr> tables_;
};

}  // namespace quorvane
