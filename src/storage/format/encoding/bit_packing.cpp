#include "storage/format/encoding/bit_packing.h"

#include <algorithm>

#include "base/platform.h"
#include "base/prefetch.h"

namespace quorvane {
namespace {

using Bytes16 = uint8_t __attribute__((vector_size(16)));
using Words4 = uint32_t __attribute__((vector_size(16)));

/// The largest width at which a number lies within four bytes, wherever in the first it starts.
constexpr unsigned kWidestInWord = 25;

/// Unpacks four numbers at once: a shuffle gives each its four bytes, and a shift drops the bits before it.
struct FourNumbers {
  Bytes16 bytes;
  Words4 shifts;

  QUORVANE_ALWAYS_INLINE FourNumbers(unsigned first_bit, unsigned width) {
    Words4 bits = first_bit + Words4{0, 1, 2, 3} * width;
    bytes = reinterpret_cast<Bytes16>(bits / 8 * 0x0101'0101 + 0x0302'0100);
    shifts = bits % 8;
  }

  QUORVANE_ALWAYS_INLINE Words4 unpack(const char* packed) const {
#ifdef __clang__
    return reinterpret_cast<Words4>(__builtin_shufflevector(load<Bytes16>(packed), bytes)) >> shifts;
#else
    return reinterpret_cast<Words4>(__builtin_shuffle(load<Bytes16>(packed), bytes)) >> shifts;
#endif
  }
};

/// Eight numbers fill `width` whole bytes, so every eight lie alike and one loop serves all widths.
QUORVANE_HOT_LOOP void unpack_eights(const char* packed, unsigned width, size_t eights, uint32_t* out) {
  const FourNumbers lower(0, width), upper(4 * width % 8, width);
  const uint32_t mask = (uint32_t{1} << width) - 1;
#pragma GCC unroll 4
  for (; eights > 0; --eights, packed += width, out += 8) {
    prefetch_ahead(packed);
    store(out, lower.unpack(packed) & mask);
    store(out + 4, upper.unpack(packed + width / 2) & mask);
  }
}

}  // namespace

QUORVANE_HOT_LOOP void pack_bits(std::span<const int64_t> values, int64_t base, unsigned width, char* out) {
  uint64_t pending = 0;
  unsigned pending_bits = 0;
  auto append = [&](uint64_t bits, unsigned count) {
    pending |= bits << pending_bits;
    pending_bits += count;
    store(out, pending);
    out += pending_bits / 8;
    pending >>= pending_bits & ~7u;
    pending_bits %= 8;
  };
  auto difference = [&](size_t i) { return static_cast<uint64_t>(values[i]) - base; };
  // Each step waits for the one before it, so two numbers share a step where they fit into a word beside 7 pending
  // bits.
  size_t i = 0;
  if (2 * width + 7 < 64)
    for (; i + 2 <= values.size(); i += 2) append(difference(i) | difference(i + 1) << width, 2 * width);
  for (; i < values.size(); ++i) append(difference(i), width);
}

QUORVANE_HOT_LOOP void unpack_bits(const char* packed, unsigned width, uint64_t first, std::span<uint32_t> out) {
  size_t i = 0;
  if (width <= kWidestInWord && out.size() >= 16) {
    for (; (first + i) % 8 != 0; ++i) out[i] = static_cast<uint32_t>(unpack_one(packed, width, first + i));
    size_t eights = (out.size() - i) / 8;
    unpack_eights(packed + (first + i) / 8 * width, width, eights, &out[i]);
    i += eights * 8;
  }
  for (; i < out.size(); ++i) out[i] = static_cast<uint32_t>(unpack_one(packed, width, first + i));
}

QUORVANE_HOT_LOOP void unpack_bits(const char* packed, unsigned width, uint64_t first, int64_t base,
                                   std::span<int64_t> out) {
  if (width > kWidestInWord) {
    for (size_t i = 0; i < out.size(); ++i) out[i] = static_cast<int64_t>(unpack_one(packed, width, first + i) + base);
    return;
  }
  uint32_t differences[1024];
  for (size_t done = 0; done < out.size(); done += std::size(differences)) {
    size_t count = std::min(std::size(differences), out.size() - done);
    unpack_bits(packed, width, first + done, {differences, count});
    for (size_t i = 0; i < count; ++i) out[done + i] = static_cast<int64_t>(uint64_t{differences[i]} + base);
  }
}

}  // namespace quorvane
