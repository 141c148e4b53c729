// Type conversion: explicit, with CAST, and implicit, where several values must agree on a type.
#pragma once

#include <span>

#include "data/types.h"
#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Returns the type that holds the values of all these types. Equal types stay; a float makes all numbers floats; a
/// boolean among numbers is 0 or 1; a date beside a timestamp is its midnight; a text makes everything text.
/// Any other mixture is an error that names two of the types. An empty list gives Int64.
TypePtr common_type(std::span<const TypePtr>);

/// Returns the common type of expressions, ignoring NULL literals.
TypePtr common_type(std::span<const BoundPtr>);

/// Converts to a type that `common_type` may return. It also truncates floats to integers, turns dates and timestamps
/// into their day and microsecond counts, and parses text as a timestamp, giving NULL if that fails.
ArrayPtr convert(const ArrayPtr&, const TypePtr&);
BoundPtr convert(BoundPtr, const TypePtr&);

/// Converts between types that can be compared, and gives NULL where no value of the type equals the given one.
ArrayPtr convert_exactly(const ArrayPtr&, const TypePtr&);

/// Makes CAST(operand AS type).
BoundPtr make_cast(BoundPtr operand, DataType);

/// Converts an operand that is used as text. Returns null unless it is a text, a date, a timestamp or NULL.
BoundPtr try_convert_to_text(BoundPtr operand);

}  // namespace quorvane
