// Atomic commit of changes to several tables.
#pragma once

#include <cstdint>
#include <vector>

#include "storage/snapshot/change_set.h"
#include "storage/table/pinned_snapshots.h"
#include "storage/table/table.h"

namespace quorvane {

/// The changes of one table, in the order in which they take effect. They are coerced and checked, and have their ids.
struct TableChanges {
  TablePtr table;
  std::vector<ChangeSet> changes;
};

/// Publishes the changes of all tables atomically: after a crash at any point, either all of them are visible or none.
/// The caller holds the TableLocks. No change may add a column. Every failure is a CommitError for `txn_id`.
void commit_changes(uint64_t txn_id, std::vector<TableChanges>, CallContext&);

}  // namespace quorvane
