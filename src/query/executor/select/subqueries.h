// Correlated subqueries, as computations over the rows of the outer query. There are three ways to run one:
//
//   for all keys       once, without its equalities with the outer query; the outer rows stream by and look up their
//   keys as a join          once, joined with the distinct outer values, so that key filters reduce its scans for each
//   value     bound and run again for each distinct combination of outer values
#pragma once

#include "query/executor/select/execution.h"
#include "query/planner/decorrelation.h"

namespace quorvane {

/// Returns the computation of a subquery's slot for the `outer` rows, whose size may decide the way.
Computation correlated_subquery(Slot, Relation& outer, Execution&);

/// Chooses between the first two ways.
Computation decorrelated_subquery(Slot, Correlation&&, Relation& outer, Execution&);

// These serve all ways.

Error many_rows();

/// Returns a batch with unnamed columns.
BatchPtr batch_of(std::vector<ArrayPtr> columns, int64_t rows);
BatchPtr batch_of(const Slots&, const Scope&, const RowSelection&);

/// Returns the slots that a subquery fills: its own and, if it defers errors, theirs.
Slots result_slots(Slot, const CorrelatedSubquery&);

}  // namespace quorvane
