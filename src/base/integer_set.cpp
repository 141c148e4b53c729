#include "base/integer_set.h"

#include <algorithm>
#include <bit>

#include "base/bits.h"
#include "base/hash.h"

namespace quorvane {
namespace {

/// A bitmap is used if it is no larger than the hash table would be, or small enough for the L2 cache.
uint64_t widest_bitmap(size_t members) { return std::max<uint64_t>(members * 128, 1 << 21); }

QUORVANE_HOT_LOOP void test_in_bitmap(std::span<const int64_t> numbers, uint64_t smallest, uint64_t width,
                                      const uint64_t* bitmap, uint64_t* bits) {
  write_bits(bits, numbers.size(), [=, numbers = numbers.data()](size_t i) {
    uint64_t place = numbers[i] - smallest;
    place = place < width ? place : width;
    return bitmap[place / 64] >> (place % 64) & 1;
  });
}

}  // namespace

IntegerSet::IntegerSet(std::span<const int64_t> members) {
  if (members.empty()) {
    bitmap_.resize(1);
    return;
  }
  auto [smallest, largest] = std::ranges::minmax(members);
  smallest_ = smallest;
  uint64_t distance = static_cast<uint64_t>(largest) - static_cast<uint64_t>(smallest);
  if (distance < widest_bitmap(members.size())) {
    width_ = distance + 1;
    bitmap_.resize(words_for_bits(width_ + 1));
    for (int64_t member : members) set_bit(bitmap_.data(), member - smallest);
    return;
  }
  slots_.assign(std::bit_ceil(std::max<size_t>(members.size() * 2, 1024)), smallest_);
  for (int64_t member : members) slots_[slot_of(member)] = member;
}

/// Returns the slot that holds the number, or else the free one where it would be.
size_t IntegerSet::slot_of(int64_t number) const {
  size_t slot = hash_word(number) >> std::countl_zero(slots_.size() - 1);
  while (slots_[slot] != number && slots_[slot] != smallest_) slot = (slot + 1) & (slots_.size() - 1);
  return slot;
}

void IntegerSet::test(std::span<const int64_t> numbers, uint64_t* bits) const {
  if (slots_.empty()) return test_in_bitmap(numbers, smallest_, width_, bitmap_.data(), bits);
  write_bits(bits, numbers.size(),
             [&](size_t i) { return numbers[i] == smallest_ || slots_[slot_of(numbers[i])] == numbers[i]; });
}

}  // namespace quorvane
