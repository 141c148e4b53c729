#include "files/input/numeric_comparison.h"

#include <algorithm>
#include <cmath>
#include <compare>

#include "base/numbers.h"

namespace quorvane {

bool NumericComparison::holds_with_tolerance(double value) const {
  constexpr double kTolerance = 1e-12;
  if (op == '=') return std::abs(value - number) < kTolerance;
  return op == '!' ? std::abs(value - number) >= kTolerance : holds(value);
}

bool NumericComparison::holds_in_total_order(double value) const {
  const std::strong_ordering order = std::strong_order(value, number);
  if (op == '=' || op == '!') return (order == 0) == (op == '=');
  return (op == '<' ? order < 0 : order > 0) || (or_equal && order == 0);
}

std::optional<NumericComparison> parse_numeric_comparison(std::string_view text, std::span<const std::string> columns) {
  const size_t at = text.find_first_of("!<=>");
  if (at == text.npos || !std::ranges::count(columns, text.substr(0, at))) return std::nullopt;
  const bool or_equal = text.substr(at + 1).starts_with('=');
  const auto number = parse_number<double>(text.substr(at + 1 + or_equal));
  if (!number) return std::nullopt;
  return NumericComparison{std::string(text.substr(0, at)), text[at], or_equal, *number};
}

}  // namespace quorvane
