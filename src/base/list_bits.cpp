#include "base/list_bits.h"

#include <array>
#include <bit>
#include <cstring>

#include "base/bits.h"

namespace quorvane {
namespace {

constexpr auto kSetBitsOfByte = [] {
  std::array<std::array<uint16_t, 8>, 256> lists{};
  for (unsigned byte = 0; byte < lists.size(); ++byte)
    for (unsigned rest = byte, i = 0; rest; rest &= rest - 1) lists[byte][i++] = std::countr_zero(rest);
  return lists;
}();

}  // namespace

uint16_t* list_set_bits(const uint64_t* words, size_t bits, uint16_t first, uint16_t* out) {
  for (size_t i = 0; i < words_for_bits(bits); ++i) {
    if (words[i] == 0) continue;
    for (int shift = 0; shift < 64; shift += 8) {
      const uint8_t byte = words[i] >> shift;
      uint16_t __attribute__((vector_size(16))) places;
      std::memcpy(&places, &kSetBitsOfByte[byte], sizeof places);
      places += static_cast<uint16_t>(first + i * 64 + shift);
      std::memcpy(out, &places, sizeof places);
      out += std::popcount(byte);
    }
  }
  return out;
}

}  // namespace quorvane
