// UNION, INTERSECT and EXCEPT. Rows are equal as groups are, and keep their order, left before right.
#pragma once

#include "base/work.h"
#include "query/executor/operators/stream.h"

namespace quorvane {

enum class SetOperator { unite, intersect, except };

/// Returns the left side's names with the types that both sides are brought to: integers beside floats become
/// floats, and a NULL column takes its partner's type. Throws if the sides have different numbers of columns, or
/// types that don't go together.
ArrowSchemaPtr set_operation_schema(const arrow::Schema& left, const arrow::Schema& right);

/// With `all`, INTERSECT and EXCEPT keep a row as often as the left side has it. Whatever has to be made distinct
/// is read at once and charged as grouping does; UNION ALL reads nothing before it is asked to.
Stream set_operation(SetOperator, bool all, Stream left, Stream right, MemoryCharge&, Work&);

}  // namespace quorvane
