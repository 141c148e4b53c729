// What the filter of a vector search (vector_filter.h) needs to know about a block besides its stored bytes.
//
// Quantized rows are small integers already, so their sketch is just their lengths. Floats are too wide to be read
// quickly, so their sketch also holds a scalar-quantized copy: each vector minus the block's mean, as an int8 row.
// Subtracting the mean keeps the rounding error small when all vectors share a large offset.
#pragma once

#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "compute/vector_block.h"

namespace quorvane {

/// The filter's arithmetic cannot overflow for vectors up to this squared length.
inline constexpr float kMaxFilteredSquaredLength = 0x1p80f;

struct VectorSketch {
  /// Sketches the candidates of the block; the sketch then serves any subset of them. Throws if a row is damaged.
  VectorSketch(const VectorBlock&, CallContext&);

  /// Returns the memory that the sketch of a block takes.
  static uint64_t bytes_for(const VectorBlock&);

  uint32_t dimension;
  /// The squared length of each decoded vector, or NaN if it is too long or not finite. Such a row is never dropped.
  std::vector<float> squared_lengths;

  // Only blocks of floats have the rest.
  std::vector<float> center;
  std::vector<float> centered_squared_lengths;
  BufferPtr centered_rows;  // In the int8 codec.
};

}  // namespace quorvane
