// What one call of a user carries down to everything that works for it, on whichever thread.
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

/// Holds a part of a budget and gives it back when destroyed. One thread uses it at a time.
class MemoryCharge {
 public:
  explicit MemoryCharge(QueryMemoryBudget& budget) : budget_(&budget) {}
  MemoryCharge(MemoryCharge&&) noexcept;
  MemoryCharge& operator=(MemoryCharge&&) noexcept;
  ~MemoryCharge();

  /// Throws "query memory budget exceeded: …" if the limit would be passed; reaching it is allowed.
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
