// Finds the conditions that no row padded by an outer join can pass. Below one, the join need not pad.
#pragma once

#include "base/function_ref.h"
#include "query/binder/slots.h"

namespace quorvane {

/// Tells whether the condition is certain not to be true when all `padded` slots are NULL, whatever the others hold.
/// It is decided by evaluation, not by shape, so `COALESCE(b.x, 0) = 0` does not reject NULL and `b.x + 1 > 5` does.
bool expr_is_null_rejecting(const BoundPtr& condition, FunctionRef<bool(Slot)> is_padded, const SlotTable&,
                            CallContext&);

}  // namespace quorvane
