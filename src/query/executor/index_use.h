// The use of indexes where no access plan decides: by aggregates, joins, subqueries, writes and short statements.
#pragma once

#include "storage/index/index_candidates.h"
#include "storage/table/database.h"

namespace quorvane {

/// Returns the indexes to ask for the filter's candidate rows. A small table has none, since scanning it costs little.
IndexDefinitions indexes_worth_asking(const TableRef&, const Snapshot&, const Filter&);

}  // namespace quorvane
