// The vectors of one segment or batch, where they lie. A block borrows all its memory, and none of it is aligned.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/bytes.h"
#include "compute/vector_codec.h"

namespace quorvane {

struct VectorSketch;

struct VectorBlock {
  VectorCodec codec;
  uint32_t dimension;
  uint32_t count;
  uint64_t width;  // The bytes of one vector.
  std::string_view data;
  /// Only Binary columns have offsets: where each value starts in `data`, and where the last one ends.
  const char* offsets = nullptr;
  bool large_offsets = false;

  /// One bit for each row that may become a hit. No candidate is NULL.
  const uint64_t* candidates = nullptr;
  /// Without a sketch every candidate is scored exactly.
  const VectorSketch* sketch = nullptr;

  /// A hit has the position `first_position + row` or, with a list, `first_position + row_numbers[row]`.
  uint64_t first_position = 0;
  const uint32_t* row_numbers = nullptr;

  uint64_t position(uint32_t row) const { return first_position + (row_numbers ? row_numbers[row] : row); }

  /// Returns the stored vector, or null for a Binary value of another length.
  const char* vector(size_t row) const {
    if (!offsets) return data.data() + row * width;
    return offset(row + 1) - offset(row) == width ? data.data() + offset(row) : nullptr;
  }

  uint64_t offset(size_t row) const {
    return large_offsets ? load<uint64_t>(offsets + 8 * row) : load<uint32_t>(offsets + 4 * row);
  }
};

}  // namespace quorvane
