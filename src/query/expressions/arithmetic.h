// The operators + - * / on integers and floats. An operation with a float operand is done in floats. Integer overflow
// is an error, and integer division truncates towards zero. A NULL operand gives NULL and never an error.
#pragma once

#include <vector>

#include "query/ast/expression.h"
#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Makes an operator chain that is evaluated from left to right; `operators` stand between the operands.
BoundPtr make_arithmetic(std::vector<BoundPtr> operands, std::vector<sql::BinaryOperator> operators);

/// Makes `-operand`. The smallest integer stays as it is.
BoundPtr make_negation(BoundPtr operand);

/// Throws the error for integer overflow. `operation` shows the operation with its operands.
[[noreturn]] void refuse_overflow(std::string_view operation);

}  // namespace quorvane
