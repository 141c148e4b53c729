#include "files/json/json_reader.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <charconv>

#include "base/stack.h"

namespace quorvane {
namespace {

constexpr int kDeepestNesting = 256;
constexpr uint64_t kValuesPerCancelCheck = 16384;
constexpr std::string_view kEscapeLetters = "\"\\/bfnrt", kEscapedBytes = "\"\\/\b\f\n\r\t";

/// Reads \uXXXX.
std::optional<uint16_t> code_unit(const char* at) {
  uint16_t unit;
  if (at[0] != '\\' || at[1] != 'u' || std::from_chars(at + 2, at + 6, unit, 16).ptr != at + 6) return std::nullopt;
  return unit;
}

}  // namespace

char* JsonValue::unescape(char* out) const {
  if (kind != Kind::escaped_string) return out + text().copy(out, size);
  for (const char* at = begin; at < begin + size;) {
    if (*at != '\\') {
      *out++ = *at++;
    } else if (const auto unit = code_unit(at)) {
      at += 6;
      uint32_t point = *unit;
      if (const auto trail = code_unit(at); trail && U16_IS_LEAD(point) && U16_IS_TRAIL(*trail)) {
        point = U16_GET_SUPPLEMENTARY(point, *trail);
        at += 6;
      }
      size_t length = 0;
      U8_APPEND_UNSAFE(out, length, point);
      out += length;
    } else {
      *out++ = kEscapedBytes[kEscapeLetters.find(at[1])];
      at += 2;
    }
  }
  return out;
}

std::string JsonValue::unescaped() const {
  std::string value(size, '\0');
  value.resize(unescape(value.data()) - value.data());
  return value;
}

JsonValue JsonReader::escaped_string(const char* begin) {
  for (; *at_ != '"'; at_ = find_special_in_string(at_ + 2)) {
    if (*at_ != '\\') fail("a string is not closed, or holds a control character");
    if (kEscapeLetters.find(at_[1]) == kEscapeLetters.npos && !code_unit(at_)) fail("invalid escape");
  }
  return {begin, static_cast<uint64_t>(at_++ - begin), JsonValue::Kind::escaped_string};
}

JsonValue JsonReader::word_or_nested() {
  const char first = peek();
  const char* begin = at_;
  if (first == '{' || first == '[') {
    if (++depth_ > kDeepestNesting || !has_stack_room()) fail("nested too deeply");
    if (context_ && ++nested_values_ % kValuesPerCancelCheck == 0) context_->check_cancelled();
    if (first == '{')
      for_each_member([&](JsonValue) { value(); });
    else
      for_each_element([&] { value(); });
    --depth_;
    return {begin, static_cast<uint64_t>(at_ - begin), first == '{' ? JsonValue::Kind::object : JsonValue::Kind::array};
  }
  for (std::string_view word : {"null", "true", "false"}) {
    if (!std::string_view(at_, end_).starts_with(word)) continue;
    at_ += word.size();
    return {begin, word.size(), first == 'n' ? JsonValue::Kind::null : JsonValue::Kind::boolean};
  }
  fail("expected a value");
}

void JsonReader::fail(std::string_view problem) const { throw JsonSyntaxError(problem, at_); }

}  // namespace quorvane
