#include "base/worker_limit.h"

#include <algorithm>
#include <utility>

namespace quorvane {
namespace {

thread_local WorkerLimit* innermost = nullptr;

}  // namespace

WorkerLimit::WorkerLimit(size_t workers) : outer_(std::exchange(innermost, this)), workers_(workers) {}

WorkerLimit::~WorkerLimit() { innermost = outer_; }

WorkerLimit* WorkerLimit::current() { return innermost; }

size_t WorkerLimit::grant(size_t wanted) {
  const size_t granted = std::min(wanted, workers_);
  most_granted_ = std::max(most_granted_, granted);
  return granted;
}

}  // namespace quorvane
