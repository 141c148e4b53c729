// Finds out at COMMIT whether somebody else has written a row that the transaction wrote. Whoever calls here holds the
// table's lock.
#pragma once

#include <cstdint>

#include "storage/table/table.h"

namespace quorvane {

/// Throws "Write-write conflict: …" if one of the ascending ids names a row that differs between `base` and `now`, or
/// that a transaction of this process has written in between.
void check_write_conflicts(Table&, const Snapshot& base, const Snapshot& now, const RowIds& written);

/// Says which transactions of this process may still commit.
struct OpenTransactionIds {
  uint64_t oldest;  // Is `next` if none is open.
  uint64_t next;
};

/// Remembers the rows that a transaction has written at `epoch`, for as long as transactions are open that began
/// before.
void remember_commit(Table&, uint64_t txn_id, uint64_t epoch, RowIds written, OpenTransactionIds others);

}  // namespace quorvane
