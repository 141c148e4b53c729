// Fault injection: tests make the n-th file change, memory charge or cancellation check fail. While no fault is armed,
// a site costs one atomic load. The state is shared by all threads of the process.
#pragma once

#include <cstdint>

namespace quorvane {

enum class FaultSite {
  file_change,  // Every create, write, truncation, sync, rename and removal.
  memory_charge,
  cancel_check,
};

enum class Fault {
  none,
  fail,           // The call fails and has done nothing.
  half,           // A write stores half of its bytes, then fails.
  exit,           // The process ends before the call, with kFaultExitCode.
  half_then_exit  // A write stores half of its bytes, then the process ends.
};

inline constexpr int kFaultExitCode = 77;

/// Lets `skip` passes of the site succeed and gives the next one the fault, once.
void arm_fault(FaultSite, uint64_t skip, Fault);

/// Disarms the fault and returns whether it was injected.
bool disarm_fault();

/// Counts one pass of the site and returns the fault to inject there, usually `none`.
Fault next_fault(FaultSite);

}  // namespace quorvane
