#include "query/operators/sort_rows.h"

#include <arrow/record_batch.h>

#include "base/parallel.h"
#include "base/rounds.h"
#include "data/concatenate.h"
#include "data/row_order.h"
#include "data/take_rows.h"
#include "query/operators/collect.h"

namespace quorvane {
namespace {

/// Keeps the first `limit` rows of the batches that it is given, and sorts out the others whenever they pile up.
class TopK {
 public:
  TopK(const ArrowSchemaPtr& schema, std::span<const SortKey> keys, uint64_t limit, CallContext& context)
      : schema_(schema), keys_(keys), limit_(limit), context_(context) {}

  void add(const BatchPtr& batch) {
    batches_.push_back(is_plenty(batch->num_rows()) ? first_rows(batch) : batch);
    rows_ += batches_.back()->num_rows();
    if (rows_ <= kMorselRows || !is_plenty(rows_)) return;
    batches_ = {sorted()};
    rows_ = limit_;
  }

  const std::vector<BatchPtr>& batches() const { return batches_; }
  BatchPtr sorted() const { return first_rows(concatenate(schema_, batches_, context_)); }

 private:
  bool is_plenty(uint64_t rows) const { return rows / 2 > limit_; }

  BatchPtr first_rows(const BatchPtr& batch) const {
    return take_rows(*batch, order_rows(*batch, keys_, limit_, context_).rows, context_);
  }

  const ArrowSchemaPtr& schema_;
  std::span<const SortKey> keys_;
  uint64_t limit_;
  CallContext& context_;
  std::vector<BatchPtr> batches_;
  uint64_t rows_ = 0;
};

}  // namespace

BatchPtr sort_rows(const Stream& stream, std::span<const SortKey> keys, uint64_t limit, CallContext& context) {
  if (keys.empty() || limit == 0) return collect(stream, context, 0, limit);
  TopK of_all(stream.schema, keys, limit, context);
  for (Rounds round(stream.morsels, limit == kNoLimit ? stream.morsels : Rounds::kLargestRound); round;
       round.advance()) {
    auto run = [&](size_t i) {
      TopK of_morsel(stream.schema, keys, limit, context);
      stream.produce(round.first() + i, [&](const BatchPtr& batch) {
        of_morsel.add(batch);
        return true;
      });
      return of_morsel.batches();
    };
    for (const auto& batches : map_ordered(context, round.size(), run))
      for (const BatchPtr& batch : batches) of_all.add(batch);
  }
  return of_all.sorted();
}

}  // namespace quorvane
