// Runs the full-text searches of a query.
#pragma once

#include "query/binder/bound_select.h"

namespace quorvane {

/// Fills in the results of those of the SELECT's searches that have not run yet. Each reflects its table's snapshot.
void run_text_searches(const BoundSelect&, CallContext&);

}  // namespace quorvane
