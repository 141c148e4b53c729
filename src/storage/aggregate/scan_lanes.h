// Admission control for batched scans. A lane is the right to keep one worker busy. The process has as many as its pool
// has workers, so that concurrent scans don't oversubscribe the processors.
#pragma once

#include <cstddef>

namespace quorvane {

/// Holds lanes, and gives them back when it is destroyed.
class ScanLanes {
 public:
  ScanLanes(const ScanLanes&) = delete;
  ~ScanLanes();

  /// Returns how many workers the scan may use: its lanes, or the calling thread alone if it got none.
  size_t workers() const { return taken_ > 0 ? taken_ : 1; }

 private:
  friend ScanLanes acquire_scan_lanes(size_t);
  explicit ScanLanes(size_t taken) : taken_(taken) {}

  size_t taken_;
};

/// Takes as many of the requested lanes as are free, but none if that would be fewer than two. It never waits.
ScanLanes acquire_scan_lanes(size_t requested);

}  // namespace quorvane
