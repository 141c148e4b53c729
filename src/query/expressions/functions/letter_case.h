// Unicode's default case mappings, in which one character may become several.
#pragma once

#include "query/expressions/row_kernel.h"

namespace quorvane {

enum class LetterCase { upper, lower };

/// Maps the texts of the only argument.
ArrayPtr change_case(const Arguments&, LetterCase);

/// Appends the text with the first letter or digit of every word in upper case, and the others in lower case.
void append_capitalized(TextWriter&, Text);

}  // namespace quorvane
