// The hits of a vector search, their order, and the bounded max-heap that keeps the best k.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "compute/vector_metric.h"

namespace quorvane {

struct TopkHit {
  uint64_t position;
  float distance;  // The score while a search runs, and the reported distance in its result.
};

using TopkHits = std::vector<TopkHit>;

/// The one order of hits: by score, with -0.0 before 0.0 and every NaN last, and then by position.
bool operator<(const TopkHit&, const TopkHit&);

/// Its memory grows with the hits, so k may be any positive number.
class TopkHeap {
 public:
  explicit TopkHeap(uint64_t k) : k_(k) {}

  void push(TopkHit);

  /// Returns the score above which no hit can enter any more. It is infinite until the heap is full, and never NaN.
  float threshold() const;

  /// Returns the hits in no particular order.
  std::span<const TopkHit> hits() const { return hits_; }

  /// Returns the hits, nearest first.
  TopkHits sorted() &&;

 private:
  uint64_t k_;
  TopkHits hits_;
};

/// Replaces the scores by the distances that are reported.
TopkHits finalize_topk_distances(TopkHits, VectorMetric);

/// Writes the distances as the values of a Float64 column.
void topk_distances_to_f64(std::span<const TopkHit>, double* out);

}  // namespace quorvane
