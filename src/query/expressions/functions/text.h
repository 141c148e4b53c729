// The text operations that other families of functions use too.
#pragma once

#include <vector>

#include "query/expressions/row_kernel.h"

namespace quorvane {

/// Appends the text with every occurrence of `from` replaced. The empty text occurs around every character.
void append_replaced(TextWriter&, Text text, Text from, Text to);

/// Makes the concatenation of the values that aren't NULL. The result is never NULL.
BoundPtr make_concatenation(std::vector<BoundPtr> values);

/// Like `make_concatenation`, with the separator between the values and between the elements of arrays.
BoundPtr make_joined(BoundPtr separator, std::vector<BoundPtr> values);

/// Returns the column's number if the expression is LENGTH of a plain text column.
std::optional<int> measured_column(const BoundExpr&);

}  // namespace quorvane
