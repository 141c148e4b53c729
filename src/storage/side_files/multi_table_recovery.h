// A transaction over several tables writes its Begin and its changes to the log of each, then its Commit to the first
// table's log, which decides, then to the others. This is what becomes of one whose writer died on the way.
#pragma once

#include <string>
#include <vector>

#include "base/file.h"
#include "storage/side_files/wal_file.h"

namespace quorvane {

/// Returns the tables as the Begin in the log of `table` lists them.
std::vector<std::string> tables_as_seen_from(const Path& table, const std::vector<Path>& tables);

/// Tells whether a transaction that is open at the end of a table's log has its Commit in another log.
bool is_decided_elsewhere(const Path& table, const LogTransaction&);

/// Makes the other tables independent of this table's log, which may then be removed: every transaction that it has
/// decided gets its Commit in their logs, on stable storage.
///
/// It takes none of their locks, which it might get in the wrong order. It needs none: nobody cuts off a transaction
/// that is decided, and whoever closes it writes the same bytes to the same place.
void settle_other_tables(const Path& table);

}  // namespace quorvane
