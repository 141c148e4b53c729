// One cell of an Arrow array as a Value, for code that handles rows one at a time.
#pragma once

#include <cstdint>

#include "base/arrow.h"
#include "data/value.h"

namespace quorvane {

/// Keeps the width of numbers and decodes dictionaries. Bytes of every encoding become a binary, fixed-size
/// lists of float32 a fixed list, other lists an array. A type that no kind of Value holds comes as its text.
Value value_from_array(const arrow::Array&, int64_t row);

}  // namespace quorvane
