// Builds flat operator chains. All code that builds trees joins operands here, so that one meaning has one shape.
#pragma once

#include "query/ast/statement.h"

namespace quorvane::sql {

/// Makes the node of a chain. An operand that is a chain of the same precedence is flattened into it where that
/// keeps the meaning: as the first operand, and anywhere for AND and OR.
ExprPtr make_chain(BinaryOp);

ExprPtr make_binary(ExprPtr left, BinaryOperator, ExprPtr right);

/// Makes the query a UnionStatement that ends in one more operation. One SELECT is added in constant time.
void append_set_operation(SqlStatement& query, SetOp, bool all, SqlStatement&& right);

/// Returns a SELECT as it is, and any other query as SELECT * FROM (query).
std::shared_ptr<SelectStatement> as_select(SqlStatement&&);

}  // namespace quorvane::sql
