// The snapshots that give a transaction snapshot isolation. It reads them and detects write conflicts against them.
#pragma once

#include <map>
#include <span>

#include "storage/table/table.h"

namespace quorvane {

/// Pins every table at the moment of construction, lazily: a writer of this process hands over the snapshot that it is
/// about to replace. Changes by other processes stay visible until the first `snapshot` call for a table. In a forked
/// child nothing is handed over.
class PinnedSnapshots {
 public:
  PinnedSnapshots();
  PinnedSnapshots(const PinnedSnapshots&) = delete;
  ~PinnedSnapshots();

  /// Returns the pinned snapshot. If there is none, it pins and returns the newest.
  SnapshotPtr snapshot(const TablePtr&);

  bool is_pinned(const TablePtr&) const;

  /// Unpins a table, so that the next `snapshot` returns the newest.
  void forget(const TablePtr&);

  /// Pins the current snapshots of tables that are about to change together, for all open transactions. The calling
  /// writer holds the state mutexes of these tables.
  static void hand_over(std::span<Table* const>);

 private:
  std::map<TablePtr, SnapshotPtr> pinned_;  // Guarded by the mutex of the process-wide registry.
};

}  // namespace quorvane
