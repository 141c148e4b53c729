// The fast paths of a SELECT. Each is a line of one table: the name of its execution stage, a gate that recognises the
// statement and the table's state, and a runner. The first runner that answers names the stage. Every path gives the
// same result as the generic pipeline.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "query/executor/select/execution.h"

namespace quorvane {

/// The stage of a query that no fast path has answered. That of a derived table or a subquery takes precedence.
inline constexpr std::string_view kGenericStage = "generic_executor";

/// What gates and runners are given.
struct SelectCall {
  const BoundSelect& query;
  const Slots& wanted;
  Execution& execution;
  /// Starts as the name in the path's line. A runner may append details, or put another name.
  std::string& stage;
};

/// Returns the table if it is the query's only source, else null.
const Snapshot* only_table(const BoundSelect&);

/// Tells whether the table has no deleted row, no patch and no memtable rows. It may have appended rows.
bool is_clean(const Snapshot&);

/// Returns the rows of the first path that answers, and records its stage.
std::optional<Relation> try_fast_paths(const BoundSelect&, const Slots& wanted, Execution&);

}  // namespace quorvane
