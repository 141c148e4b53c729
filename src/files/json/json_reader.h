// A validating pull parser for JSON. It builds no tree and copies nothing: a value is its kind and its text, which is
// what lets a file reader keep the digits of huge integers and the text of nested values.
#pragma once

#include <bit>
#include <string>
#include <string_view>

#include "base/call_context.h"
#include "base/error.h"
#include "files/input/text_values.h"

namespace quorvane {

struct JsonValue {
  enum class Kind : uint8_t { null, boolean, integer, floating, string, escaped_string, array, object };

  const char* begin = nullptr;  // Strings come without their quotes.
  uint64_t size : 56 = 0;
  Kind kind : 8 = Kind::null;

  std::string_view text() const { return {begin, size}; }
  bool is_string() const { return kind == Kind::string || kind == Kind::escaped_string; }

  /// Writes a string without its escapes, or the text of any other value, and returns the end. That takes at most
  /// `size` bytes. Half a surrogate pair becomes bytes that aren't UTF-8.
  char* unescape(char* out) const;
  std::string unescaped() const;
};

class JsonSyntaxError : public Error {
 public:
  JsonSyntaxError(std::string_view problem, const char* position)
      : Error{ErrorKind::invalid_data, "Not valid JSON: ", problem}, position(position) {}

  const char* position;
};

constexpr bool is_json_blank(char byte) { return byte == ' ' || byte == '\n' || byte == '\t' || byte == '\r'; }

/// Returns the next quote, backslash or control character.
QUORVANE_ALWAYS_INLINE const char* find_special_in_string(const char* at) {
  using Bytes = uint8_t __attribute__((vector_size(16)));
  for (;; at += 16) {
    const Bytes bytes = load<Bytes>(at);
    const auto is_special = (bytes == '"') | (bytes == '\\') | (bytes < 0x20);
    if (const uint64_t found = match_16_bytes(reinterpret_cast<const char*>(&is_special), -1))
      return at + std::countr_zero(found);
  }
}

/// The text must lie in a TextWindow, and be followed by a line feed or else be a whole value that was read before.
class JsonReader {
 public:
  /// With a context, reading a long text can be cancelled.
  explicit JsonReader(std::string_view text, CallContext* context = nullptr)
      : at_(text.begin()), end_(text.end()), context_(context) {}

  /// Skips blanks and returns the next byte, or NUL at the end.
  char peek() {
    while (at_ < end_ && is_json_blank(*at_)) ++at_;
    return at_ < end_ ? *at_ : '\0';
  }

  bool at_end() { return peek(), at_ == end_; }
  void expect_end() {
    if (!at_end()) fail("trailing characters");
  }

  QUORVANE_ALWAYS_INLINE JsonValue value() {
    const char first = peek();
    if (first == '"') return string();
    return first == '-' || is_ascii_digit(first) ? number() : word_or_nested();
  }

  /// Reads an object. For each member it calls visit(key), which must read the value.
  template <class Visit>
  void for_each_member(Visit&& visit) {
    for_each_item('}', [&] {
      if (peek() != '"') fail("expected a key in double quotes");
      const JsonValue key = string();
      if (!accept(':')) fail("expected ':'");
      visit(key);
    });
  }

  /// Reads an array. For each element it calls visit(), which must read the element.
  template <class Visit>
  void for_each_element(Visit&& visit) {
    for_each_item(']', visit);
  }

 private:
  bool accept(char byte) { return peek() == byte && ++at_; }

  template <class Visit>
  void for_each_item(char closing, Visit&& visit) {
    peek();
    ++at_;
    if (accept(closing)) return;
    do visit();
    while (accept(','));
    if (!accept(closing)) fail(closing == '}' ? "expected ',' or '}'" : "expected ',' or ']'");
  }

  QUORVANE_ALWAYS_INLINE JsonValue string() {
    const char* begin = at_ + 1;
    at_ = find_special_in_string(begin);
    if (*at_ != '"') return escaped_string(begin);
    return {begin, static_cast<uint64_t>(at_++ - begin), JsonValue::Kind::string};
  }

  QUORVANE_ALWAYS_INLINE void digits() {
    const char* end = skip_digits(at_);
    if (end == at_) fail("invalid number");
    at_ = end;
  }

  QUORVANE_ALWAYS_INLINE JsonValue number() {
    const char* begin = at_;
    at_ += *at_ == '-';
    if (at_[0] == '0' && is_ascii_digit(at_[1])) fail("invalid number");
    digits();
    const char* whole_end = at_;
    if (*at_ == '.') {
      ++at_;
      digits();
    }
    if (*at_ == 'e' || *at_ == 'E') {
      at_ += 1 + (at_[1] == '+' || at_[1] == '-');
      digits();
    }
    return {begin, static_cast<uint64_t>(at_ - begin),
            at_ == whole_end ? JsonValue::Kind::integer : JsonValue::Kind::floating};
  }

  JsonValue escaped_string(const char* begin);
  JsonValue word_or_nested();
  [[noreturn]] void fail(std::string_view problem) const;

  const char* at_;
  const char* end_;
  CallContext* context_;
  int depth_ = 0;
  uint64_t nested_values_ = 0;
};

}  // namespace quorvane
