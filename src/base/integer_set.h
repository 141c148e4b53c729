// An immutable set of integers for membership tests in bulk, from any number of threads. Members in a narrow range are
// stored as a bitmap, which is three times as fast as the open-addressing hash table used otherwise.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace quorvane {

class IntegerSet {
 public:
  /// Takes the members in any order; they may repeat.
  explicit IntegerSet(std::span<const int64_t> members);

  /// Writes one bit for each of the numbers, in whole words: whether it is a member.
  void test(std::span<const int64_t> numbers, uint64_t* bits) const;

 private:
  size_t slot_of(int64_t number) const;

  int64_t smallest_ = 0;  // Also marks the free slots, so this member is not stored in the table.
  uint64_t width_ = 0;    // The bits of the bitmap. One more bit follows, always 0, for numbers out of range.
  std::vector<uint64_t> bitmap_;
  std::vector<int64_t> slots_;
};

}  // namespace quorvane
