#include "base/integer_set.h"

#include <algorithm>
#include <bit>
#include <tuple>

#include "base/bits.h"
#include "base/hash.h"
#include "base/prefetch.h"

#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace quorvane {
namespace {

/// A bitmap is used if it is no larger than the hash table would be, or small enough for the L2 cache.
constexpr uint64_t kBitmapBitsPerMember = 128;
constexpr uint64_t kCachedBitmapBits = 1 << 21;

constexpr size_t kBloomMembersPerWord = 4;

QUORVANE_ALWAYS_INLINE uint64_t bloom_bits_of(uint64_t hash) {
  return uint64_t{1} << (hash >> 14 & 63) | uint64_t{1} << (hash >> 20 & 63) | uint64_t{1} << (hash >> 26 & 63);
}

QUORVANE_HOT_LOOP void test_in_bitmap(std::span<const int64_t> numbers, uint64_t smallest, uint64_t width,
                                      const uint64_t* bitmap, uint64_t* bits) {
  write_bits(bits, numbers.size(), [=, numbers = numbers.data()](size_t i) {
    uint64_t place = numbers[i] - smallest;
    place = place < width ? place : width;
    return bitmap[place / 64] >> (place % 64) & 1;
  });
}

#ifdef __x86_64__
/// Tests the bits `differences[i] + shift` of the bitmap, 64 at a time, and returns how many it has tested. Compilers
/// don't use the gather instruction by themselves, and it is three times as fast.
__attribute__((target("avx2"))) size_t gather_from_bitmap(std::span<const uint32_t> differences, uint32_t shift,
                                                          uint32_t width, const uint64_t* bitmap, uint64_t* bits) {
  const __m256i shifts = _mm256_set1_epi32(shift), widths = _mm256_set1_epi32(width), low_bits = _mm256_set1_epi32(31);
  const size_t count = differences.size() / 64 * 64;
  for (size_t i = 0; i < count; i += 8) {
    const __m256i loaded = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(&differences[i]));
    const __m256i places = _mm256_min_epu32(_mm256_add_epi32(loaded, shifts), widths);
    const __m256i words = _mm256_i32gather_epi32(reinterpret_cast<const int*>(bitmap), _mm256_srli_epi32(places, 5), 4);
    const __m256i as_signs = _mm256_sllv_epi32(words, _mm256_andnot_si256(places, low_bits));
    reinterpret_cast<uint8_t*>(bits)[i / 8] = _mm256_movemask_ps(_mm256_castsi256_ps(as_signs));
  }
  return count;
}

/// Does the same for numbers of 64 bits.
__attribute__((target("avx2"))) size_t gather_from_bitmap(std::span<const int64_t> numbers, uint64_t smallest,
                                                          uint32_t width, const uint64_t* bitmap, uint64_t* bits) {
  const size_t count = numbers.size() / 64 * 64;
  for (size_t first = 0; first < count; first += 64) {
    prefetch_lines_ahead(&numbers[first], 64 * sizeof(int64_t));
    uint32_t places[64];
    for (size_t i = 0; i < 64; ++i) places[i] = std::min<uint64_t>(numbers[first + i] - smallest, width);
    gather_from_bitmap(places, 0, width, bitmap, bits + first / 64);
  }
  return count;
}
#endif

}  // namespace

IntegerSet::IntegerSet(std::span<const int64_t> members) : IntegerSet(members, kCachedBitmapBits, true) {}

IntegerSet IntegerSet::approximate(std::span<const int64_t> members, uint64_t widest_bitmap) {
  return IntegerSet(members, widest_bitmap, false);
}

IntegerSet::IntegerSet(std::span<const int64_t> members, uint64_t widest_bitmap, bool is_exact)
    : count_(members.size()) {
  if (members.empty()) {
    bitmap_.assign(1, 0);
    return;
  }
  smallest_ = largest_ = members.front();
  for (int64_t member : members)
    std::tie(smallest_, largest_) = std::pair(std::min(smallest_, member), std::max(largest_, member));
  const uint64_t distance = static_cast<uint64_t>(largest_) - static_cast<uint64_t>(smallest_);
  if (distance < std::max(widest_bitmap, members.size() * kBitmapBitsPerMember)) {
    width_ = distance + 1;
    bitmap_.assign(words_for_bits(width_ + 1), 0);
    for (const int64_t smallest = smallest_; int64_t member : members) set_bit(bitmap_.data(), member - smallest);
  } else if (is_exact) {
    slots_.assign(std::bit_ceil(std::max<size_t>(members.size() * 2, 1024)), smallest_);
    for (int64_t member : members) slots_[slot_of(member)] = member;
  } else {
    bloom_.assign(members.size() / kBloomMembersPerWord + 1, 0);
    for (int64_t member : members) bloom_[bloom_word_of(hash_word(member))] |= bloom_bits_of(hash_word(member));
  }
}

/// Returns the slot that holds the number, or else the free one where it would be.
size_t IntegerSet::slot_of(int64_t number) const {
  size_t slot = hash_word(number) >> std::countl_zero(slots_.size() - 1);
  while (slots_[slot] != number && slots_[slot] != smallest_) slot = (slot + 1) & (slots_.size() - 1);
  return slot;
}

size_t IntegerSet::bloom_word_of(uint64_t hash) const { return (hash >> 32) * bloom_.size() >> 32; }

bool IntegerSet::contains(int64_t number) const {
  if (!bloom_.empty()) {
    const uint64_t hash = hash_word(number);
    return (bloom_bits_of(hash) & ~bloom_[bloom_word_of(hash)]) == 0;
  }
  if (!slots_.empty()) return number == smallest_ || slots_[slot_of(number)] == number;
  return get_bit(bitmap_.data(), std::min(static_cast<uint64_t>(number) - smallest_, width_));
}

void IntegerSet::test(std::span<const int64_t> numbers, uint64_t* bits) const {
  if (bitmap_.empty()) return write_bits(bits, numbers.size(), [&](size_t i) { return contains(numbers[i]); });
  size_t done = 0;
#ifdef __x86_64__
  if (width_ <= UINT32_MAX && __builtin_cpu_supports("avx2"))
    done = gather_from_bitmap(numbers, smallest_, width_, bitmap_.data(), bits);
#endif
  test_in_bitmap(numbers.subspan(done), smallest_, width_, bitmap_.data(), bits + done / 64);
}

void IntegerSet::test(int64_t base, std::span<const uint32_t> differences, uint64_t* bits) const {
  size_t done = 0;
#ifdef __x86_64__
  // Within these limits no number outside the bitmap wraps around into it in 32 bits.
  constexpr int64_t kLimit = int64_t{1} << 31;
  if (const __int128 shift = __int128{base} - smallest_; !bitmap_.empty() && shift < kLimit &&
                                                         width_ - shift < kLimit && width_ < kLimit &&
                                                         __builtin_cpu_supports("avx2"))
    done = gather_from_bitmap(differences, shift, width_, bitmap_.data(), bits);
#endif
  write_bits(bits + done / 64, differences.size() - done,
             [&](size_t i) { return contains(static_cast<uint64_t>(base) + differences[done + i]); });
}

}  // namespace quorvane
