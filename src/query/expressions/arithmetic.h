// + - * / on integers and floats. One float makes a step a float one; integers never overflow unnoticed,
// and their division cuts towards zero. A NULL gives NULL and never an error.
#pragma once

#include <vector>

#include "query/ast/expression.h"
#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Makes a run that is computed from the left; `operators` stand between the operands.
BoundPtr make_arithmetic(std::vector<BoundPtr> operands, std::vector<sql::BinaryOperator> operators);

/// Makes `-operand`. The smallest integer stays as it is.
BoundPtr make_negation(BoundPtr operand);

/// Throws the error for an integer result that doesn't fit; `operation` shows it with its numbers.
[[noreturn]] void refuse_overflow(std::string_view operation);

}  // namespace quorvane
