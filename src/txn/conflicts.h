// Write-write conflict detection for snapshot isolation: the first committer wins. Callers hold the table's lock.
#pragma once

#include <cstdint>

#include "storage/table/table.h"

namespace quorvane {

/// Throws "Write-write conflict: …" if one of the ascending ids names a row that differs between `base` and `now`, or
/// that a transaction of this process has written in between.
void check_write_conflicts(Table&, const Snapshot& base, const Snapshot& now, const RowIds& written, CallContext&);

/// The range of transactions of this process that may still commit.
struct OpenTransactionIds {
  uint64_t oldest;  // Equal to `next` if none is open.
  uint64_t next;
};

/// Remembers the rows that a transaction has written at this epoch, for as long as transactions are open that began
/// before.
void remember_commit(Table&, uint64_t txn_id, TableEpoch, RowIds written, OpenTransactionIds others);

}  // namespace quorvane
