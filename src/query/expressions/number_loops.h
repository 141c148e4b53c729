// Vectorised loops over the two arguments of an operator on numbers. An argument may be a column that is in no cache,
// and a block is too short for the hardware prefetcher, so the loops prefetch.
#pragma once

#include "base/lane_bits.h"
#include "base/prefetch.h"
#include "query/expressions/kernel.h"

namespace quorvane {

/// The loops prefetch for this many rows at a time, which are one word of a bitmap.
inline constexpr int64_t kStretchRows = 64;

/// An argument with a value for each row.
template <class T>
struct Dense {
  const T* values;
  T operator[](int64_t row) const { return values[row]; }
  QUORVANE_ALWAYS_INLINE void prefetch(int64_t row) const {
    prefetch_lines_ahead(values + row, kStretchRows * sizeof(T));
  }
};

/// An argument whose values are all the same.
template <class T>
struct Repeated {
  T value;
  T operator[](int64_t) const { return value; }
  void prefetch(int64_t) const {}
};

/// Calls `loop` with two arguments, each of which is Dense or, for a single value, Repeated.
template <class T, class Loop>
auto with_two_arguments(const Arguments& arguments, Loop loop) {
  const Dense<T> left{arguments[0].data()->GetValues<T>(1)}, right{arguments[1].data()->GetValues<T>(1)};
  if (arguments[0].length() < arguments.rows) return loop(Repeated<T>{left[0]}, right);
  if (arguments[1].length() < arguments.rows) return loop(left, Repeated<T>{right[0]});
  return loop(left, right);
}

/// Writes holds(left[i], right[i]) to bit i.
template <class Left, class Right, class Holds>
QUORVANE_HOT_LOOP __attribute__((flatten)) void compare_rows(int64_t rows, Left left, Right right, uint64_t* bits,
                                                             Holds holds) {
  auto prefetch = [=](int64_t row) __attribute__((always_inline)) {
    left.prefetch(row);
    right.prefetch(row);
  };
  write_lane_bits<decltype(left[0])>(
      bits, rows, [=](int64_t row) { return holds(left[row], right[row]); }, prefetch);
}

/// Calls step(left[i], right[i], out[i]) for every row, and returns the bitwise OR of the results.
template <class Left, class Right, class T, class Step>
QUORVANE_HOT_LOOP __attribute__((flatten)) uint64_t combine_rows(int64_t rows, Left left, Right right,
                                                                 T* __restrict out, Step step) {
  uint64_t any = 0;
  int64_t first = 0;
  for (; first + kStretchRows <= rows; first += kStretchRows) {
    left.prefetch(first);
    right.prefetch(first);
    for (int64_t row = first; row < first + kStretchRows; ++row) any |= step(left[row], right[row], out[row]);
  }
  for (int64_t row = first; row < rows; ++row) any |= step(left[row], right[row], out[row]);
  return any;
}

}  // namespace quorvane
