// The Arrow Flight calls for one database directory.
//
// SQL travels where Flight carries opaque bytes: as the command of a descriptor, as a ticket, and as the body of an
// action. Every call has a session of its own. Nobody is authenticated.
#pragma once

#include <arrow/flight/server.h>

#include "flight/calls.h"
#include "query/executor/describe.h"

namespace quorvane::flight {

class FlightQueryService final : public arrow::flight::FlightServerBase {
 public:
  using Call = arrow::flight::ServerCallContext;
  using Descriptor = arrow::flight::FlightDescriptor;

  explicit FlightQueryService(const DatabasePtr& root);

  void cancel_all_calls() { calls_.cancel_all(); }

  arrow::Status ListFlights(const Call&, const arrow::flight::Criteria*,
                            std::unique_ptr<arrow::flight::FlightListing>*) override;
  arrow::Status GetFlightInfo(const Call&, const Descriptor&, std::unique_ptr<arrow::flight::FlightInfo>*) override;
  arrow::Status PollFlightInfo(const Call&, const Descriptor&, std::unique_ptr<arrow::flight::PollInfo>*) override;
  arrow::Status GetSchema(const Call&, const Descriptor&, std::unique_ptr<arrow::flight::SchemaResult>*) override;
  arrow::Status DoGet(const Call&, const arrow::flight::Ticket&,
                      std::unique_ptr<arrow::flight::FlightDataStream>*) override;
  arrow::Status DoPut(const Call&, std::unique_ptr<arrow::flight::FlightMessageReader>,
                      std::unique_ptr<arrow::flight::FlightMetadataWriter>) override;
  arrow::Status DoExchange(const Call&, std::unique_ptr<arrow::flight::FlightMessageReader>,
                           std::unique_ptr<arrow::flight::FlightMessageWriter>) override;
  arrow::Status DoAction(const Call&, const arrow::flight::Action&,
                         std::unique_ptr<arrow::flight::ResultStream>*) override;
  arrow::Status ListActions(const Call&, std::vector<arrow::flight::ActionType>*) override;

 private:
  /// Returns the schema of the text's last statement.
  ArrowSchemaPtr describe(std::string_view sql);

  RunningCalls calls_;
  ResultSchemaCache schemas_;
};

}  // namespace quorvane::flight
