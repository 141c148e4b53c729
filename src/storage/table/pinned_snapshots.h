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

  /// Tells whether the pinned snapshots of these tables show the same moment as far as other processes are concerned:
  /// none has a change that came after one which another lacks.
  bool show_one_moment(std::span<const TablePtr>);

  /// Unpins a table, so that the next `snapshot` returns the newest.
  void forget(const TablePtr&);

  /// Pins the current snapshots of tables that are about to change together, for all open transactions. The calling
  /// writer holds the state mutexes of these tables.
  static void hand_over(std::span<Table* const>);

 private:
  /// The times are logical ones.
  struct Pin {
    SnapshotPtr snapshot;
    uint64_t last_foreign_change;  // When the newest change of another process that it has was noticed.
    uint64_t current_at = 0;       // It is known to lack no change that another process made before this time.
  };

  Pin pin(const TablePtr&);

  std::map<TablePtr, Pin> pinned_;  // Guarded by the mutex of the process-wide registry.
};

}  // namespace quorvane
