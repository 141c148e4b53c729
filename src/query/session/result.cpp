#include "query/session/result.h"

#include <arrow/record_batch.h>
#include <arrow/type.h>

#include "data/array_writer.h"

namespace quorvane {

BatchPtr result_to_record_batch(const ExecutionResult& result) {
  if (result.batch) return result.batch;
  FixedWriter<int64_t> count(arrow::int64(), 1);
  count[0] = static_cast<int64_t>(result.affected);
  return arrow::RecordBatch::Make(arrow::schema({arrow::field("result", arrow::int64(), false)}), 1, {count.finish()});
}

}  // namespace quorvane
