// The comparison of one column with a number, by which a file reader filters or counts rows.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace quorvane {

struct NumericComparison {
  std::string column;
  char op = '=';          // One of < > = !
  bool or_equal = false;  // Matters for < and > only.
  double number = 0;

  /// Compares as WHERE does: NaN is unequal to everything, and neither smaller nor larger.
  bool holds(double value) const {
    if (op == '=' || op == '!') return (value == number) == (op == '=');
    return (op == '<' ? value < number : value > number) || (or_equal && value == number);
  }

  /// Counts numbers that differ by less than 1e-12 as equal, and never holds for NaN.
  bool holds_with_tolerance(double value) const;

  /// Compares in the total order of IEEE 754, where -0.0 is below 0.0 and NaN above infinity.
  bool holds_in_total_order(double value) const;
};

/// Reads the value of the option `filter`, such as price>=10, without trimming anything. Returns nothing unless it
/// compares one of the columns with a number.
std::optional<NumericComparison> parse_numeric_comparison(std::string_view text, std::span<const std::string> columns);

}  // namespace quorvane
