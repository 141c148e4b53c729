#include "query/executor/streaming.h"

#include <arrow/record_batch.h>

#include "query/executor/execute_sql.h"
#include "query/executor/select/query.h"

namespace quorvane {
namespace {

constexpr int64_t kSliceRows = 65536;

bool is_streamable(const sql::SqlStatement& statement) {
  const auto* select = statement.as<sql::SelectStatement>();
  if (!select || !select->from || !select->from->is<sql::NamedTable>()) return false;
  auto is_aggregate = [](const sql::SelectColumn& item) { return item.is<sql::Aggregate>(); };
  return select->joins.empty() && !select->distinct && select->group_by.empty() && !select->having &&
         select->order_by.empty() && !select->limit && !select->offset &&
         std::ranges::none_of(select->columns, is_aggregate);
}

}  // namespace

StreamingSelectOutcome execute_streaming_select(const sql::SqlStatement& statement, ExecutorContext& context,
                                                BatchSink& sink) {
  if (!is_streamable(statement)) return std::nullopt;
  uint64_t rows = 0;
  auto begin = [&](const ArrowSchemaPtr& schema) { sink.begin(schema); };
  auto write = [&](const BatchPtr& batch) {
    rows += batch->num_rows();
    return sink.write(batch);
  };
  auto stream = [&] {
    stream_query(statement, context, begin, write);
    return ExecutionResult{};
  };
  execute_as_statement(stream, context);
  return rows;
}

uint64_t deliver_in_slices(const BatchPtr& batch, BatchSink& sink) {
  sink.begin(batch->schema());
  int64_t delivered = 0;
  bool wants_more;
  do {
    const BatchPtr slice = batch->num_rows() <= kSliceRows ? batch : batch->Slice(delivered, kSliceRows);
    delivered += slice->num_rows();
    wants_more = sink.write(slice);
  } while (wants_more && delivered < batch->num_rows());
  return delivered;
}

}  // namespace quorvane
