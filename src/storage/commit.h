// What transactions need of storage: the tables as they were at BEGIN, and one step that changes several tables.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "storage/change_set.h"
#include "storage/table.h"

namespace quorvane {

/// Keeps tables as they were when it was made: a writer of this process hands it the snapshot that it is about to
/// replace. Changes of other processes show until the first `snapshot` of a table. A forked child's keep nothing.
class KeptSnapshots {
 public:
  KeptSnapshots();
  KeptSnapshots(const KeptSnapshots&) = delete;
  ~KeptSnapshots();

  /// Returns the kept snapshot. If there is none, or the table was created since, it keeps and returns the newest.
  SnapshotPtr snapshot(const TablePtr&);

  bool keeps(const TablePtr&) const;

  /// Lets go of a table, so that the next `snapshot` gives the newest.
  void forget(const TablePtr&);
};

/// Holds changes that are conformed, checked and have their ids, in the order in which they take effect.
struct TableChanges {
  TablePtr table;
  std::vector<ChangeSet> changes;
};

/// Publishes the changes of all tables in one step: whoever is killed whenever, all appear or none. The caller holds
/// the TableLocks. No change may add a column. Every failure is a CommitError for `txn_id`.
void commit_changes(uint64_t txn_id, std::vector<TableChanges>, Work&);

}  // namespace quorvane
