// The reply to DoGet. A producer thread runs the statement, and a queue of two batches lies between it and the gRPC
// thread that sends them. A slow client therefore stops the producer, and holds only the few batches on their way.
#pragma once

#include <arrow/record_batch.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <thread>

#include "flight/calls.h"
#include "query/executor/streaming.h"

namespace quorvane::flight {

class QueryResultReader final : public arrow::RecordBatchReader, private BatchSink {
 public:
  /// Starts the producer.
  QueryResultReader(std::string sql, RunningCalls&);
  /// Stops the producer and joins it.
  ~QueryResultReader() override;

  /// Blocks until the schema is known, or returns the error that came instead. Call it before the others.
  arrow::Status wait_for_schema();

  ArrowSchemaPtr schema() const override { return schema_; }

  /// Returns batches of about 2 MiB at most, then null or the statement's error.
  arrow::Status ReadNext(BatchPtr*) override;

 private:
  void produce(const std::string& sql, RunningCalls&);
  void execute(const std::string& sql, RunningCalls&);
  void begin(const ArrowSchemaPtr&) override;
  bool write(const BatchPtr&) override;
  bool enqueue(BatchPtr);

  SingleCall call_;

  std::mutex mutex_;  // Guards what follows, but for the thread. The schema never changes once it is set.
  std::condition_variable changed_;
  ArrowSchemaPtr schema_;
  std::deque<BatchPtr> queue_;
  std::optional<arrow::Status> outcome_;  // Set when the producer has ended.
  bool is_abandoned_ = false;

  std::thread producer_;
};

}  // namespace quorvane::flight
