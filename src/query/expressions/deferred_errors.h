// Deferred errors. A correlated subquery runs before the expression around it, so it also runs for rows whose CASE
// never reaches it. Its errors therefore travel in a column beside its values, and are raised only when a value is
// read.
//
// A deferred error is a text: one letter for the kind of the error, then its message. Rows without an error have NULL.
#pragma once

#include "base/error.h"
#include "base/function_ref.h"
#include "query/expressions/bound_expr.h"

namespace quorvane {

struct FallibleValues {
  ArrayPtr values;
  ArrayPtr errors;
};

/// Encodes the error as an array of one row.
ArrayPtr defer_error(const Error&);

/// Returns the single value that `compute` gives, or NULL and its deferred error. Cancellation and lack of memory are
/// raised at once.
FallibleValues attempt(FunctionRef<ArrayPtr()> compute, const TypePtr&);

/// Returns the values, or raises the first deferred error.
ArrayPtr values_or_error(const FallibleValues&);

/// Makes an expression that does the same for the rows on which it is evaluated.
BoundPtr make_values_or_error(BoundPtr values, BoundPtr errors);

}  // namespace quorvane
