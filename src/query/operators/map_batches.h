// Consumes a stream round by round, for operators that turn each batch into a partial result of their own.
#pragma once

#include <arrow/record_batch.h>

#include <algorithm>
#include <vector>

#include "base/parallel.h"
#include "base/rounds.h"
#include "query/operators/stream.h"

namespace quorvane {

/// Runs the morsels of the current round in parallel. Returns map(batch) for each batch that has rows, in order.
template <class Map>
auto map_batches(const Stream& input, const Rounds& round, CallContext& context, Map map) {
  using Results = std::vector<std::invoke_result_t<Map, const arrow::RecordBatch&>>;
  std::vector<Results> of_morsels(round.size());
  parallel_for(context, round.size(), [&](size_t i) {
    input.produce(round.first() + i, [&](const BatchPtr& batch) {
      if (batch->num_rows() > 0) of_morsels[i].push_back(map(*batch));
      return true;
    });
  });
  Results all;
  for (Results& results : of_morsels) std::ranges::move(results, std::back_inserter(all));
  return all;
}

}  // namespace quorvane
