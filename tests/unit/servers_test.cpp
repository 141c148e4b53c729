// What the servers do for clients and column types that Python's drivers and our tables cannot produce.

#include <arrow/flight/client.h>
#include <arrow/json/from_string.h>
#include <arrow/record_batch.h>
#include <doctest/doctest.h>

#include "base/error.h"
#include "flight/service.h"
#include "server/postgres/rows.h"

namespace quorvane {
namespace {

using namespace std::string_literals;

/// Returns the bytes of the only cell of a DataRow.
std::string encoded(const TypePtr& type, std::string_view json, postgres::Format format) {
  constexpr size_t kBytesBeforeCell = 11;
  const ArrayPtr values = take(arrow::json::ArrayFromJSONString(type, concat('[', json, ']')));
  const BatchPtr batch = arrow::RecordBatch::Make(arrow::schema({arrow::field("v", type)}), 1, {values});
  return postgres::RowEncoder(*batch, {{format}}).encode(0, 1).substr(kBytesBeforeCell);
}

TEST_CASE("a binary cell has the width of the PostgreSQL type that describes it") {
  using enum postgres::Format;
  const std::tuple<TypePtr, std::string, std::string_view, std::string, std::string> cases[] = {
      {arrow::int8(), "-2", "int2", "-2", "\xff\xfe"},
      {arrow::uint16(), "258", "int2", "258", "\1\2"},
      {arrow::uint32(), "258", "int4", "258", "\0\0\1\2"s},
      {arrow::uint64(), "258", "int8", "258", "\0\0\0\0\0\0\1\2"s},
      {arrow::float16(), "1.5", "float4", "1.5", "\x3f\xc0\0\0"s},
      {arrow::date64(), "946771200000", "date", "2000-01-02", "\0\0\0\1"s},
      {arrow::timestamp(arrow::TimeUnit::NANO), "946684800000001000", "timestamp", "2000-01-01 00:00:00.000001",
       "\0\0\0\0\0\0\0\1"s},
  };
  for (const auto& [type, json, name, as_text, as_binary] : cases) {
    CHECK(std::string(postgres::pg_type_for_arrow(*type).name) == std::string(name));
    CHECK(encoded(type, json, text) == as_text);
    CHECK(encoded(type, json, binary) == as_binary);
  }
  CHECK(encoded(arrow::uint16(), "40000", text) == "40000");
  CHECK_THROWS_WITH(encoded(arrow::uint16(), "40000", binary), doctest::Contains("too large"));
}

TEST_CASE("PollFlightInfo answers with a query that is complete") {
  namespace af = arrow::flight;
  flight::FlightQueryService service(Database::open("quorvane_memory:poll"));
  check(service.Init(af::FlightServerOptions(take(af::Location::ForGrpcTcp("127.0.0.1", 0)))));
  const auto client = take(af::FlightClient::Connect(take(af::Location::ForGrpcTcp("127.0.0.1", service.port()))));

  const auto poll = take(client->PollFlightInfo(af::FlightDescriptor::Command("SELECT 1")));
  CHECK(poll->info->endpoints().at(0).ticket.ticket == "SELECT 1");
  CHECK((poll->progress == 1.0 && !poll->descriptor && !poll->expiration_time));
  CHECK(client->PollFlightInfo(af::FlightDescriptor::Command(" ")).status().IsInvalid());
  check(service.Shutdown());
}

}  // namespace
}  // namespace quorvane
