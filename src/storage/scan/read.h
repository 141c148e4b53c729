// Reads rows of a snapshot into an Arrow batch. It covers row groups, appended blocks and the memtable alike, applies
// deletions and patches, and then filters.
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
  /// Positions in the snapshot's schema, or kIdColumn, in any order. A batch without columns still has its length.
  std::vector<int> columns;
  /// Listed rows come in the order of the list and as often as it names them; those that are gone are left out.
  std::variant<AllRows, std::span<const RowId>, std::span<const RowPosition>> rows = AllRows{};
  Filter filter = {};
  /// Like `limit`, the offset counts rows that are live and pass the filter.
  uint64_t offset = 0;
  uint64_t limit = kNoLimit;
};

/// Returns `_id`, then every column of the schema.
std::vector<int> all_columns(const TableSchema&);

/// The result holds no dictionaries. Text and bytes take their Large forms from 2 GiB on.
BatchPtr read(const Snapshot&, const ReadSpec&, CallContext&);

}  // namespace quorvane
