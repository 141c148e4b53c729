// UNION, INTERSECT and EXCEPT by hashing. Rows are equal as group keys are, and keep their order, left before right.
#pragma once

#include "base/call_context.h"
#include "query/operators/stream.h"

namespace quorvane {

enum class SetOperator { unite, intersect, except };

/// Both sides must have the same types. With `all`, INTERSECT and EXCEPT keep a row as often as the left side has it.
/// An input that needs duplicate elimination is read at once; UNION ALL streams.
Stream set_operation(SetOperator, bool all, Stream left, Stream right, CallContext&);

}  // namespace quorvane
