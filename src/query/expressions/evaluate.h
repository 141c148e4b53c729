// Evaluates bound expressions. Only the selected rows can make a call fail. A row cannot fail in a branch that it does
// not take, nor to the right of an AND or OR that is already decided.
#pragma once

#include "query/expressions/bound_expr.h"
#include "query/expressions/scope.h"

namespace quorvane {

/// The block size at which evaluation is fastest.
inline constexpr int64_t kExpressionBlockRows = 8192;

/// Returns one value for each row. Text comes in any encoding, dictionaries too; their entries may repeat.
/// Up to kMorselRows rows are computed on the calling thread, more in parallel, which the scope must allow.
ArrayPtr evaluate(const BoundExpr&, const Scope&, const RowSelection&, CallContext&);

/// The same for a block of any size. Nodes call this overload.
ArrayPtr evaluate(const BoundExpr&, const Block&);

/// Writes words_for_bits(rows.count) words: bit i says that the condition is true, not false or NULL,
/// for the i-th of the rows. Threads are used as above.
void evaluate_mask(const BoundExpr&, const Scope&, const RowSelection&, uint64_t* bits, CallContext&);

}  // namespace quorvane
