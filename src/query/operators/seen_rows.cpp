#include "query/operators/seen_rows.h"

#include <arrow/record_batch.h>

#include "data/take_rows.h"
#include "query/operators/columns.h"

namespace quorvane {

SeenRows::SeenRows(const arrow::Schema& schema) : layout_(types_at(schema, all_positions(schema))) {}

BatchPtr SeenRows::keep_new(const BatchPtr& batch, CallContext& context) {
  std::vector<uint32_t> groups(batch->num_rows());
  std::vector<uint8_t> is_new(groups.size());
  table_.add(KeyWords(layout_, batch->columns(), groups.size()).keys(), groups.data(), is_new.data());
  std::vector<uint32_t> rows;
  for (uint32_t row = 0; row < groups.size(); ++row)
    if (is_new[row]) rows.push_back(row);
  return take_rows(*batch, rows, context);
}

}  // namespace quorvane
