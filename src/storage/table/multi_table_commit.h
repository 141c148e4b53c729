// One step that changes several tables.
#pragma once

#include <cstdint>
#include <vector>

#include "storage/snapshot/change_set.h"
#include "storage/table/pinned_snapshots.h"
#include "storage/table/table.h"

namespace quorvane {

/// Holds changes that are conformed, checked and have their ids, in the order in which they take effect.
struct TableChanges {
  TablePtr table;
  std::vector<ChangeSet> changes;
};

/// Publishes the changes of all tables in one step: whoever is killed whenever, all appear or none. The caller holds
/// the TableLocks. No change may add a column. Every failure is a CommitError for `txn_id`.
void commit_changes(uint64_t txn_id, std::vector<TableChanges>, CallContext&);

}  // namespace quorvane
