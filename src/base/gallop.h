// Galloping (exponential) search, which is fast where the wanted item lies near the start of the range.
#pragma once

#include <cstddef>
#include <span>

namespace quorvane {

/// Returns the first position from `from` on whose item is not below `wanted`. The items ascend.
template <class T>
size_t gallop(std::span<const T> items, size_t from, T wanted) {
  size_t step = 1;
  for (; from + step <= items.size() && items[from + step - 1] < wanted; step *= 2) from += step;
  for (step /= 2; step > 0; step /= 2)
    if (from + step <= items.size() && items[from + step - 1] < wanted) from += step;
  return from;
}

}  // namespace quorvane
