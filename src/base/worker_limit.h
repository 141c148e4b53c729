// Limits how many workers the parallel loops of one query may use.
#pragma once

#include <cstddef>

namespace quorvane {

/// While it lives, the loops that this thread starts run on at most so many threads, itself included.
class WorkerLimit {
 public:
  explicit WorkerLimit(size_t workers);
  WorkerLimit(const WorkerLimit&) = delete;
  ~WorkerLimit();

  /// Returns the limit of the calling thread, or null.
  static WorkerLimit* current();

  /// Returns how many of the `wanted` workers a loop gets.
  size_t grant(size_t wanted);

  /// Returns the most workers that one loop has got.
  size_t most_granted() const { return most_granted_; }

 private:
  WorkerLimit* outer_;
  size_t workers_;
  size_t most_granted_ = 1;
};

}  // namespace quorvane
