// Finds the rows of a batch by their keys, for joins and correlated subqueries.
//
// Keys are equal as `=` says: 5 = 5.0 and 0.0 = -0.0, while NULL and NaN equal nothing. Two columns
// that are compared hold numbers or have the same plain type; any other pair never matches. Without
// key columns, every row matches.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "base/pool_vector.h"
#include "data/take_rows.h"

namespace quorvane {

/// Any number of lanes may search it.
class KeyIndex {
 public:
  KeyIndex(const BatchPtr&, std::span<const int> keys, CallContext&);
  ~KeyIndex();

  /// Returns for each row of `probe` the first indexed row with its keys, or kNoRow.
  PoolVector<uint32_t> first_matches(const arrow::RecordBatch& probe, std::span<const int> keys) const;

  /// Returns the next indexed row with the same keys as this one, or kNoRow.
  uint32_t next_match(uint32_t row) const { return next_.empty() ? kNoRow : next_[row]; }

  /// Tells whether no search finds more than one row.
  bool is_unique() const { return next_.empty(); }

  /// If the keys are the integers of a range, each once, returns the rows in their order, and from then on finds
  /// places in that order instead of rows. Whoever sorts the batch likewise saves a random read for each search.
  std::optional<PoolVector<uint32_t>> take_order_of_keys();

 private:
  class Lookup;

  std::unique_ptr<Lookup> lookup_;
  PoolVector<uint32_t> first_;  // Has the first row of each place; it is empty if the places are the rows.
  PoolVector<uint32_t> next_;
  size_t rows_;
};

}  // namespace quorvane
