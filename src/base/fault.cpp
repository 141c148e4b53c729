#include "base/fault.h"

#include <atomic>

namespace quorvane {
namespace {

std::atomic<Fault> armed_fault = Fault::none;
std::atomic<FaultSite> armed_site;
std::atomic<int64_t> passes_left;

}  // namespace

void arm_fault(FaultSite site, uint64_t skip, Fault fault) {
  armed_site = site;
  passes_left = static_cast<int64_t>(skip);
  armed_fault = fault;
}

bool disarm_fault() { return armed_fault.exchange(Fault::none) != Fault::none && passes_left < 0; }

Fault next_fault(FaultSite site) {
  Fault fault = armed_fault.load(std::memory_order_acquire);
  if (fault == Fault::none || site != armed_site) return Fault::none;
  return passes_left-- == 0 ? fault : Fault::none;
}

}  // namespace quorvane
