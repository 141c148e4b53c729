// Splits tasks into rounds, for parallel loops that may stop early or must bound how much they hold at a time.
#pragma once

#include <algorithm>
#include <cstddef>

namespace quorvane {

/// Iterates over the tasks 0 … count - 1. Each round is twice as large as the one before, up to kLargestRound.
class Rounds {
 public:
  static constexpr size_t kLargestRound = 64;

  Rounds(size_t count, size_t first_size) : count_(count), size_(first_size) {}

  explicit operator bool() const { return first_ < count_; }
  size_t first() const { return first_; }
  size_t size() const { return std::min(size_, count_ - first_); }

  void advance() {
    first_ += size();
    size_ = std::min(2 * size_, kLargestRound);
  }

 private:
  size_t count_;
  size_t size_;
  size_t first_ = 0;
};

}  // namespace quorvane
