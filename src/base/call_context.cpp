#include "base/call_context.h"

#include <utility>

#include "base/error.h"
#include "base/fault.h"

namespace quorvane {

MemoryCharge::MemoryCharge(MemoryCharge&& other) noexcept
    : budget_(other.budget_), bytes_(std::exchange(other.bytes_, 0)) {}

MemoryCharge& MemoryCharge::operator=(MemoryCharge&& other) noexcept {
  std::swap(budget_, other.budget_);
  std::swap(bytes_, other.bytes_);
  return *this;
}

MemoryCharge::~MemoryCharge() { budget_->used -= bytes_; }

void MemoryCharge::add(uint64_t bytes) {
  bool refused = next_fault(FaultSite::memory_charge) != Fault::none;
  uint64_t used = budget_->used;
  uint64_t total;
  do {
    if (__builtin_add_overflow(used, bytes, &total)) total = UINT64_MAX;
    if (refused || total > budget_->limit) {
      throw Error{ErrorKind::out_of_memory, concat("query memory budget exceeded: aggregation state would use ", total,
                                                   " bytes (", used, " already charged, limit ", budget_->limit,
                                                   "); increase VREL_QUERY_MEMORY_MB or reduce the group cardinality")};
    }
  } while (!budget_->used.compare_exchange_weak(used, total));
  bytes_ += total - used;
}

void CallContext::check_cancelled() {
  if (next_fault(FaultSite::cancel_check) != Fault::none) cancelled = true;
  if (cancelled) throw Error{ErrorKind::interrupted, "query cancelled"};
}

}  // namespace quorvane
