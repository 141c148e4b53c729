#include "base/numbers.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdlib>

namespace quorvane {
namespace {

char* write_text(char* out, std::string_view text) { return std::ranges::copy(text, out).out; }

/// Most doubles that people store have few decimals. A decimal of up to 15 digits that reads back as the number is its
/// shortest form, and is found with one division. Returns null for any other number.
char* write_short_decimal(char* out, double magnitude) {
  constexpr int64_t kScale = 10'000;
  if (magnitude >= 1e11) return nullptr;
  const auto scaled = static_cast<int64_t>(magnitude * kScale + 0.5);
  if (static_cast<double>(scaled) / kScale != magnitude) return nullptr;
  out = std::to_chars(out, out + kMaxNumberText, scaled / kScale).ptr;
  if (scaled % kScale != 0) *out++ = '.';
  for (int64_t rest = scaled % kScale; rest != 0; rest = rest * 10 % kScale)
    *out++ = static_cast<char>('0' + rest * 10 / kScale);
  return out;
}

// The fixed form of std::to_chars is not the shortest: it writes 1e23 as 99999999999999991611392.
// So the digits come from the scientific form, and the point is moved by hand.
template <std::floating_point T>
char* write_float(char* out, T number) {
  if (std::isnan(number)) return write_text(out, "NaN");
  if (std::signbit(number)) *out++ = '-';
  if (std::isinf(number)) return write_text(out, "inf");
  if (char* end = std::same_as<T, double> ? write_short_decimal(out, std::abs(number)) : nullptr) return end;

  char scientific[32];
  char* end = std::to_chars(scientific, std::end(scientific), std::abs(number), std::chars_format::scientific).ptr;
  char* mark = end[-4] == 'e' ? end - 4 : end - 5;
  int exponent = 0;
  std::from_chars(mark + (mark[1] == '+' ? 2 : 1), end, exponent);
  char* first = scientific;
  if (first[1] == '.') *++first = scientific[0];
  std::string_view digits(first, mark);

  if (exponent < 0) return write_text(std::fill_n(write_text(out, "0."), -exponent - 1, '0'), digits);
  size_t whole = exponent + 1;
  if (digits.size() <= whole) return std::fill_n(write_text(out, digits), whole - digits.size(), '0');
  out = write_text(out, digits.substr(0, whole));
  *out++ = '.';
  return write_text(out, digits.substr(whole));
}

/// Returns infinity or zero for a well-formed float that std::from_chars leaves unread.
template <std::floating_point T>
T beyond_range(std::string_view text) {
  static const locale_t plain_locale = newlocale(LC_NUMERIC_MASK, "C", nullptr);
  return static_cast<T>(strtod_l(std::string(text).c_str(), nullptr, plain_locale));
}

}  // namespace

template <class T>
char* write_number(char* out, T number) {
  if constexpr (std::floating_point<T>) {
    return write_float(out, number);
  } else {
    return std::to_chars(out, out + kMaxNumberText, number).ptr;
  }
}

template <class T>
std::optional<T> parse_number(std::string_view text) {
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  T number{};
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (end != text.data() + text.size() || text.ends_with(')')) return {};  // std::from_chars takes "nan(1)".
  if constexpr (std::floating_point<T>) {
    if (error == std::errc::result_out_of_range) return beyond_range<T>(text);
  }
  if (error != std::errc{}) return {};
  return number;
}

template char* write_number(char*, int64_t);
template char* write_number(char*, uint64_t);
template char* write_number(char*, float);
template char* write_number(char*, double);

template std::optional<int32_t> parse_number(std::string_view);
template std::optional<uint32_t> parse_number(std::string_view);
template std::optional<int64_t> parse_number(std::string_view);
template std::optional<uint64_t> parse_number(std::string_view);
template std::optional<float> parse_number(std::string_view);
template std::optional<double> parse_number(std::string_view);

}  // namespace quorvane
