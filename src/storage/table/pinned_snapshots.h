// What a transaction sees of the tables that it hasn't changed, and measures its conflicts against.
#pragma once

#include <map>
#include <span>

#include "storage/table/table.h"

namespace quorvane {

/// Keeps tables as they were when it was made: a writer of this process hands it the snapshot that it is about to
/// replace. Changes of other processes show until the first `snapshot` of a table. In a forked child it gets nothing.
class PinnedSnapshots {
 public:
  PinnedSnapshots();
  PinnedSnapshots(const PinnedSnapshots&) = delete;
  ~PinnedSnapshots();

  /// Returns the kept snapshot. If there is none, it keeps and returns the newest.
  SnapshotPtr snapshot(const TablePtr&);

  bool keeps(const TablePtr&) const;

  /// Lets go of a table, so that the next `snapshot` gives the newest.
  void forget(const TablePtr&);

  /// Is called by a writer, under the state mutexes of tables that are about to change in one step.
  static void hand_over(std::span<Table* const>);

 private:
  std::map<TablePtr, SnapshotPtr> kept_;
};

}  // namespace quorvane
