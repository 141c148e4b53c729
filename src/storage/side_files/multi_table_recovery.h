// Crash recovery for transactions over several tables, which use two-phase commit. The writer appends Begin and the
// changes to the log of each table. It then appends Commit to the first table's log, the deciding log, and at last to
// the others. A transaction has taken effect exactly if the deciding log has its Commit.
#pragma once

#include <string>
#include <vector>

#include "base/file.h"
#include "storage/side_files/wal_file.h"

namespace quorvane {

/// Returns the paths relative to `table`, as the Begin record in its log lists them.
std::vector<std::string> tables_as_seen_from(const Path& table, const std::vector<Path>& tables);

/// Tells whether a transaction that is open at the end of a table's log has its Commit in another log.
bool is_decided_elsewhere(const Path& table, const LogTransaction&);

/// Syncs the deciding log of a transaction. Its Commit must be durable there before it is written to another log.
void sync_deciding_log(const Path& table, const LogTransaction&);

/// Makes the other tables independent of this table's log, so that it can be removed: every transaction that it has
/// decided gets its Commit in their logs, and those are synced.
///
/// The other tables' locks are not taken, because that could violate the lock order. They are not needed either: nobody
/// truncates a decided transaction, and everybody who closes it writes the same bytes at the same offset.
void commit_in_other_logs(const Path& table);

}  // namespace quorvane
