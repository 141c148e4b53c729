#include "storage/format/encoding/bit_packing.h"

#include <algorithm>

#include "base/platform.h"
#include "base/prefetch.h"

namespace quorvane {
namespace {

using Bytes16 = uint8_t __attribute__((vector_size(16)));

/// The largest width at which a number lies within one word, wherever in the first byte it starts.
template <class Word>
constexpr unsigned kWidestIn = 8 * sizeof(Word) - 7;

/// Unpacks as many numbers at once as 16 bytes hold words: a shuffle gives each its bytes, and a shift drops the bits
/// before it.
template <class Word>
struct Lanes {
  using Words [[gnu::vector_size(16)]] = Word;
  static constexpr unsigned kCount = 16 / sizeof(Word);

  size_t first_byte;
  Bytes16 bytes;
  Words shifts;

  QUORVANE_ALWAYS_INLINE static Lanes starting_at(unsigned first_bit, unsigned width) {
    constexpr auto kEveryByte = static_cast<Word>(0x0101'0101'0101'0101),
                   kAscending = static_cast<Word>(0x0706'0504'0302'0100);
    Words bits = {};
    for (unsigned lane = 0; lane < kCount; ++lane) bits[lane] = first_bit % 8 + lane * width;
    return {first_bit / 8, reinterpret_cast<Bytes16>(bits / 8 * kEveryByte + kAscending), bits % 8};
  }

  QUORVANE_ALWAYS_INLINE Words unpack(const char* packed) const {
#ifdef __clang__
    return reinterpret_cast<Words>(__builtin_shufflevector(load<Bytes16>(packed + first_byte), bytes)) >> shifts;
#else
    return reinterpret_cast<Words>(__builtin_shuffle(load<Bytes16>(packed + first_byte), bytes)) >> shifts;
#endif
  }
};

/// Eight numbers fill `width` whole bytes, so every eight lie alike and one loop serves all widths.
template <class Word>
QUORVANE_HOT_LOOP void unpack_eights(const char* packed, unsigned width, size_t eights, Word* out) {
  constexpr unsigned kLanes = Lanes<Word>::kCount;
  Lanes<Word> parts[8 / kLanes];
  for (unsigned i = 0; i < 8; i += kLanes) parts[i / kLanes] = Lanes<Word>::starting_at(i * width, width);
  const Word mask = (Word{1} << width) - 1;
#pragma GCC unroll 4
  for (; eights > 0; --eights, packed += width, out += 8) {
    prefetch_ahead(packed);
    for (unsigned i = 0; i < 8; i += kLanes) store(out + i, parts[i / kLanes].unpack(packed) & mask);
  }
}

template <class Word>
QUORVANE_ALWAYS_INLINE void unpack_words(const char* packed, unsigned width, uint64_t first, std::span<Word> out) {
  size_t i = 0;
  if (width <= kWidestIn<Word> && out.size() >= 16) {
    for (; (first + i) % 8 != 0; ++i) out[i] = static_cast<Word>(unpack_one(packed, width, first + i));
    size_t eights = (out.size() - i) / 8;
    unpack_eights(packed + (first + i) / 8 * width, width, eights, &out[i]);
    i += eights * 8;
  }
  for (; i < out.size(); ++i) out[i] = static_cast<Word>(unpack_one(packed, width, first + i));
}

/// Unpacks into words of the given type first, a block at a time.
template <class Word>
QUORVANE_ALWAYS_INLINE void unpack_and_add(const char* packed, unsigned width, uint64_t first, int64_t base,
                                           std::span<int64_t> out) {
  Word differences[1024];
  for (size_t done = 0; done < out.size(); done += std::size(differences)) {
    size_t count = std::min(std::size(differences), out.size() - done);
    unpack_words<Word>(packed, width, first + done, {differences, count});
    for (size_t i = 0; i < count; ++i) out[done + i] = static_cast<int64_t>(uint64_t{differences[i]} + base);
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
  unpack_words(packed, width, first, out);
}

QUORVANE_HOT_LOOP void unpack_bits(const char* packed, unsigned width, uint64_t first, int64_t base,
                                   std::span<int64_t> out) {
  if (width <= kWidestIn<uint32_t>) return unpack_and_add<uint32_t>(packed, width, first, base, out);
  unpack_and_add<uint64_t>(packed, width, first, base, out);
}

}  // namespace quorvane
