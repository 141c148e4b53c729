// Arrays in expressions are texts: their elements, with U+0000 between them. The empty text has one
// empty element for every function but SIZE.
#pragma once

#include <string_view>

#include "query/expressions/bound_expr.h"

namespace quorvane {

inline constexpr std::string_view kElementSeparator{"\0", 1};

/// Makes `array[index]`, which counts from 0 and is NULL outside the array.
BoundPtr make_array_index(BoundPtr array, BoundPtr index);

}  // namespace quorvane
