#include "query/expressions/score_lookup.h"

#include "base/gallop.h"
#include "query/expressions/kernel.h"

namespace quorvane {

BoundPtr make_score_lookup(BoundPtr id, std::shared_ptr<const SubqueryResult> ids,
                           std::shared_ptr<const SubqueryResult> scores) {
  return make_call(arrow::float64(), {std::move(id)}, [ids, scores](const Arguments& arguments) {
    const std::span<const int64_t> scored(ids->filled()->data()->GetValues<int64_t>(1), ids->filled()->length());
    const double* values = scores->filled()->data()->GetValues<double>(1);
    const auto& wanted = static_cast<const arrow::Int64Array&>(arguments[0]);
    FixedWriter<double> out(arrow::float64(), arguments.rows);
    size_t at = 0;
    for (int64_t row = 0; row < arguments.rows; ++row) {
      // A scan gives ascending ids, so the search goes on from the previous one.
      const int64_t next = wanted.Value(row);
      at = gallop(scored, at > 0 && scored[at - 1] >= next ? 0 : at, next);
      out[row] = wanted.IsValid(row) && at < scored.size() && scored[at] == next ? values[at] : 0;
    }
    return out.finish();
  });
}

}  // namespace quorvane
