// The one way to read a table. It gives the table as the snapshot has it, wherever the rows lie: stored, appended or
// unsaved, with deletions and staged cells laid over them, and then filtered.
#pragma once

#include <span>
#include <variant>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "data/row_id.h"
#include "data/row_selection.h"
#include "storage/format/segment.h"
#include "storage/scan/filter.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

struct AllRows {};

struct ReadSpec {
  /// Lists positions in the snapshot's schema, or kIdColumn, in any order. Without any, the batch still has its length.
  std::vector<int> columns;
  /// Listed rows come in the order of the list and as often as it names them; those that are gone are left out.
  std::variant<AllRows, std::span<const RowId>, std::span<const RowPosition>> rows = AllRows{};
  Filter filter = {};
  /// Counts the rows that are live and pass the filter, as `limit` does.
  uint64_t offset = 0;
  uint64_t limit = kNoLimit;
};

/// Returns `_id`, then every column of the schema.
std::vector<int> all_columns(const TableSchema&);

/// Returns no dictionaries. Text and bytes take their Large forms from 2 GiB on.
BatchPtr read(const Snapshot&, const ReadSpec&, CallContext&);

}  // namespace quorvane
