// Numbers to text and back, and the one conversion from floats to integers.
#pragma once

#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

namespace quorvane {

/// The longest text of any number: the smallest double has 323 zeros after the point.
inline constexpr size_t kMaxNumberText = 352;

/// Writes the shortest digits that read back as the same number, without exponent or needless
/// point ("2", "-0", "0.0000001", "NaN", "-inf"), and returns their end.
/// T is int64_t, uint64_t, float or double.
template <class T>
char* write_number(char* out, T number);

template <class T>
std::string number_to_text(T number) {
  char text[kMaxNumberText];
  return {text, write_number(text, number)};
}

/// Reads a whole text as one number: an optional sign, no blanks. An integer out of range is no
/// number; a float out of range is infinite or zero. Floats also take "inf", "infinity" and "nan".
/// T is int32_t, uint32_t, int64_t, uint64_t, float or double.
template <class T>
std::optional<T> parse_number(std::string_view);

/// Truncates towards zero, clamps to the range of T, and turns NaN into 0.
template <std::integral T>
constexpr T saturate(double number) {
  using Limits = std::numeric_limits<T>;
  if (number != number) return 0;
  if (number <= static_cast<double>(Limits::min())) return Limits::min();
  if (number >= static_cast<double>(Limits::max())) return Limits::max();
  return static_cast<T>(number);
}

/// Adds, and returns the largest number on overflow.
constexpr uint64_t saturating_add(uint64_t a, uint64_t b) { return a + b < a ? UINT64_MAX : a + b; }

/// Returns the float that equals the integer, if there is one.
constexpr std::optional<double> exact_float(int64_t number) {
  auto rounded = static_cast<double>(number);
  return rounded < 0x1p63 && static_cast<int64_t>(rounded) == number ? std::optional(rounded) : std::nullopt;
}

/// Returns the integer that equals the float, if there is one.
constexpr std::optional<int64_t> exact_integer(double number) {
  int64_t integer = saturate<int64_t>(number);
  return exact_float(integer) == number ? std::optional(integer) : std::nullopt;
}

/// Divides and rounds up.
constexpr uint64_t divide_up(uint64_t count, uint64_t size) { return count / size + (count % size != 0); }

}  // namespace quorvane
