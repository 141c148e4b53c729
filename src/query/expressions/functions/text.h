// What other families of functions share with those for text.
#pragma once

#include <vector>

#include "query/expressions/row_kernel.h"

namespace quorvane {

/// Appends the text with every occurrence of `from` replaced. The empty text occurs around every character.
void append_replaced(TextWriter&, Text text, Text from, Text to);

/// Makes the texts of the values that aren't NULL, one behind the other. It is never NULL.
BoundPtr make_concatenation(std::vector<BoundPtr> values);

/// Does the same with the separator between them, and between the elements of those that are arrays.
BoundPtr make_joined(BoundPtr separator, std::vector<BoundPtr> values);

}  // namespace quorvane
