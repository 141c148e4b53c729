// The ways to store a vector of float32 numbers.
#pragma once

#include <cstdint>

namespace quorvane {

enum class VectorCodec : uint8_t {
  float32,
  float16,
  bfloat16,
  int8,
  uint8,
  bit1,
  turbo_quant2,
  turbo_quant3,
  turbo_quant4,
};

}  // namespace quorvane
