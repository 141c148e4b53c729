// A correlated subquery is computed before the expression around it, so also for rows whose CASE never reaches it.
// Its errors therefore travel as a column of notes beside its values, and are raised only where a value is read.
//
// A note is a text: one letter for the kind of the error, then its message. Rows without an error have NULL.
#pragma once

#include "base/error.h"
#include "base/function_ref.h"
#include "query/expressions/bound_expr.h"

namespace quorvane {

struct NotedValues {
  ArrayPtr values;
  ArrayPtr notes;
};

/// Returns an array of one note.
ArrayPtr note_of(const Error&);

/// Returns the one value that is computed, or NULL and a note. Cancelling and lack of memory are raised at once.
NotedValues attempt(FunctionRef<ArrayPtr()> compute, const TypePtr&);

/// Returns the values, or raises the first error that is noted.
ArrayPtr values_or_error(const NotedValues&);

/// Does the same for the rows that the expression is asked for.
BoundPtr make_values_or_error(BoundPtr values, BoundPtr notes);

}  // namespace quorvane
