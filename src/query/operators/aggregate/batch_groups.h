// Pre-aggregation, the first level of grouping: one batch by itself, if that leaves far fewer groups than rows.
#pragma once

#include <optional>
#include <span>

#include "base/pool_vector.h"
#include "query/operators/aggregate/key_words.h"

namespace quorvane {

/// A slot for every row of a batch. Rows of one slot have equal keys. Some slots may have no rows, and equal keys may
/// be in two slots, since a dictionary may hold a text twice.
struct BatchGroups {
  size_t slots = 0;
  PoolVector<uint32_t> slot_of_row;  // Empty if there are no key columns.
  PoolVector<uint32_t> first_rows;   // The first row of each slot that has one, ascending.

  uint32_t slot_of(uint32_t row) const { return slot_of_row.empty() ? 0 : slot_of_row[row]; }
};

/// Groups by perfect hashing: dictionary codes and integers of a narrow range are the slots. Returns nothing for other
/// keys.
std::optional<BatchGroups> group_by_codes(std::span<const ArrayPtr> columns, size_t rows);

/// Returns nothing as soon as it sees too many groups.
std::optional<BatchGroups> group_by_hashing(const KeyLayout&, const KeySpan&);

}  // namespace quorvane
