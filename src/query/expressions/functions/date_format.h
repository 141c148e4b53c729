// Formats a timestamp by a pattern in the manner of strftime, always in English and in UTC.
#pragma once

#include <cstdint>
#include <string_view>

#include "data/array_writer.h"

namespace quorvane {

/// Accepts the specifiers of strftime, and %q (quarter), %v (5-Mar-2024), %P (am, pm), %f (nanoseconds) with its forms
/// %3f, %6f, %9f, %.3f, %.6f, %.9f and %.f. Between % and a number, `-` drops the padding, `_` pads with blanks
/// and `0` with zeros. Any other specifier is an error.
void append_formatted(TextWriter&, int64_t micros, std::string_view pattern);

}  // namespace quorvane
