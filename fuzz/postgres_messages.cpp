// Any bytes are safe to parse as a PostgreSQL message, and the values of a Bind are safe to decode as any type.
// The first byte of an input is the type of its message, or 0 for a start-up packet.

#include "fuzz.h"
#include "server/postgres/messages.h"
#include "server/postgres/parameters.h"
#include "server/postgres/types.h"

namespace quorvane::fuzz {

using namespace std::string_literals;

std::vector<std::string> seeds() {
  return {
      "\0\0\3\0\2user\0me\0_pq_.option\0on\0\0"s,
      "QSELECT 1\0"s,
      "Pname\0SELECT $1\0\0\1\0\0\0\x17"s,
      "Bportal\0name\0\0\2\0\0\0\1\0\2\0\0\0\6\\x01ab\0\0\0\4\0\0\0\7\0\1\0\1"s,
      "DPportal\0"s,
      "Eportal\0\0\0\0\0"s,
      "CSname\0"s,
  };
}

void run(std::string_view input) {
  using namespace postgres;
  if (input.empty()) return;
  if (input[0] == '\0') {
    parse_startup_packet(input.substr(1));
    return;
  }
  const FrontendMessage message = parse_frontend_message(input[0], input.substr(1));
  const auto* bind = std::get_if<Bind>(&message);
  if (!bind) return;
  for (const PgType& type : {kUnknown, kBool, kBytea, kInt2, kInt8, kFloat4, kNumeric, kDate, kTimestamp}) {
    try {
      decode_parameters(scan_statements("SELECT $1, $2"), std::array{type.oid, type.oid}, *bind);
    } catch (const ParameterError&) {
    }
  }
}

}  // namespace quorvane::fuzz
