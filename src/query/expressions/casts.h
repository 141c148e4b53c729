// Values from one type to another: as CAST asks for it, and where branches must agree on a type.
#pragma once

#include <span>

#include "data/types.h"
#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Returns the type that holds the values of all these: equal types stay; one float makes numbers floats;
/// a boolean among numbers is 0 or 1; a date beside a timestamp is its midnight; one text makes all text.
/// Any other mixture is an error that names two of the types. No type at all gives Int64.
TypePtr common_type(std::span<const TypePtr>);

/// Does the same for expressions, where a NULL literal has no say.
TypePtr common_type(std::span<const BoundPtr>);

/// Converts to a type that `common_type` may return for it. Besides, floats are cut to integers, dates and
/// timestamps give their counts, and text is read as a timestamp, or as NULL if it is none.
ArrayPtr convert(const ArrayPtr&, const TypePtr&);
BoundPtr convert(BoundPtr, const TypePtr&);

/// Converts between types that can be compared, and gives NULL where no value of the type equals the given one.
ArrayPtr convert_exactly(const ArrayPtr&, const TypePtr&);

/// Makes CAST(operand AS type).
BoundPtr make_cast(BoundPtr operand, DataType);

/// Returns the operand as text if it is a text, a date, a timestamp or NULL; else null.
BoundPtr where_text_is_asked(BoundPtr operand);

}  // namespace quorvane
