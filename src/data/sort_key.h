// One key of an order of rows.
//
// Values are in the order of their type: false before true, texts and bytes byte by byte, vectors
// number by number. NaN stands above all numbers and equals itself; -0.0 equals 0.0. NULLs are one
// block, which `descending` doesn't move.
#pragma once

#include <span>
#include <vector>

namespace quorvane {

struct SortKey {
  int column = 0;
  bool descending = false;
  bool nulls_first = false;

  bool operator==(const SortKey&) const = default;
};

inline std::vector<int> columns_of(std::span<const SortKey> keys) {
  std::vector<int> columns;
  for (const SortKey& key : keys) columns.push_back(key.column);
  return columns;
}

/// Returns the same keys for a batch that has just their columns, in their order.
inline std::vector<SortKey> by_position(std::span<const SortKey> keys) {
  std::vector<SortKey> renumbered;
  for (const SortKey& key : keys) renumbered.push_back({int(renumbered.size()), key.descending, key.nulls_first});
  return renumbered;
}

}  // namespace quorvane
