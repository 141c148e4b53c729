#include "compute/vector_topk.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <optional>

#include "base/assert.h"
#include "base/bits.h"
#include "base/parallel.h"
#include "base/prefetch.h"
#include "compute/quantized_query.h"
#include "compute/vector_distance.h"
#include "compute/vector_filter.h"

namespace quorvane {
namespace {

/// So many queries share one pass over the rows. Their codes and tables then stay in the second-level cache.
constexpr size_t kQueriesPerPass = 128;

/// A task covers about this many numbers, so that even ten thousand rows keep all workers busy.
constexpr uint32_t kNumbersPerTask = 1 << 18;

/// Some rows of a block. `first` is a multiple of 64.
struct Task {
  size_t block;
  uint32_t first;
  uint32_t count;
};

std::vector<Task> cut_tasks(std::span<const VectorBlock> blocks, uint32_t rows_per_task) {
  std::vector<Task> tasks;
  for (size_t block = 0; block < blocks.size(); ++block)
    for (uint64_t first = 0, rows = blocks[block].count; first < rows; first += rows_per_task)
      tasks.emplace_back(block, first, std::min<uint64_t>(rows_per_task, rows - first));
  return tasks;
}

std::vector<uint32_t> list_candidates(const VectorBlock& block, const Task& task) {
  const uint64_t* bits = block.candidates + task.first / 64;
  std::vector<uint32_t> rows(count_bits(bits, task.count));
  if (rows.size() == task.count)
    std::iota(rows.begin(), rows.end(), task.first);
  else
    for_each_set_bit(bits, task.count, [&, out = rows.data()](size_t i) mutable { *out++ = task.first + i; });
  return rows;
}

/// Computes exact scores in one block. It decodes a row only once for consecutive queries.
class RowScorer {
 public:
  RowScorer(const VectorBlock& block, std::span<const PreparedQuery> queries, std::span<const QuantizedQuery> quantized)
      : block_(block), queries_(queries), quantized_(quantized) {}

  float operator()(const char* stored, size_t query) {
    if (!quantized_.empty()) return quantized_[query].score(stored);
    if (stores_floats(block_.codec)) return search_score(queries_[query], stored, block_.codec);
    if (stored != decoded_from_) {
      decoded_.resize(block_.dimension);
      decode_vector(block_.codec, stored, decoded_);
      decoded_from_ = stored;
    }
    return search_score(queries_[query], decoded_.data());
  }

 private:
  const VectorBlock& block_;
  std::span<const PreparedQuery> queries_;
  std::span<const QuantizedQuery> quantized_;
  std::vector<float> decoded_;
  const char* decoded_from_ = nullptr;
};

}  // namespace

/// One pass of some queries over some blocks.
class VectorTopk::Pass {
 public:
  Pass(VectorTopk& search, size_t first_query, std::span<const VectorBlock> blocks)
      : k_(search.k_),
        queries_(search.queries_.subspan(first_query, std::min(kQueriesPerPass, search.queries_.size() - first_query))),
        best_(search.best_.begin() + first_query),
        blocks_(blocks),
        uses_sketches_(search.uses_sketches(codec())),
        filters_(blocks.size()) {
    if (search.estimates(codec()))
      for (const PreparedQuery& query : queries_) quantized_.emplace_back(codec(), query);
  }

  void run(CallContext& context) {
    const uint64_t query_numbers = blocks_.size() * queries_.size() * blocks_[0].dimension;
    parallel_for_rows(context, query_numbers, uses_sketches_ ? blocks_.size() : 0, [&](size_t i) {
      if (blocks_[i].sketch) filters_[i].emplace(blocks_[i], queries_, quantized_);
    });
    const uint32_t rows_per_task =
        is_pooled() ? kBucketPoolRows : std::clamp(std::bit_floor(kNumbersPerTask / blocks_[0].dimension), 64u, 4096u);
    const std::vector<Task> tasks = cut_tasks(blocks_, rows_per_task);
    parallel_for(context, tasks.size(), [&](size_t i) { run(tasks[i]); });
  }

 private:
  VectorCodec codec() const { return blocks_.front().codec; }
  bool is_pooled() const { return !quantized_.empty() && codec() == VectorCodec::bit1; }

  void run(const Task& task) const {
    const VectorBlock& block = blocks_[task.block];
    const std::vector<uint32_t> rows = list_candidates(block, task);
    if (rows.empty()) return;

    std::vector<TopkHeap> heaps(queries_.size(), TopkHeap(k_));
    std::vector<float> thresholds(queries_.size());
    for (size_t query = 0; query < queries_.size(); ++query) thresholds[query] = best_[query].threshold;
    auto offer = [&](uint32_t row, size_t query, float score) {
      if (score > thresholds[query]) return;
      heaps[query].push({block.position(row), score});
      thresholds[query] = std::min(thresholds[query], heaps[query].threshold());
    };
    RowScorer score(block, queries_, quantized_);
    auto refine = [&](uint32_t row, size_t query) {
      if (const char* stored = block.vector(row)) offer(row, query, score(stored, query));
    };

    if (is_pooled()) {
      for (size_t query = 0; query < queries_.size(); ++query)
        quantized_[query].for_each_pooled(block, rows, k_,
                                          [&](uint32_t row, float pooled) { offer(row, query, pooled); });
    } else if (filters_[task.block]) {
      filters_[task.block]->for_each_survivor(rows, thresholds.data(), refine);
    } else {
      for (size_t i = 0; i < rows.size(); ++i) {
        if (const char* later = block.vector(rows[std::min(i + 4, rows.size() - 1)])) prefetch_all(later, block.width);
        for (size_t query = 0; query < queries_.size(); ++query) refine(rows[i], query);
      }
    }
    for (size_t query = 0; query < queries_.size(); ++query) best_[query].merge(heaps[query].hits());
  }

  uint64_t k_;
  std::span<const PreparedQuery> queries_;
  std::deque<Best>::iterator best_;
  std::span<const VectorBlock> blocks_;
  bool uses_sketches_;
  std::vector<QuantizedQuery> quantized_;  // Empty if the decoded vectors are scored.
  std::vector<std::optional<VectorFilter>> filters_;
};

void VectorTopk::Best::merge(std::span<const TopkHit> hits) {
  if (hits.empty()) return;
  const std::lock_guard lock(mutex);
  for (const TopkHit& hit : hits) heap.push(hit);
  threshold = heap.threshold();
}

VectorTopk::VectorTopk(std::span<const PreparedQuery> queries, uint64_t k, Scoring scoring)
    : queries_(queries), k_(k), scoring_(scoring) {
  QV_ASSERT(!queries.empty());
  for (size_t i = 0; i < queries.size(); ++i) best_.emplace_back(k);
}

bool VectorTopk::estimates(VectorCodec codec) const {
  return scoring_ == Scoring::quantized && QuantizedQuery::applies(codec, queries_.front());
}

bool VectorTopk::uses_sketches(VectorCodec codec) const {
  return VectorFilter::supports(queries_.front().metric) && !(codec == VectorCodec::bit1 && estimates(codec));
}

void VectorTopk::scan(std::span<const VectorBlock> blocks, CallContext& context) {
  if (blocks.empty() || k_ == 0) return;
  QV_ASSERT(std::ranges::all_of(blocks, [&](const VectorBlock& block) {
    return block.codec == blocks.front().codec && block.dimension == queries_.front().values.size();
  }));
  for (size_t first = 0; first < queries_.size(); first += kQueriesPerPass) Pass(*this, first, blocks).run(context);
}

std::vector<TopkHits> VectorTopk::finish() && {
  std::vector<TopkHits> hits;
  for (Best& best : best_)
    hits.push_back(finalize_topk_distances(std::move(best.heap).sorted(), queries_.front().metric));
  return hits;
}

}  // namespace quorvane
