// Exact k-nearest-neighbour search over blocks of vectors, for any number of queries at once.
//
// Blocks are cut into tasks that run in parallel. In a block with a sketch, a filter over small integers drops most
// rows (vector_filter.h), and only the others get their exact score. Tasks share each query's k-th best score so far as
// the threshold of that filter. None of this changes the result: a query has the hits, to the bit, of a plain loop over
// all candidates, whatever the number of threads and whichever other queries run beside it.
#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <span>
#include <vector>

#include "base/call_context.h"
#include "compute/topk_heap.h"
#include "compute/vector_block.h"

namespace quorvane {

class VectorTopk {
 public:
  /// There must be at least one query, and all have one metric and one dimension. They must outlive the search.
  VectorTopk(std::span<const PreparedQuery>, uint64_t k, Scoring);

  /// Tells whether `scan` has any use for the sketch of a block in this codec.
  bool uses_sketches(VectorCodec) const;

  /// Searches more blocks, which all have one codec and the dimension of the queries.
  void scan(std::span<const VectorBlock>, CallContext&);

  /// Returns the hits of each query, nearest first and with their reported distances.
  std::vector<TopkHits> finish() &&;

 private:
  /// The best hits of one query so far.
  struct Best {
    explicit Best(uint64_t k) : heap(k) {}

    void merge(std::span<const TopkHit>);

    std::mutex mutex;  // Guards `heap` and the writes of `threshold`.
    TopkHeap heap;
    std::atomic<float> threshold = std::numeric_limits<float>::infinity();
  };

  class Pass;

  bool estimates(VectorCodec) const;

  std::span<const PreparedQuery> queries_;
  uint64_t k_;
  Scoring scoring_;
  std::deque<Best> best_;
};

}  // namespace quorvane
