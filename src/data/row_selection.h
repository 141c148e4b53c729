// Which rows of a batch, a chunk or a segment somebody asks for.
#pragma once

#include <cstdint>
#include <limits>

namespace quorvane {

/// Bounds the rows that one `Rows` can pick from.
inline constexpr int64_t kMorselRows = 65536;

inline constexpr uint64_t kNoLimit = std::numeric_limits<uint64_t>::max();

/// Names `count` rows: those from `first` on or, with `picked`, the rows first + picked[i].
/// Picked rows ascend and don't repeat. They are borrowed.
struct RowSelection {
  int64_t first = 0;
  int64_t count = 0;
  const uint16_t* picked = nullptr;

  int64_t operator[](int64_t i) const { return first + (picked ? picked[i] : i); }

  /// Returns `length` of these rows, from the `offset`-th on.
  RowSelection slice(int64_t offset, int64_t length) const {
    return picked ? RowSelection{first, length, picked + offset} : RowSelection{first + offset, length};
  }
};

}  // namespace quorvane
