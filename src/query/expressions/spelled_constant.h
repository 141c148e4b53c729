// A parameter that was sent as text but reads as a number or a boolean, such as 007. It is that number, except where
// its place takes text: there it is the text as it was sent.
#pragma once

#include <string>

#include "query/expressions/bound_expr.h"

namespace quorvane {

BoundPtr make_spelled_constant(const Value&, std::string spelling);

/// Returns the spelling of such a constant as a text constant, and any other expression as it is.
BoundPtr as_spelled(BoundPtr);

}  // namespace quorvane
