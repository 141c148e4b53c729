// Finds the rows that may pass a filter through a table's secondary indexes: it looks up each predicate that an index
// serves, intersects the results under AND and unites them under OR.
#pragma once

#include <optional>
#include <vector>

#include "storage/index/index_files.h"
#include "storage/scan/scan.h"
#include "storage/table/table.h"

namespace quorvane {

struct IndexCandidates {
  std::vector<Selection> rows;  // Live rows, in the order of the table.
  Filter undecided;             // What they must still pass.
};

/// Returns nothing if the indexes can't narrow the filter down to so few rows that reading them beats a scan.
std::optional<IndexCandidates> index_candidate_ids(Table&, const SnapshotPtr&, const IndexDefinitions&, const Filter&,
                                                   CallContext&);

/// Returns the cost of reading so many rows through an index, where scanning a row costs 1.
constexpr double index_read_cost(double rows) { return rows * 2.5 + 4; }

}  // namespace quorvane
