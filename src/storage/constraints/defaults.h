// Fills in what inserted rows leave out: DEFAULT and AUTOINCREMENT.
#pragma once

#include <cstdint>

#include "base/arrow.h"
#include "base/call_context.h"
#include "base/function_ref.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

/// Adds the columns that the rows lack and that have a default.
BatchPtr with_defaults(BatchPtr rows, const TableSchema&, Instant now);

/// Tells whether AUTOINCREMENT fills the column.
bool is_numbered(const Column&);

/// Returns the highest number in an AUTOINCREMENT column, or 0 if there is none.
int64_t highest_number(const Snapshot&, int column, CallContext&);

struct FilledRows {
  BatchPtr rows;
  int64_t last_number = 0;  // The highest number that AUTOINCREMENT generated, or 0.
};

/// Adds the defaults, and numbers the rows that lack an AUTOINCREMENT column or are NULL in it. The numbers follow
/// `highest_taken(column)`, which is called only if one is needed, and skip the explicit values of other rows.
FilledRows fill_defaults(BatchPtr rows, const TableSchema&, FunctionRef<int64_t(int column)> highest_taken,
                         Instant now);

}  // namespace quorvane
