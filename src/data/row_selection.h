// A subset of the rows of a batch, a chunk or a segment: a range, or a selection vector.
#pragma once

#include <cstdint>
#include <limits>

namespace quorvane {

/// The most rows of a morsel, so that a selection vector needs only 16 bits for each row.
inline constexpr int64_t kMorselRows = 65536;

inline constexpr uint64_t kNoLimit = std::numeric_limits<uint64_t>::max();

/// `count` rows: those from `first` on or, with the selection vector `selected`, the rows first + selected[i].
/// The selection vector is strictly ascending and borrowed.
struct RowSelection {
  int64_t first = 0;
  int64_t count = 0;
  const uint16_t* selected = nullptr;

  int64_t operator[](int64_t i) const { return first + (selected ? selected[i] : i); }

  /// Returns `length` of these rows, from the `offset`-th on.
  RowSelection slice(int64_t offset, int64_t length) const {
    return selected ? RowSelection{first, length, selected + offset} : RowSelection{first + offset, length};
  }
};

}  // namespace quorvane
