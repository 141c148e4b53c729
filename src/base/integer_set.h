// An immutable set of integers for membership tests in bulk, from any number of threads. Members in a narrow range are
// stored as a bitmap, which is three times as fast as the open-addressing hash table used otherwise.
#pragma once

#include <cstdint>
#include <span>

#include "base/pool_vector.h"

namespace quorvane {

class IntegerSet {
 public:
  /// Takes the members in any order; they may repeat.
  explicit IntegerSet(std::span<const int64_t> members);

  /// Returns a set that may have about 1 % of all other numbers as members too: if the members need a bitmap of more
  /// than `widest_bitmap` bits, and many times their count, it is a register-blocked Bloom filter.
  static IntegerSet approximate(std::span<const int64_t> members, uint64_t widest_bitmap);

  /// Tells whether some member may lie between two closed bounds.
  bool overlaps(int64_t low, int64_t high) const { return count_ > 0 && low <= largest_ && smallest_ <= high; }

  /// Returns the number of members, with their repeats.
  size_t size() const { return count_; }
  size_t bytes() const { return (bitmap_.size() + slots_.size() + bloom_.size()) * sizeof(uint64_t); }

  bool contains(int64_t) const;

  /// Writes one bit for each of the numbers, in whole words: whether it is a member.
  void test(std::span<const int64_t> numbers, uint64_t* bits) const;

  /// Does the same for the numbers `base + differences[i]`. The differences are below 2^31.
  void test(int64_t base, std::span<const uint32_t> differences, uint64_t* bits) const;

 private:
  IntegerSet(std::span<const int64_t> members, uint64_t widest_bitmap, bool is_exact);

  size_t slot_of(int64_t number) const;
  size_t bloom_word_of(uint64_t hash) const;

  size_t count_;
  int64_t smallest_ = 0;  // Also marks the free slots, so this member is not stored in the table.
  int64_t largest_ = 0;
  uint64_t width_ = 0;  // The bits of the bitmap. One more bit follows, always 0, for numbers out of range.
  // Exactly one of these is used.
  PoolVector<uint64_t> bitmap_;
  PoolVector<int64_t> slots_;
  PoolVector<uint64_t> bloom_;
};

}  // namespace quorvane
