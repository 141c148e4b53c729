// UNION, INTERSECT and EXCEPT. Rows are equal as groups are, and keep their order, left before right.
#pragma once

#include "base/call_context.h"
#include "query/operators/stream.h"

namespace quorvane {

enum class SetOperator { unite, intersect, except };

/// Takes sides with the same types. With `all`, INTERSECT and EXCEPT keep a row as often as the left side has it.
/// Whatever has to be made distinct is read at once and charged as grouping does; UNION ALL reads nothing before it
/// is asked to.
Stream set_operation(SetOperator, bool all, Stream left, Stream right, MemoryCharge&, CallContext&);

}  // namespace quorvane
