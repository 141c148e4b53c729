// Which file a change goes to. A small change costs a small write; a large one is written once, where it stays.
#pragma once

#include <span>

#include "storage/on_demand/table_loader.h"
#include "storage/snapshot/change_set.h"

namespace quorvane {

inline constexpr uint64_t kLargestSmallChange = 1 << 20;

enum class WriteTarget {
  delta,        // One record of plain rows.
  log_batch,    // The same with a checksum.
  log,          // A transaction of its own.
  delta_store,  // Many deletions, or many updates that are spread thinly.
  groups,       // A fold.
};

/// Chooses for conformed changes that add no column. `before` gives the table without them, if that is needed.
WriteTarget choose_write_target(std::span<const ChangeSet>, const TableSchema&, const FileState&, DurabilityLevel,
                                FunctionRef<SnapshotPtr()> before);

/// Tells whether the side files have grown to where they are folded.
bool is_due_for_fold(const FileState&);

}  // namespace quorvane
