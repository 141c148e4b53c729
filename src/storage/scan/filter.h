// The predicates that are pushed down into a scan and evaluated on the encoded chunks: comparisons of one column with
// constants, combined by AND and OR. There is no NOT above a predicate, so two-valued logic suffices: a row passes or
// it doesn't.
//
// Constants have the form in which the column is stored, so that nothing is rounded: int64_t for
// integers, dates (days), timestamps (microseconds) and booleans (0 and 1), double for floats,
// std::string for text and bytes. The caller converts them to that form: on an
// integer column `> 17.5` is `>= 18`. Blobs and vectors can only be tested for NULL.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace quorvane {

template <class T>
struct Bound {
  T value;
  bool open = false;  // True if the value itself is excluded.
};

/// Accepts the values between the bounds; `= c` has the closed bound c on both sides. NaN lies in
/// no range, and no value lies in a range with a bound of NaN. -0.0 equals 0.0.
template <class T>
struct Range {
  std::optional<Bound<T>> low, high;

  /// Returns the constant if the range is that of `= c`, else null.
  const T* sole_value() const {
    return low && high && !low->open && !high->open && low->value == high->value ? &low->value : nullptr;
  }
};

/// Accepts the listed values, which may come in any order. NaN equals nothing.
template <class T>
struct OneOf {
  std::vector<T> values;
};

/// Accepts the texts for which the function returns true. It is called once for each entry of a dictionary, or else
/// once for each row, from many threads at once, and must not throw.
struct TextMatch {
  std::function<bool(std::string_view)> matches;
  /// If it isn't empty, every accepted text contains it, and plain text is searched for it as one buffer.
  std::string literal = {};
  bool literal_suffices = false;  // Every text that contains it is accepted.
};

class IntegerSet;

/// Accepts the members of a set that is built once for many scans, as the key filter of a join is.
using SharedIntegers = std::shared_ptr<const IntegerSet>;

struct AnyValue {};

using Accepted = std::variant<AnyValue, Range<int64_t>, Range<double>, Range<std::string>, OneOf<int64_t>,
                              OneOf<double>, OneOf<std::string>, TextMatch, SharedIntegers>;

/// IS NOT NULL is {column, AnyValue{}}; IS NULL is the same, negated and with `null_passes`.
struct ColumnPredicate {
  int column = 0;  // A position in the table's schema, or kIdColumn.
  Accepted accepted;
  bool negated = false;  // The values that are not accepted pass instead, NaN among them.
  bool null_passes = false;
};

/// A conjunction or disjunction of predicates and nested filters. An empty conjunction passes every row, and an empty
/// disjunction passes none.
struct Filter {
  enum class Needs { all, any };

  Needs needs = Needs::all;
  std::vector<ColumnPredicate> tests = {};
  std::vector<Filter> parts = {};

  bool passes_every_row() const { return needs == Needs::all && tests.empty() && parts.empty(); }
};

}  // namespace quorvane
