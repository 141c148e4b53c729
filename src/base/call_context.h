// The state of one API call, passed to every function and thread that works for it: the cancel flag, the lock
// deadline, the memory budget, the durability level and the statement's clock.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <limits>

namespace quorvane {

enum class DurabilityLevel { fast, safe, max };

using Deadline = std::chrono::steady_clock::time_point;
using Instant = std::chrono::sys_time<std::chrono::microseconds>;

/// Counts the bytes that a query holds, against a limit. Any thread may charge it.
struct QueryMemoryBudget {
  uint64_t limit = std::numeric_limits<uint64_t>::max();
  std::atomic<uint64_t> used = 0;
};

/// A reservation of bytes from a budget, released on destruction. It is not thread-safe.
class MemoryCharge {
 public:
  explicit MemoryCharge(QueryMemoryBudget& budget) : budget_(&budget) {}
  MemoryCharge(MemoryCharge&&) noexcept;
  MemoryCharge& operator=(MemoryCharge&&) noexcept;
  ~MemoryCharge();

  /// Throws "query memory budget exceeded: …" if the limit would be exceeded; reaching it is allowed.
  void add(uint64_t bytes);
  uint64_t bytes() const { return bytes_; }

 private:
  QueryMemoryBudget* budget_;
  uint64_t bytes_ = 0;
};

struct CallContext {
  std::atomic<bool> cancelled = false;
  Deadline lock_deadline = Deadline::max();
  QueryMemoryBudget memory;
  DurabilityLevel durability = DurabilityLevel::fast;
  Instant now = std::chrono::time_point_cast<std::chrono::microseconds>(std::chrono::system_clock::now());

  /// Throws "query cancelled" once the flag is set.
  void check_cancelled();
};

}  // namespace quorvane
