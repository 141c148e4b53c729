// The two kinds of row number. They are types of their own, so that mixing them doesn't compile.
#pragma once

#include <cstdint>
#include <vector>

namespace quorvane {

/// The identity of a row, which users see as `_id`. It starts at 1 and is never reused or renumbered while the
/// table lives; 0 means none.
enum class RowId : uint64_t {};

/// The index of a row among the stored rows of one snapshot, deleted ones included. It has no meaning outside it.
enum class RowPosition : uint64_t {};

using RowIds = std::vector<RowId>;

constexpr uint64_t number_of(RowId id) { return static_cast<uint64_t>(id); }
constexpr uint64_t number_of(RowPosition position) { return static_cast<uint64_t>(position); }

/// Returns the `count` consecutive ids after `last`.
inline RowIds ids_after(RowId last, uint64_t count) {
  RowIds ids(count);
  for (uint64_t i = 0; i < count; ++i) ids[i] = RowId{number_of(last) + 1 + i};
  return ids;
}

void sort_and_drop_repeats(RowIds&);

}  // namespace quorvane
