#include "query/ast/notation.h"

#include <charconv>
#include <cmath>
#include <nlohmann/json.hpp>

#include "base/assert.h"
#include "base/numbers.h"
#include "base/strings.h"

namespace quorvane::sql {
namespace {

/// Returns the shortest digits that read back, always with a point or an exponent: 1.0, 1e20, 1e-5.
template <class Float>
std::string float_text(Float number) {
  if (!std::isfinite(number)) return number_to_text(number);
  char buffer[32];
  const std::string_view text(buffer,
                              std::to_chars(buffer, std::end(buffer), number, std::chars_format::scientific).ptr);
  const size_t mark = text.find('e');
  const int32_t exponent = *parse_number<int32_t>(text.substr(mark + 1));
  if (exponent < -4 || exponent > 15) return concat(text.substr(0, mark), 'e', exponent);
  const std::string plain = number_to_text(number);
  return plain.find('.') == plain.npos ? plain + ".0" : plain;
}

}  // namespace

void TreeText::open_kind(std::string_view name) {
  if (is_json_) open_tag(name);
}

void TreeText::open_record(std::string_view name) {
  put("", name);
  put("{", " { ");
}

void TreeText::field(std::string_view name) {
  unit(name);
  put(":", ": ");
}

void TreeText::open_tag(std::string_view name) {
  put("{", "");
  unit(name);
  put(":", "(");
}

void TreeText::unit(std::string_view name) {
  put("\"", "");
  text_ += name;
  put("\"", "");
}

void TreeText::string(std::string_view string) {
  text_ += '"';
  for (const char byte : string) {
    if (byte == '"' || byte == '\\' || static_cast<uint8_t>(byte) < ' ' || (byte == '\x7f' && !is_json_)) {
      escape(byte);
    } else {
      text_ += byte;
    }
  }
  text_ += '"';
}

void TreeText::escape(char byte) {
  text_ += '\\';
  const std::string_view short_forms = is_json_ ? "\"\\\t\r\n\b\f" : "\"\\\t\r\n";
  if (const size_t form = short_forms.find(byte); form != short_forms.npos) {
    text_ += "\"\\trnbf"[form];
    return;
  }
  constexpr std::string_view kDigits = "0123456789abcdef";
  put("u00", "u{");
  if (is_json_ || byte >= 16) text_ += kDigits[byte / 16];
  text_ += kDigits[byte % 16];
  put("", "}");
}

void TreeText::number(float value) { text_ += is_json_ && !std::isfinite(value) ? "null" : float_text(value); }

void TreeText::number(double value) { text_ += is_json_ && !std::isfinite(value) ? "null" : float_text(value); }

void TreeText::value(const Value& value) {
  if (value.is_null()) return unit("Null");
  open_tag(value_kind_name(value.kind()));
  payload(value);
  close_tag();
}

void TreeText::payload(const Value& content) {
  switch (content.kind()) {
    case ValueKind::boolean:
      return boolean(content.as_bool());
    case ValueKind::uint64:
      return number(content.as_uint64());
    case ValueKind::float32:
      return number(static_cast<float>(content.as_double()));
    case ValueKind::float64:
      return number(content.as_double());
    case ValueKind::string:
      return string(content.as_bytes());
    case ValueKind::binary:
    case ValueKind::blob:
    case ValueKind::fixed_list:
      return list(content.as_bytes(), [&](uint8_t byte) { number(uint64_t{byte}); });
    case ValueKind::json:
      text_ += content.as_json().dump();
      return;
    case ValueKind::array:
      return list(content.as_array(), [&](const Value& element) { value(element); });
    case ValueKind::null:
    case ValueKind::int8:
    case ValueKind::int16:
    case ValueKind::int32:
    case ValueKind::int64:
    case ValueKind::uint8:
    case ValueKind::uint16:
    case ValueKind::uint32:
    case ValueKind::timestamp:
    case ValueKind::date:
      return number(content.as_int64());
  }
  unreachable();
}

}  // namespace quorvane::sql
