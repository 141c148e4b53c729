// What a structure that is derived from a table, and outlives the process, must know to tell whether it is still valid.
#pragma once

#include <optional>
#include <string>

#include "storage/table/table.h"

namespace quorvane {

/// Returns bytes that are equal, in any process, only for snapshots with the same rows: the epoch, the file header and
/// the stamps of all files. Returns nothing if the snapshot is not what the files hold, because it is outdated, has
/// memtable rows or a writer is at work.
std::optional<std::string> stored_version(Table&, const Snapshot&);

/// Returns the snapshot's incarnation as all processes count it. It grows with every CREATE, DROP and TRUNCATE.
uint64_t shared_incarnation(const Snapshot&);

/// Returns an id that no row of the snapshot's incarnation has exceeded, deleted rows included.
RowId highest_id_given(Table&, const Snapshot&);

}  // namespace quorvane
