// The inner loops that turn the text of a file into values. Their input lies in a TextWindow, so they may read a few
// bytes past its end.
#pragma once

#include <bit>
#include <optional>
#include <string_view>

#include "base/arrow.h"
#include "base/bytes.h"
#include "base/numbers.h"
#include "base/platform.h"

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace quorvane {

/// Returns one bit for each of the 16 bytes at `text`: whether it equals `byte`.
QUORVANE_ALWAYS_INLINE uint64_t match_16_bytes(const char* text, char byte) {
#ifdef __SSE2__
  return static_cast<uint32_t>(_mm_movemask_epi8(_mm_cmpeq_epi8(load<__m128i>(text), _mm_set1_epi8(byte))));
#else
  uint64_t bits = 0;
  for (int i = 0; i < 16; ++i) bits |= uint64_t{text[i] == byte} << i;
  return bits;
#endif
}

inline constexpr uint64_t kPowersOfTen[] = {1, 10, 100, 1'000, 10'000, 100'000, 1'000'000, 10'000'000, 100'000'000};

/// Counts the digits among the eight bytes at `at`, up to the first other byte.
QUORVANE_ALWAYS_INLINE int count_leading_digits(const char* at) {
  const uint64_t word = load<uint64_t>(at) ^ 0x3030303030303030;
  return std::countr_zero(((word + 0x7676767676767676) | word) & 0x8080808080808080) / 8;
}

QUORVANE_ALWAYS_INLINE const char* skip_digits(const char* at) {
  while (count_leading_digits(at) == 8) at += 8;
  return at + count_leading_digits(at);
}

/// Appends the digits at `at` to `number`, which may wrap around, and returns their end. It converts eight at a time
/// within one word (SWAR), which also spares short numbers a branch for each digit.
QUORVANE_ALWAYS_INLINE const char* append_digits(const char* at, uint64_t& number) {
  for (;; at += 8) {
    const int digits = count_leading_digits(at);
    if (digits == 0) return at;
    uint64_t word = (load<uint64_t>(at) ^ 0x3030303030303030) << (64 - 8 * digits);
    word = (word * (10 * 0x100 + 1)) >> 8 & 0x00FF00FF00FF00FF;
    word = (word * (100 * 0x10000 + 1)) >> 16 & 0x0000FFFF0000FFFF;
    number = number * kPowersOfTen[digits] + ((word * (10000 * 0x100000000 + 1)) >> 32);
    if (digits < 8) return at + digits;
  }
}

/// Does what `parse_number<int64_t>` does.
QUORVANE_ALWAYS_INLINE bool parse_integer_field(std::string_view text, int64_t& value) {
  const bool negative = *text.data() == '-';
  const size_t digits = text.size() - negative;
  uint64_t magnitude = 0;
  if (digits >= 1 && digits <= 18 && append_digits(text.data() + negative, magnitude) == text.end()) {
    value = static_cast<int64_t>(negative ? -magnitude : magnitude);
    return true;
  }
  const auto number = parse_number<int64_t>(text);
  value = number.value_or(0);
  return number.has_value();
}

/// Returns the double nearest to digits / 10^decimals, unless that takes more than one division to find out.
QUORVANE_ALWAYS_INLINE std::optional<double> divide_by_power_of_ten(uint64_t digits, size_t decimals) {
  static constexpr double kDivisors[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,
                                         1e10, 1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19};
  // Both operands are exact, so the quotient is rounded correctly (Clinger's fast path).
  if (digits <= uint64_t{1} << 53) return static_cast<double>(static_cast<int64_t>(digits)) / kDivisors[decimals];
#ifdef __x86_64__
  // The same holds with the 64 bits of a long double. Rounding a second time is safe unless the first rounding has hit
  // the middle between two doubles.
  const long double quotient = static_cast<long double>(digits) / kDivisors[decimals];
  if ((load<uint64_t>(&quotient) & 0x7FF) != 0x400) return static_cast<double>(quotient);
#endif
  return std::nullopt;
}

/// Does what `parse_number<double>` does.
QUORVANE_ALWAYS_INLINE bool parse_float_field(std::string_view text, double& value) {
  const bool negative = *text.data() == '-';
  std::optional<double> number;
  if (text.size() > negative && text.size() <= 20u + negative) {
    uint64_t digits = 0;
    const char* point = append_digits(text.data() + negative, digits);
    const bool has_point = *point == '.' && point < text.end();
    const char* end = has_point ? append_digits(point + 1, digits) : point;
    const size_t count = text.size() - negative - has_point;
    if (end == text.end() && count >= 1 && count <= 19)
      number = divide_by_power_of_ten(digits, end - point - has_point);
    if (number && negative) number = -*number;
  }
  if (!number) number = parse_number<double>(text);
  value = number.value_or(0);
  return number.has_value();
}

/// Returns the start of a long UTF-8 text, or all of a short one, for a message.
std::string excerpt(std::string_view);

/// Returns the first row of a text array that isn't UTF-8.
std::optional<int64_t> find_invalid_utf8(const arrow::Array& texts);

}  // namespace quorvane
