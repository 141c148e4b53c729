#include "flight/service.h"

#include <arrow/buffer.h>

#include "base/error.h"
#include "flight/result_stream.h"
#include "query/executor/execute_sql.h"
#include "query/session/statement_cache.h"
#include "server/server_options.h"

namespace quorvane::flight {
namespace {

namespace af = arrow::flight;
using arrow::Status;

constexpr size_t kCachedSchemas = 256;

/// Runs the body of a call. An exception becomes the status INTERNAL.
Status answer(FunctionRef<Status()> body) {
  try {
    return body();
  } catch (const std::exception& error) {
    return af::MakeFlightError(af::FlightStatusCode::Internal, error.what());
  }
}

}  // namespace

FlightQueryService::FlightQueryService(const DatabasePtr& root)
    : calls_({.root = root, .table = {root, std::string(kServedTable)}}), schemas_(kCachedSchemas) {}

ArrowSchemaPtr FlightQueryService::describe(std::string_view sql) {
  auto last_statement = [&] {
    const StatementList statements = parsed_statements(sql);
    if (statements->empty()) throw no_statement_to_execute();
    return statements->back();
  };
  ArrowSchemaPtr schema;
  SingleCall call;
  calls_.run(call, [&](ExecutorContext& context) {
    schema = schemas_.describe(sql, last_statement, context);
    return ExecutionResult{};
  });
  return schema;
}

Status FlightQueryService::ListFlights(const Call&, const af::Criteria*, std::unique_ptr<af::FlightListing>* listing) {
  *listing = std::make_unique<af::SimpleFlightListing>(std::vector<af::FlightInfo>{});
  return Status::OK();
}

Status FlightQueryService::GetFlightInfo(const Call&, const Descriptor& request,
                                         std::unique_ptr<af::FlightInfo>* info) {
  if (!is_utf8(request.cmd)) return Status::Invalid("FlightDescriptor.cmd must be valid UTF-8 SQL");
  if (trim(request.cmd).empty()) return Status::Invalid("Empty SQL");
  return answer([&] {
    constexpr int64_t kUnknownTotal = -1;
    af::FlightEndpoint endpoint;
    endpoint.ticket = af::Ticket{request.cmd};
    *info = std::make_unique<af::FlightInfo>(
        take(af::FlightInfo::Make(*describe(request.cmd), request, {endpoint}, kUnknownTotal, kUnknownTotal)));
    return Status::OK();
  });
}

Status FlightQueryService::PollFlightInfo(const Call& call, const Descriptor& request,
                                          std::unique_ptr<af::PollInfo>* poll) {
  std::unique_ptr<af::FlightInfo> info;
  ARROW_RETURN_NOT_OK(GetFlightInfo(call, request, &info));
  *poll = std::make_unique<af::PollInfo>();
  (*poll)->info = std::move(info);
  (*poll)->progress = 1.0;
  return Status::OK();
}

Status FlightQueryService::GetSchema(const Call&, const Descriptor& request,
                                     std::unique_ptr<af::SchemaResult>* schema) {
  if (!is_utf8(request.cmd)) return Status::Invalid("cmd must be valid UTF-8 SQL");
  return answer([&] { return af::SchemaResult::Make(*describe(request.cmd)).Value(schema); });
}

Status FlightQueryService::DoGet(const Call&, const af::Ticket& request,
                                 std::unique_ptr<af::FlightDataStream>* stream) {
  if (!is_utf8(request.ticket)) return Status::Invalid("Ticket must be valid UTF-8 SQL");
  if (trim(request.ticket).empty()) return Status::Invalid("Empty SQL in ticket");
  return answer([&] {
    auto reader = std::make_shared<QueryResultReader>(request.ticket, calls_);
    ARROW_RETURN_NOT_OK(reader->wait_for_schema());
    *stream = std::make_unique<af::RecordBatchStream>(reader);
    return Status::OK();
  });
}

Status FlightQueryService::DoPut(const Call&, std::unique_ptr<af::FlightMessageReader>,
                                 std::unique_ptr<af::FlightMetadataWriter>) {
  return Status::NotImplemented("do_put not yet implemented");
}

Status FlightQueryService::DoExchange(const Call&, std::unique_ptr<af::FlightMessageReader>,
                                      std::unique_ptr<af::FlightMessageWriter>) {
  return Status::NotImplemented("do_exchange not implemented");
}

Status FlightQueryService::DoAction(const Call&, const af::Action& action, std::unique_ptr<af::ResultStream>* results) {
  const std::string_view sql = action.body ? std::string_view(*action.body) : "";
  if (!is_utf8(sql)) return Status::Invalid("Action body must be valid UTF-8 SQL");
  return answer([&] {
    SingleCall call;
    const ExecutionResult result =
        calls_.run(call, [&](ExecutorContext& context) { return execute_sql(sql, context); });
    const uint64_t rows = result.batch ? result.batch->num_rows() : result.affected;
    const af::Result body{arrow::Buffer::FromString(concat(R"({"affected_rows":)", rows, '}'))};
    *results = std::make_unique<af::SimpleResultStream>(std::vector{body});
    return Status::OK();
  });
}

Status FlightQueryService::ListActions(const Call&, std::vector<af::ActionType>* actions) {
  *actions = {{"sql", "Execute DML/DDL. Body = UTF-8 SQL. Returns {affected_rows:N}."}};
  return Status::OK();
}

}  // namespace quorvane::flight
