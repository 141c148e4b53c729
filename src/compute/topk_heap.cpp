#include "compute/topk_heap.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/assert.h"

namespace quorvane {
namespace {

/// Returns an integer that orders numbers as the total order of IEEE 754 does, and puts all NaNs last.
int32_t rank_key(float score) {
  if (std::isnan(score)) return INT32_MAX;
  const auto bits = std::bit_cast<int32_t>(score);
  return bits < 0 ? bits ^ INT32_MAX : bits;
}

}  // namespace

bool operator<(const TopkHit& a, const TopkHit& b) {
  return std::pair(rank_key(a.distance), a.position) < std::pair(rank_key(b.distance), b.position);
}

void TopkHeap::push(TopkHit hit) {
  QV_ASSERT(k_ > 0);
  if (hits_.size() == k_) {
    if (!(hit < hits_.front())) return;
    std::pop_heap(hits_.begin(), hits_.end());
    hits_.pop_back();
  }
  hits_.push_back(hit);
  std::push_heap(hits_.begin(), hits_.end());
}

float TopkHeap::threshold() const {
  return hits_.size() < k_ || std::isnan(hits_.front().distance) ? INFINITY : hits_.front().distance;
}

TopkHits TopkHeap::sorted() && {
  std::sort(hits_.begin(), hits_.end());
  return std::move(hits_);
}

TopkHits finalize_topk_distances(TopkHits hits, VectorMetric metric) {
  for (TopkHit& hit : hits) hit.distance = reported_distance(metric, hit.distance);
  return hits;
}

void topk_distances_to_f64(std::span<const TopkHit> hits, double* out) {
  std::ranges::transform(hits, out, &TopkHit::distance);
}

}  // namespace quorvane
