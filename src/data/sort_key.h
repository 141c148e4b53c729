// One key of an order of rows.
//
// Values are in the order of their type: false before true, texts and bytes byte by byte, vectors
// number by number. NaN stands above all numbers and equals itself; -0.0 equals 0.0. NULLs are one
// block, which `descending` doesn't move.
#pragma once

namespace quorvane {

struct SortKey {
  int column = 0;
  bool descending = false;
  bool nulls_first = false;

  bool operator==(const SortKey&) const = default;
};

}  // namespace quorvane
