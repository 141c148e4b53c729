// Sets that are held as sorted vectors.
#pragma once

#include <algorithm>
#include <functional>
#include <vector>

namespace quorvane {

template <class T>
std::vector<T> sorted_without_repeats(std::vector<T> items) {
  if (std::adjacent_find(items.begin(), items.end(), std::not_fn(std::less{})) == items.end()) return items;
  if (!std::is_sorted(items.begin(), items.end())) std::sort(items.begin(), items.end());
  items.erase(std::unique(items.begin(), items.end()), items.end());
  return items;
}

}  // namespace quorvane
