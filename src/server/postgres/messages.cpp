#include "server/postgres/messages.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/error.h"
#include "server/postgres/big_endian.h"

namespace quorvane::postgres {
namespace {

constexpr uint16_t kMajorVersion = 3;
constexpr uint32_t kCancelRequestCode = 80877102;
constexpr uint32_t kSslRequestCode = 80877103;
constexpr uint32_t kGssRequestCode = 80877104;

constexpr std::string_view kMalformed = "Malformed message";

[[noreturn]] void refuse_message() { throw Error{ErrorKind::invalid_data, kMalformed}; }

class FieldReader {
 public:
  explicit FieldReader(std::string_view body) : reader_(body, kMalformed) {}

  template <class T>
  T number() {
    return load_big_endian<T>(reader_.bytes(sizeof(T)).data());
  }

  std::string_view string() {
    const std::string_view text = reader_.bytes(reader_.rest().find('\0'));
    reader_.bytes(1);
    return text;
  }

  std::optional<std::string_view> value() {
    const auto length = number<int32_t>();
    if (length < -1) refuse_message();
    return length == -1 ? std::nullopt : std::optional(reader_.bytes(length));
  }

  /// Reads a 16-bit count and so many items. The vector grows with the items that are really there.
  template <class Read>
  auto list(Read read) {
    std::vector<decltype(read())> items;
    for (auto count = number<uint16_t>(); count > 0; --count) items.push_back(read());
    return items;
  }

  Formats formats() {
    return {list([&] { return number<uint16_t>() == 1 ? Format::binary : Format::text; })};
  }

  Target target() {
    const char kind = number<char>();
    if (kind != 'S' && kind != 'P') refuse_message();
    return {.is_portal = kind == 'P', .name = string()};
  }

  void expect_end() const {
    if (reader_.left() > 0) refuse_message();
  }

 private:
  ByteReader reader_;
};

// Braces evaluate their elements from left to right.
FrontendMessage read_fields(char type, FieldReader& in) {
  switch (type) {
    case 'Q':
      return Query{in.string()};
    case 'P':
      return Parse{in.string(), in.string(), in.list([&] { return in.number<Oid>(); })};
    case 'B':
      return Bind{in.string(), in.string(), in.formats(), in.list([&] { return in.value(); }), in.formats()};
    case 'D':
      return Describe{in.target()};
    case 'C':
      return Close{in.target()};
    case 'E': {
      const Execute execute{in.string()};
      in.number<int32_t>();  // The row limit: a portal always runs to its end.
      return execute;
    }
    case 'H':
      return Flush{};
    case 'S':
      return Sync{};
    case 'X':
      return Terminate{};
    default:
      refuse_message();
  }
}

}  // namespace

StartupPacket parse_startup_packet(std::string_view body) {
  FieldReader in(body);
  const auto code = in.number<uint32_t>();
  if (code == kCancelRequestCode) return CancelRequest{};
  if (code == kSslRequestCode || code == kGssRequestCode) return EncryptionRequest{};
  if (code >> 16 != kMajorVersion) refuse_message();

  Startup startup{static_cast<uint16_t>(code), {}};
  for (std::string_view name; !(name = in.string()).empty(); in.string())
    if (name.starts_with("_pq_.")) startup.protocol_options.push_back(name);
  in.expect_end();
  return startup;
}

FrontendMessage parse_frontend_message(char type, std::string_view body) {
  FieldReader in(body);
  FrontendMessage message = read_fields(type, in);
  in.expect_end();
  return message;
}

BackendMessage::BackendMessage(Backend type) : type_(type) {}

BackendMessage& BackendMessage::byte(char value) {
  body_ += value;
  return *this;
}

BackendMessage& BackendMessage::int16(uint16_t number) {
  append_big_endian<uint16_t>(body_, number);
  return *this;
}

BackendMessage& BackendMessage::int32(uint32_t number) {
  append_big_endian<uint32_t>(body_, number);
  return *this;
}

BackendMessage& BackendMessage::string(std::string_view text) {
  std::ranges::remove_copy(text, std::back_inserter(body_), '\0');
  return byte('\0');
}

void BackendMessage::append_to(std::string& output) const {
  output += static_cast<char>(type_);
  append_big_endian<uint32_t>(output, sizeof(uint32_t) + body_.size());
  output += body_;
}

}  // namespace quorvane::postgres
