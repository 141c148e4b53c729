// A set of integers that is built once and then asked often, by any number of threads. Integers in a
// narrow range are bits of a bitmap, which answers three times as fast as the hash table for all others.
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

  int64_t smallest_ = 0;  // Marks the free slots too, so it is a member without having one.
  uint64_t width_ = 0;    // Counts the bits of the bitmap, behind which lies one more that is clear.
  std::vector<uint64_t> bitmap_;
  std::vector<int64_t> slots_;
};

}  // namespace quorvane
