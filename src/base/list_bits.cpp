#include "base/list_bits.h"

#include <array>
#include <bit>

#include "base/bytes.h"
#include "base/numbers.h"

namespace quorvane {
namespace {

using EightRows = uint16_t __attribute__((vector_size(16)));

constexpr auto kSetBitsOfByte = [] {
  std::array<std::array<uint16_t, 8>, 256> lists{};
  for (unsigned byte = 0; byte < lists.size(); ++byte)
    for (unsigned rest = byte, i = 0; rest; rest &= rest - 1) lists[byte][i++] = std::countr_zero(rest);
  return lists;
}();

}  // namespace

uint16_t* list_set_bits(const uint64_t* words, size_t bits, uint16_t first, uint16_t* out) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(words);
  EightRows starts = first + EightRows{};
#pragma GCC unroll 4
  for (size_t i = 0, end = divide_up(bits, 8); i < end; ++i, starts += 8) {
    const uint8_t byte = bytes[i];
    store(out, load<EightRows>(kSetBitsOfByte[byte].data()) + starts);
    out += std::popcount(byte);
  }
  return out;
}

}  // namespace quorvane
