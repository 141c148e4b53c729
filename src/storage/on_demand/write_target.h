// Chooses the file that a change is written to. A small change is appended to a side file. A large one is written once,
// as row groups.
#pragma once

#include <span>

#include "storage/on_demand/table_loader.h"
#include "storage/snapshot/change_set.h"

namespace quorvane {

inline constexpr uint64_t kLargestSmallChange = 1 << 20;

enum class WriteTarget {
  delta,        // One record of plain rows.
  log_batch,    // The same in the write-ahead log, which has checksums.
  log,          // A transaction in the write-ahead log.
  delta_store,  // Many deletions, or many updates that are spread thinly.
  groups,       // Row groups in the table file, together with all side files.
};

/// The changes must be coerced and add no column. `before` returns the table without them, and is called only for large
/// changes.
WriteTarget choose_write_target(std::span<const ChangeSet>, const TableSchema&, const FileState&, DurabilityLevel,
                                FunctionRef<SnapshotPtr()> before);

/// Tells whether a record of this size, with the columns of the schema, may be appended to ".delta". That file has no
/// checksums, so above "fast" a record must lie within one page, which a power cut cannot tear. It must also precede
/// the whole log, so that what survives of the two files is a prefix of the table's history.
bool may_append_to_delta(const FileState&, const TableSchema&, uint64_t bytes, DurabilityLevel);

/// Tells whether the side files have grown enough to be compacted.
bool is_due_for_compaction(const FileState&);

}  // namespace quorvane
