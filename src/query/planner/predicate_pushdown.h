// Puts every condition of ON and WHERE at the earliest step that can test it without changing the answer: the scan of
// one source, the keys of a join, its pairs, or the rows behind it.
#pragma once

#include "query/binder/bound_select.h"

namespace quorvane {

/// Places the ON of the source that was joined last.
void place_on(Conditions, BoundSelect&, SlotTable&);

/// Places conditions that all rows of the sources so far must meet.
void place_where(Conditions, BoundSelect&, SlotTable&);

}  // namespace quorvane
