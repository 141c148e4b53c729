// The accumulation rules of the aggregates that keep a fixed-size state for each group. A rule has
//
//   Input, State                     a value-initialised state has seen no input
//   add(state, input)
//   add_all(state, inputs, count)    only where that is faster than one by one
//   merge(state, later)
//   result(state)                    an empty optional stands for NULL
//   from(tally)                      only where a Tally knows enough
#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/bytes.h"
#include "base/error.h"
#include "base/platform.h"

namespace quorvane {

/// A view of consecutive numbers that need not be aligned, as in a file.
template <class T>
struct Unaligned {
  Unaligned(const void* first) : bytes(static_cast<const char*>(first)) {}
  QUORVANE_ALWAYS_INLINE T operator[](size_t i) const { return load<T>(bytes + i * sizeof(T)); }

  const char* bytes;
};

/// Returns the float that stands for all that are the same group key: 0.0 for both zeros, one NaN for all.
QUORVANE_ALWAYS_INLINE double canonical_key(double value) {
  return value == value ? value + 0.0 : std::numeric_limits<double>::quiet_NaN();
}

/// The type of a sum. Integers add up exactly.
template <class T>
using Total = std::conditional_t<std::is_integral_v<T>, __int128, double>;

template <class T>
inline constexpr T kHighestOf = std::is_integral_v<T> ? std::numeric_limits<T>::max()
                                                      : std::numeric_limits<T>::infinity();
template <class T>
inline constexpr T kLowestOf = std::is_integral_v<T> ? std::numeric_limits<T>::min()
                                                     : -std::numeric_limits<T>::infinity();

/// The count, sum, minimum and maximum of some values, without their NULLs. NaN enters the sum, but not the extremes.
struct Tally {
  template <class T>
  struct Numbers {
    Total<T> sum = 0;
    T min = kHighestOf<T>;  // It stays above `max` until there is a value.
    T max = kLowestOf<T>;

    void merge(const Numbers& later) { *this = {sum + later.sum, std::min(min, later.min), std::max(max, later.max)}; }
  };

  // Only the member for the type of the values is used.
  Numbers<int64_t> integers = {};
  Numbers<double> floats = {};
  int64_t count = 0;

  template <class T>
  const Numbers<T>& of() const {
    if constexpr (std::is_integral_v<T>)
      return integers;
    else
      return floats;
  }

  void merge(const Tally& later) {
    integers.merge(later.integers);
    floats.merge(later.floats);
    count += later.count;
  }
};

/// The types of numbers that a Tally holds.
template <class T>
concept Tallied = std::same_as<T, int64_t> || std::same_as<T, double>;

/// The input of a rule that only needs to know that a cell isn't NULL.
struct IgnoredValue {};

struct CountRule {
  using Input = IgnoredValue;
  using State = int64_t;

  static void add(State& count, Input) { ++count; }
  static void merge(State& count, State later) { count += later; }
  static State from(const Tally& tally) { return tally.count; }
  std::optional<int64_t> result(State count) const { return count; }
};

/// Sums the high and low 32 bits separately, so that the loop vectorises and no SIMD lane overflows.
template <std::integral T>
QUORVANE_HOT_LOOP __int128 total_of(Unaligned<T> values, size_t count) {
  constexpr uint64_t kBias = std::is_signed_v<T> ? uint64_t{1} << 63 : 0;
  uint64_t low = 0, high = 0;
  for (size_t i = 0; i < count; ++i) {
    low += static_cast<uint32_t>(values[i]);
    high += (values[i] ^ kBias) >> 32;
  }
  return (__int128{high} << 32) + low - __int128{kBias} * count;
}

/// Adds doubles in four interleaved partial sums, so that the loop vectorises. This order is part of the result.
class FloatSum {
 public:
  /// Only the last call may have a count that isn't a multiple of four.
  QUORVANE_HOT_LOOP void add(Unaligned<double> values, size_t count) {
    std::array<double, 4> partial = partial_;
    size_t i = 0;
    for (; i + 4 <= count; i += 4)
      for (size_t lane = 0; lane < 4; ++lane) partial[lane] += values[i + lane];
    partial_ = partial;
    for (; i < count; ++i) partial_ = {total() + values[i], 0, 0, 0};
  }

  double total() const { return partial_[0] + partial_[1] + partial_[2] + partial_[3]; }

 private:
  std::array<double, 4> partial_ = {};
};

inline double total_of(Unaligned<double> values, size_t count) {
  FloatSum sum;
  sum.add(values, count);
  return sum.total();
}

/// SUM as a select item.
template <class T>
struct SumRule {
  using Input = T;
  using State = Total<T>;

  static void add(State& total, T value) { total += value; }
  static void add_all(State& total, Unaligned<T> values, size_t count) { total += total_of(values, count); }
  static void merge(State& total, State later) { total += later; }
  static State from(const Tally& tally) requires Tallied<T> { return tally.of<T>().sum; }

  std::optional<T> result(State total) const {
    if (std::is_integral_v<T> && total != static_cast<T>(total))
      throw Error{ErrorKind::invalid_data,
                  "Integer overflow in SUM: the total doesn't fit into 64 bits; cast the values to DOUBLE"};
    return static_cast<T>(total);
  }
};

/// AVG, and SUM inside an expression: both need to know whether there were values.
template <class T>
struct CountedSumRule {
  using Input = T;
  struct State {
    Total<T> total = 0;
    int64_t count = 0;
  };

  static void add(State& state, T value) { merge(state, {static_cast<Total<T>>(value), 1}); }
  static void add_all(State& state, Unaligned<T> values, size_t count) {
    merge(state, {total_of(values, count), static_cast<int64_t>(count)});
  }
  static void merge(State& state, const State& later) {
    state.total += later.total;
    state.count += later.count;
  }
  static State from(const Tally& tally) requires Tallied<T> { return {tally.of<T>().sum, tally.count}; }

  std::optional<double> result(const State& state) const {
    if (state.count == 0) return without_values;
    return static_cast<double>(state.total) / (divides ? state.count : 1);
  }

  bool divides;
  std::optional<double> without_values;
};

/// MIN or MAX of numbers.
template <class T, bool Largest>
struct ExtremeRule {
  using Input = T;
  struct State {
    T best = Largest ? kLowestOf<T> : kHighestOf<T>;
    bool has_value = false;
  };

  /// Returns `best` if `value` is NaN.
  static QUORVANE_ALWAYS_INLINE T better(T value, T best) {
    return (Largest ? value > best : value < best) ? value : best;
  }

  static void add(State& state, T value) { merge(state, {value, value == value}); }

  static QUORVANE_HOT_LOOP void add_all(State& state, Unaligned<T> values, size_t count) {
    constexpr size_t kLanes = 32;
    T best[kLanes];
    std::fill_n(best, kLanes, State{}.best);
    size_t i = 0;
    for (; i + kLanes <= count; i += kLanes)
      for (size_t lane = 0; lane < kLanes; ++lane) best[lane] = better(values[i + lane], best[lane]);
    for (T value : best) state.best = better(value, state.best);
    for (; i < count; ++i) state.best = better(values[i], state.best);
    for (i = 0; i < count && !state.has_value; ++i) state.has_value = values[i] == values[i];
  }

  static void merge(State& state, const State& later) {
    state.best = better(later.best, state.best);
    state.has_value |= later.has_value;
  }

  static State from(const Tally& tally) requires Tallied<T> {
    const auto& numbers = tally.of<T>();
    return {Largest ? numbers.max : numbers.min, numbers.min <= numbers.max};
  }

  std::optional<T> result(const State& state) const {
    return state.has_value ? std::optional(state.best) : std::nullopt;
  }
};

template <bool Largest>
struct TextExtremeRule {
  using Input = std::string_view;
  using State = std::optional<std::string>;

  static void add(State& best, Input text) {
    if (!best || (Largest ? text > *best : text < *best)) best = text;
  }
  static void merge(State& best, const State& later) {
    if (later) add(best, *later);
  }
  std::optional<std::string_view> result(const State& best) const { return best; }
};

}  // namespace quorvane
