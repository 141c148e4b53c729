// The accumulation rules of the aggregates that keep a fixed-size state for each group. A rule has
//
//   Input, State                     a value-initialised state has seen no input
//   add(state, input)
//   add_all(state, inputs, count)    only where that is faster than one by one
//   merge(state, later)
//   result(state)                    an empty optional stands for NULL
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/error.h"
#include "base/platform.h"

namespace quorvane {

/// The input of a rule that only needs to know that a cell isn't NULL.
struct IgnoredValue {};

struct CountRule {
  using Input = IgnoredValue;
  using State = int64_t;

  static void add(State& count, Input) { ++count; }
  static void merge(State& count, State later) { count += later; }
  std::optional<int64_t> result(State count) const { return count; }
};

template <class T>
using Total = std::conditional_t<std::is_integral_v<T>, __int128, double>;

/// Sums the high and low 32 bits separately, so that the loop vectorises and no SIMD lane overflows.
template <std::integral T>
QUORVANE_HOT_LOOP __int128 total_of(const T* values, size_t count) {
  constexpr uint64_t kBias = std::is_signed_v<T> ? uint64_t{1} << 63 : 0;
  uint64_t low = 0, high = 0;
  for (size_t i = 0; i < count; ++i) {
    low += static_cast<uint32_t>(values[i]);
    high += (values[i] ^ kBias) >> 32;
  }
  return (__int128{high} << 32) + low - __int128{kBias} * count;
}

template <std::floating_point T>
QUORVANE_HOT_LOOP double total_of(const T* values, size_t count) {
  double partial[4] = {};
  size_t i = 0;
  for (; i + 4 <= count; i += 4)
    for (size_t lane = 0; lane < 4; ++lane) partial[lane] += values[i + lane];
  double total = partial[0] + partial[1] + partial[2] + partial[3];
  for (; i < count; ++i) total += values[i];
  return total;
}

/// SUM as a select item.
template <class T>
struct SumRule {
  using Input = T;
  using State = Total<T>;

  static void add(State& total, T value) { total += value; }
  static void add_all(State& total, const T* values, size_t count) { total += total_of(values, count); }
  static void merge(State& total, State later) { total += later; }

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
  static void add_all(State& state, const T* values, size_t count) {
    merge(state, {total_of(values, count), static_cast<int64_t>(count)});
  }
  static void merge(State& state, const State& later) {
    state.total += later.total;
    state.count += later.count;
  }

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
  using Limits = std::numeric_limits<T>;
  static constexpr T kHighest = Limits::has_infinity ? Limits::infinity() : Limits::max();
  static constexpr T kLowest = Limits::has_infinity ? -Limits::infinity() : Limits::min();

  using Input = T;
  struct State {
    T best = Largest ? kLowest : kHighest;
    bool has_value = false;
  };

  /// Returns `best` if `value` is NaN.
  static QUORVANE_ALWAYS_INLINE T better(T value, T best) {
    return (Largest ? value > best : value < best) ? value : best;
  }

  static void add(State& state, T value) { merge(state, {value, value == value}); }

  static QUORVANE_HOT_LOOP void add_all(State& state, const T* values, size_t count) {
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
