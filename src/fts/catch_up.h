// Incremental index maintenance: finds the rows whose indexed text is not what an index reflects, and analyses them.
#pragma once

#include "fts/config.h"
#include "fts/index_state.h"

namespace quorvane::fts {

/// Returns the columns that are indexed under this schema. A listed column that the table lacks is left out.
std::vector<std::string> indexed_columns(const IndexFields&, const TableSchema&);

/// Makes the state reflect the snapshot, which may be older or newer than its own, and returns the ids of the rows
/// whose documents have changed. `suspects` are further rows whose hashes may not agree with the state's own snapshot.
///
/// The cost follows the difference of the two snapshots. If they cannot be compared, every row is hashed, and for
/// another incarnation of the table the index starts anew. After an error the state must be discarded.
DocIds catch_up(FtsIndexState&, const SnapshotPtr&, const IndexFields&, std::span<const DocId> suspects, CallContext&);

/// Analyses the i-th texts of the columns as the document of the i-th id, in parallel. If an id repeats, its last texts
/// count. Throws an index error unless every column has a text for each id.
IndexChange analyze_columns(std::span<const DocId>, std::span<const std::vector<std::string>> columns, CallContext&);

}  // namespace quorvane::fts
