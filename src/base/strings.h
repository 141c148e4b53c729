// Small operations on text. Unless they say otherwise, they know only ASCII and the shape of UTF-8.
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>

namespace quorvane {

/// One argument of `concat`: a text, a character, or a number, written as `number_to_text` does.
class TextPiece {
 public:
  TextPiece(const char* text) : borrowed_(text) {}
  TextPiece(std::string_view text) : borrowed_(text) {}
  TextPiece(const std::string& text) : borrowed_(text) {}
  TextPiece(char character) : owned_(1, character) {}
  TextPiece(std::integral auto number) : owned_(std::to_string(number)) {}
  TextPiece(double number);

  std::string_view text() const { return owned_.empty() ? borrowed_ : owned_; }

 private:
  std::string_view borrowed_;
  std::string owned_;
};

std::string concat_pieces(std::initializer_list<TextPiece>);

template <class... Pieces>
std::string concat(const Pieces&... pieces) {
  return concat_pieces({TextPiece(pieces)...});
}

template <class Texts>
std::string join(const Texts& texts, std::string_view separator) {
  std::string joined;
  bool first = true;
  for (const auto& text : texts) {
    if (!std::exchange(first, false)) joined += separator;
    joined += text;
  }
  return joined;
}

constexpr bool is_ascii_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_ascii_letter(char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }
constexpr bool is_ascii_space(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr char ascii_lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }
constexpr char ascii_upper(char c) { return c >= 'a' && c <= 'z' ? char(c - 32) : c; }

std::string ascii_lower(std::string_view);
std::string ascii_upper(std::string_view);
/// Lower-cases the letters of all scripts.
std::string unicode_lower(std::string_view);
bool equals_ignoring_case(std::string_view, std::string_view);

/// Returns the text without the Unicode white space at its ends.
std::string_view trim(std::string_view);
std::string_view trim_start(std::string_view);
std::string_view trim_end(std::string_view);

bool is_utf8(std::string_view);

/// Tells whether the byte is the first of a UTF-8 character.
constexpr bool starts_character(char byte) { return (byte & 0xC0) != 0x80; }

/// Returns where the character ends that starts at `at`, which lies inside the text.
constexpr size_t next_character(std::string_view text, size_t at) {
  while (++at < text.size() && !starts_character(text[at])) continue;
  return at;
}

constexpr int64_t character_count(std::string_view text) {
  int64_t count = 0;
  for (char byte : text) count += starts_character(byte);
  return count;
}

/// Returns 0 for the empty text.
constexpr char32_t first_code_point(std::string_view text) {
  if (text.empty()) return 0;
  size_t length = next_character(text, 0);
  char32_t point = text[0] & (length == 1 ? 0x7F : 0x7F >> length % 8);
  for (size_t i = 1; i < length; ++i) point = point << 6 | (text[i] & 0x3F);
  return point;
}

}  // namespace quorvane
