// The first level of grouping: one batch by itself, as long as that leaves far fewer groups than rows.
#pragma once

#include <optional>
#include <span>

#include "base/pool_vector.h"
#include "query/operators/aggregate/key_words.h"

namespace quorvane {

/// Gives every row a slot. Rows of one slot have equal keys; but some slots may have no rows, and since a dictionary
/// may hold a text twice, equal keys may be in two slots.
struct BatchGroups {
  size_t slots = 0;
  PoolVector<uint32_t> slot_of_row;  // Is empty if there are no key columns.
  PoolVector<uint32_t> first_rows;   // Has the first row of each slot that has one; they ascend.

  uint32_t slot_of(uint32_t row) const { return slot_of_row.empty() ? 0 : slot_of_row[row]; }
};

/// Groups without hashing: dictionary keys and integers of a narrow range are the slots. Returns nothing for other
/// keys.
std::optional<BatchGroups> group_by_codes(std::span<const ArrayPtr> columns, size_t rows);

/// Returns nothing as soon as it sees too many groups.
std::optional<BatchGroups> group_by_hashing(const KeyLayout&, const KeySpan&);

}  // namespace quorvane
