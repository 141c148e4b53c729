// The six comparisons. Numbers compare by value and exactly, texts by their bytes; NaN is unequal to
// everything and neither smaller nor larger. A comparison with NULL is NULL.
#pragma once

#include <optional>
#include <string_view>
#include <utility>

#include "query/expressions/bound_expr.h"

namespace quorvane {

enum class Comparator : uint8_t { equal, unequal, less, less_or_equal, greater, greater_or_equal };

/// Returns the values for which `value op constant` holds, for any comparator but `unequal`.
/// Takes the smallest value that isn't below the constant and the largest that isn't above it.
template <class T>
Range<T> range_of(Comparator comparator, const T& ceiling, const T& floor) {
  using enum Comparator;
  if (comparator == less) return {.high = Bound<T>{ceiling, true}};
  if (comparator == less_or_equal) return {.high = Bound<T>{floor}};
  if (comparator == greater) return {.low = Bound<T>{floor, true}};
  if (comparator == greater_or_equal) return {.low = Bound<T>{ceiling}};
  return {Bound<T>{ceiling}, Bound<T>{floor}};
}

bool can_compare(Kind, Kind);

/// Gives both sides one type, except that an integer may stay beside a float, or throws if they can't be
/// compared. A text constant beside a number is read as one, any text beside a date as a date or timestamp.
/// Two vectors that are tested for equality become their `vector_bytes`.
/// If `column` isn't empty, the message for a constant that is no number names it.
std::pair<BoundPtr, BoundPtr> make_comparable(BoundPtr left, BoundPtr right, std::string_view column = {},
                                              Comparator = Comparator::equal);

/// Returns bytes that are equal where the vectors are. A vector with a NaN equals nothing, so it becomes NULL.
ArrayPtr vector_bytes(const arrow::Array& vectors);

/// Makes `left op right`, or its NOT.
BoundPtr make_comparison(BoundPtr left, Comparator, BoundPtr right, bool negated = false, std::string_view column = {});

/// Makes `operand [NOT] BETWEEN low AND high`, which is NULL if any of the three is.
BoundPtr make_between(const BoundPtr& operand, BoundPtr low, BoundPtr high, bool negated, std::string_view column = {});

/// Parses a text constant that is compared with a number or a date, or throws. Compared with any other kind, it stays
/// a text.
Value coerce_for_comparison(Kind, std::string_view text, std::string_view column);

/// Tells whether the expression is one of the six comparisons, or its NOT.
bool is_comparison(const BoundExpr&);

/// Tells whether the expression is `a = b`. Its two operands are then as `make_comparable` left them.
bool is_equality(const BoundExpr&);

}  // namespace quorvane
