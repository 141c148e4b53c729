// Puts every condition of ON and WHERE at the earliest step that can test it without changing the answer: the scan of
// one source, the keys of a join, its pairs, or the rows behind it.
#pragma once

#include "query/binder/bound_select.h"

namespace quorvane {

/// Returns the sources of the SELECT, each with the conditions that are tested at its step.
std::vector<BoundSource> place_conditions(const BoundSelect&, SlotTable&);

}  // namespace quorvane
