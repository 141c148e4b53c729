#include "storage/side_files/value_codec.h"

#include <array>
#include <nlohmann/json.hpp>

#include "base/assert.h"
#include "base/error.h"

namespace quorvane {
namespace {

constexpr int kDeepestNesting = 128;

/// Gives the width of each kind that holds an integer, and 0 for the others.
constexpr std::array<uint8_t, kValueKindCount> kIntegerWidths = {0, 1, 1, 2, 4, 8, 1, 2, 4, 8,
                                                                 0, 0, 0, 0, 0, 0, 0, 8, 4, 0};

Value read_integer(ByteReader& in, ValueKind kind, size_t width) {
  uint64_t bits = 0;
  std::memcpy(&bits, in.bytes(width).data(), width);
  if (kind == ValueKind::boolean) return Value::boolean(bits);
  if (kind >= ValueKind::uint8 && kind <= ValueKind::uint64) return Value::integer(kind, static_cast<int64_t>(bits));
  size_t spare_bits = 64 - 8 * width;
  return Value::integer(kind, static_cast<int64_t>(bits << spare_bits) >> spare_bits);
}

Value parse_document(std::string_view text) {
  auto refuse_deep_nesting = [](int depth, Json::parse_event_t, Json&) {
    if (depth > kDeepestNesting) throw Error{ErrorKind::invalid_data, "JSON value is nested too deeply"};
    return true;
  };
  Json document = Json::parse(text, refuse_deep_nesting, false);
  if (document.is_discarded()) throw Error{ErrorKind::invalid_data, "Invalid JSON value"};
  return Value::json(std::move(document));
}

}  // namespace

template <class Tag, class Length>
void ValueCodec<Tag, Length>::write(ByteWriter& out, const Value& value) {
  out.write<Tag>(static_cast<Tag>(value.kind()));
  if (size_t width = kIntegerWidths[static_cast<size_t>(value.kind())]) {
    int64_t number = value.as_int64();
    return out.bytes({reinterpret_cast<const char*>(&number), width});
  }
  switch (value.kind()) {
    case ValueKind::null:
      return;
    case ValueKind::float32:
      return out.write<float>(static_cast<float>(value.as_double()));
    case ValueKind::float64:
      return out.write<double>(value.as_double());
    case ValueKind::json:
      return out.sized_bytes<Length>(value.as_json().dump());
    case ValueKind::array:
      out.write<Length>(static_cast<Length>(value.as_array().size()));
      for (const Value& element : value.as_array()) write(out, element);
      return;
    case ValueKind::boolean:
    case ValueKind::int8:
    case ValueKind::int16:
    case ValueKind::int32:
    case ValueKind::int64:
    case ValueKind::uint8:
    case ValueKind::uint16:
    case ValueKind::uint32:
    case ValueKind::uint64:
    case ValueKind::string:
    case ValueKind::binary:
    case ValueKind::blob:
    case ValueKind::fixed_list:
    case ValueKind::timestamp:
    case ValueKind::date:
      return out.sized_bytes<Length>(value.as_bytes());
  }
  unreachable();
}

template <class Tag, class Length>
Value ValueCodec<Tag, Length>::read(ByteReader& in, int depth) {
  Tag tag = in.read<Tag>();
  if (tag >= kValueKindCount) throw Error{ErrorKind::invalid_data, "Invalid UPDATE value tag"};
  return read_payload(in, static_cast<ValueKind>(tag), depth);
}

template <class Tag, class Length>
Value ValueCodec<Tag, Length>::read_payload(ByteReader& in, ValueKind kind, int depth) {
  if (size_t width = kIntegerWidths[static_cast<size_t>(kind)]) return read_integer(in, kind, width);
  switch (kind) {
    case ValueKind::float32:
      return Value::float32(in.read<float>());
    case ValueKind::float64:
      return Value::float64(in.read<double>());
    case ValueKind::string:
      return Value::string(std::string(checked_utf8(in.sized_bytes<Length>())));
    case ValueKind::binary:
      return Value::binary(std::string(in.sized_bytes<Length>()));
    case ValueKind::blob:
      return Value::blob(std::string(in.sized_bytes<Length>()));
    case ValueKind::fixed_list:
      return Value::fixed_list(std::string(in.sized_bytes<Length>()));
    case ValueKind::json:
      return parse_document(in.sized_bytes<Length>());
    case ValueKind::array: {
      if (depth == kDeepestNesting) throw Error{ErrorKind::invalid_data, "Array value is nested too deeply"};
      std::vector<Value> elements;
      for (Length left = in.read<Length>(); left > 0; --left) elements.push_back(read(in, depth + 1));
      return Value::array(std::move(elements));
    }
    case ValueKind::null:
    case ValueKind::boolean:
    case ValueKind::int8:
    case ValueKind::int16:
    case ValueKind::int32:
    case ValueKind::int64:
    case ValueKind::uint8:
    case ValueKind::uint16:
    case ValueKind::uint32:
    case ValueKind::uint64:
    case ValueKind::timestamp:
    case ValueKind::date:
      return {};
  }
  unreachable();
}

template struct ValueCodec<uint8_t, uint32_t>;
template struct ValueCodec<uint32_t, uint64_t>;

std::string_view checked_utf8(std::string_view bytes) {
  if (!is_utf8(bytes)) throw Error{ErrorKind::invalid_data, "Text is not UTF-8"};
  return bytes;
}

}  // namespace quorvane
