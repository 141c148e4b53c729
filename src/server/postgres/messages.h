// The messages of the PostgreSQL frontend/backend protocol, version 3.
//
//   start-up packet     u32 length | u32 version or request | name \0 value \0 … \0
//   any other message   u8 type | u32 length | body
//
// Numbers are big-endian, and a length counts itself but not the type.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace quorvane::postgres {

using Oid = uint32_t;

enum class Format : uint16_t { text, binary };

/// The format codes of a Bind message: none for all text, one for all values, or one for each.
struct Formats {
  std::vector<Format> codes = {};

  Format operator[](size_t position) const {
    if (codes.size() == 1) return codes[0];
    return position < codes.size() ? codes[position] : Format::text;
  }
};

// From the client. The texts are borrowed from the message's bytes.

struct Startup {
  uint16_t minor_version;
  std::vector<std::string_view> protocol_options;  // The names that begin with "_pq_.".
};
struct EncryptionRequest {};
struct CancelRequest {};

using StartupPacket = std::variant<Startup, EncryptionRequest, CancelRequest>;

struct Query {
  std::string_view text;
};

struct Parse {
  std::string_view statement, text;
  std::vector<Oid> parameter_types;
};

struct Bind {
  std::string_view portal, statement;
  Formats parameter_formats;
  std::vector<std::optional<std::string_view>> parameters;  // Nothing stands for NULL.
  Formats result_formats;
};

/// Names a prepared statement or a portal.
struct Target {
  bool is_portal;
  std::string_view name;
};
struct Describe : Target {};
struct Close : Target {};

struct Execute {
  std::string_view portal;
};

struct Flush {};
struct Sync {};
struct Terminate {};

using FrontendMessage = std::variant<Query, Parse, Bind, Describe, Close, Execute, Flush, Sync, Terminate>;

/// These take the bytes behind the length, and throw an Error of the kind invalid_data if they are malformed.
StartupPacket parse_startup_packet(std::string_view body);
FrontendMessage parse_frontend_message(char type, std::string_view body);

// To the client.

enum class Backend : char {
  authentication = 'R',
  backend_key_data = 'K',
  bind_complete = '2',
  close_complete = '3',
  command_complete = 'C',
  data_row = 'D',
  empty_query_response = 'I',
  error_response = 'E',
  negotiate_protocol_version = 'v',
  no_data = 'n',
  parameter_description = 't',
  parameter_status = 'S',
  parse_complete = '1',
  ready_for_query = 'Z',
  row_description = 'T',
};

/// Builds one message, field by field.
class BackendMessage {
 public:
  explicit BackendMessage(Backend type);

  BackendMessage& byte(char);
  BackendMessage& int16(uint16_t);
  BackendMessage& int32(uint32_t);
  /// Appends a text and its terminator. A NUL inside it would end it early, and is left out.
  BackendMessage& string(std::string_view);

  void append_to(std::string& output) const;

 private:
  Backend type_;
  std::string body_;
};

}  // namespace quorvane::postgres
