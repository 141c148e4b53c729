#include "flight/result_stream.h"

#include <arrow/flight/types.h>
#include <arrow/util/byte_size.h>

#include "base/error.h"
#include "base/fork.h"
#include "base/numbers.h"
#include "query/ast/print.h"
#include "query/executor/execute_sql.h"
#include "query/session/statement_cache.h"

namespace quorvane::flight {
namespace {

constexpr size_t kQueuedBatches = 2;
constexpr uint64_t kMessageBytes = 2 << 20;

arrow::Status failed_stream_status(std::string_view message) {
  return arrow::flight::MakeFlightError(arrow::flight::FlightStatusCode::Internal,
                                        "Failed gRPC status: Internal error: " + sql::debug_quote(message));
}

}  // namespace

QueryResultReader::QueryResultReader(std::string sql, RunningCalls& calls)
    : producer_([this, sql = std::move(sql), &calls] { produce(sql, calls); }) {}

QueryResultReader::~QueryResultReader() {
  {
    std::lock_guard lock(mutex_);
    is_abandoned_ = true;
  }
  changed_.notify_all();
  call_.cancel();
  producer_.join();
}

arrow::Status QueryResultReader::wait_for_schema() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return schema_ || outcome_; });
  return schema_ ? arrow::Status::OK() : *outcome_;
}

arrow::Status QueryResultReader::ReadNext(BatchPtr* batch) {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return !queue_.empty() || outcome_; });
  *batch = nullptr;
  if (queue_.empty()) return *outcome_;
  *batch = std::move(queue_.front());
  queue_.pop_front();
  changed_.notify_all();
  return arrow::Status::OK();
}

void QueryResultReader::produce(const std::string& sql, RunningCalls& calls) {
  arrow::Status outcome;
  try {
    execute(sql, calls);
  } catch (const std::exception& error) {
    outcome = failed_stream_status(error.what());
  }
  std::lock_guard lock(mutex_);
  outcome_ = std::move(outcome);
  changed_.notify_all();
}

void QueryResultReader::execute(const std::string& sql, RunningCalls& calls) {
  StreamingSelectOutcome streamed;
  const ExecutionResult result = calls.run(call_, [&](ExecutorContext& context) {
    const StatementList statements = parsed_statements(sql);
    if (statements->size() == 1) streamed = execute_streaming_select(statements->front(), context, *this);
    return streamed ? ExecutionResult{} : execute_sql(*statements, context);
  });
  if (streamed) return;
  // Only now is it certain that the text has left no transaction open.
  const EngineGuard guard;
  deliver_in_slices(result_to_record_batch(result), *this);
}

void QueryResultReader::begin(const ArrowSchemaPtr& schema) {
  std::lock_guard lock(mutex_);
  schema_ = schema;
  changed_.notify_all();
}

bool QueryResultReader::write(const BatchPtr& batch) {
  // The schema has gone out already, so a column cannot change to its Large form any more.
  if (!batch->schema()->Equals(*schema_))
    throw Error{ErrorKind::invalid_data, "streaming scan met an unsupported batch after output started"};
  const uint64_t slices = divide_up(take(arrow::util::ReferencedBufferSize(*batch)), kMessageBytes);
  if (slices <= 1) return enqueue(batch);
  const int64_t slice_rows = divide_up(batch->num_rows(), slices);
  for (int64_t first = 0; first < batch->num_rows(); first += slice_rows)
    if (!enqueue(batch->Slice(first, slice_rows))) return false;
  return true;
}

bool QueryResultReader::enqueue(BatchPtr batch) {
  const EnginePause waiting_for_client;
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return queue_.size() < kQueuedBatches || is_abandoned_; });
  if (is_abandoned_) return false;
  queue_.push_back(std::move(batch));
  changed_.notify_all();
  return true;
}

}  // namespace quorvane::flight
