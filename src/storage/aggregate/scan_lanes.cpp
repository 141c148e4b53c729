#include "storage/aggregate/scan_lanes.h"

#include <algorithm>
#include <atomic>

#include "base/fork.h"
#include "base/parallel.h"

namespace quorvane {
namespace {

std::atomic<size_t>& lanes_in_use() {
  // The scans of the parent don't live on in a forked child.
  static std::atomic<size_t> in_use = (after_fork([] { in_use = 0; }), 0);
  return in_use;
}

}  // namespace

ScanLanes::~ScanLanes() { lanes_in_use() -= taken_; }

ScanLanes acquire_scan_lanes(size_t requested) {
  for (size_t in_use = lanes_in_use();;) {
    const size_t taken = std::min(requested, worker_count() - in_use);
    if (taken < 2) return ScanLanes(0);
    if (lanes_in_use().compare_exchange_weak(in_use, in_use + taken)) return ScanLanes(taken);
  }
}

}  // namespace quorvane
