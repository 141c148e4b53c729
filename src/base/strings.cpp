#include "base/strings.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

#include <simdjson.h>

#include <algorithm>

#include "base/numbers.h"

namespace quorvane {
namespace {

constexpr std::string_view kWideSpaces[] = {"\u0085", "\u00A0", "\u1680", "\u2000", "\u2001", "\u2002", "\u2003",
                                            "\u2004", "\u2005", "\u2006", "\u2007", "\u2008", "\u2009", "\u200A",
                                            "\u2028", "\u2029", "\u202F", "\u205F", "\u3000"};

/// Returns the length in bytes of the white space that begins or ends with `edge`, or 0.
template <class Matches>
size_t space_length(char edge, Matches matches) {
  if (static_cast<unsigned char>(edge) < 0x80) return is_ascii_space(edge);
  const auto* space = std::ranges::find_if(kWideSpaces, matches);
  return space == std::end(kWideSpaces) ? 0 : space->size();
}

}  // namespace

TextPiece::TextPiece(double number) : owned_(number_to_text(number)) {}

std::string concat_pieces(std::initializer_list<TextPiece> pieces) {
  std::string text;
  for (const TextPiece& piece : pieces) text += piece.text();
  return text;
}

std::string ascii_lower(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) c = ascii_lower(c);
  return lower;
}

std::string ascii_upper(std::string_view text) {
  std::string upper(text);
  for (char& c : upper) c = ascii_upper(c);
  return upper;
}

std::string unicode_lower(std::string_view text) {
  std::string lower;
  return icu::UnicodeString::fromUTF8(text).toLower(icu::Locale::getRoot()).toUTF8String(lower);
}

bool equals_ignoring_case(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, [](char x, char y) { return ascii_lower(x) == ascii_lower(y); });
}

std::string_view trim_start(std::string_view text) {
  while (!text.empty()) {
    size_t length = space_length(text.front(), [&](std::string_view space) { return text.starts_with(space); });
    if (length == 0) break;
    text.remove_prefix(length);
  }
  return text;
}

std::string_view trim_end(std::string_view text) {
  while (!text.empty()) {
    size_t length = space_length(text.back(), [&](std::string_view space) { return text.ends_with(space); });
    if (length == 0) break;
    text.remove_suffix(length);
  }
  return text;
}

std::string_view trim(std::string_view text) { return trim_end(trim_start(text)); }

bool is_utf8(std::string_view text) { return text.empty() || simdjson::validate_utf8(text.data(), text.size()); }

}  // namespace quorvane
