// The index over the build side of a join, which correlated subqueries use too. Dense integers are addresses, sparser
// ones are ranked in a bitmap, and all other keys are hashed.
//
// Keys are equal as `=` says: 5 = 5.0 and 0.0 = -0.0, while NULL and NaN equal nothing. Two columns that are compared
// must both be numeric or have the same plain type; any other pair never matches. Without key columns, every row
// matches.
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

/// Any number of workers may search it at once.
class KeyIndex {
 public:
  KeyIndex(const BatchPtr&, std::span<const int> keys, CallContext&);
  ~KeyIndex();

  /// Returns for each row of `probe` the first build row with its keys, or kNoRow.
  PoolVector<uint32_t> first_matches(const arrow::RecordBatch& probe, std::span<const int> keys) const;

  /// Returns the next build row with the same keys as this one, or kNoRow.
  uint32_t next_match(uint32_t row) const { return next_.empty() ? kNoRow : next_[row]; }

  /// Returns for each build row the number of rows from it on that have its keys.
  PoolVector<uint32_t> match_counts() const;

  /// Returns whether no key has more than one row.
  bool is_unique() const { return next_.empty(); }

  /// If the keys are the integers of a range, each once, returns the rows in key order, and from then on finds
  /// positions in that order instead of rows. A caller that sorts the batch likewise saves a random read for each
  /// search.
  std::optional<PoolVector<uint32_t>> take_order_of_keys();

 private:
  class Lookup;

  PoolVector<uint32_t> first_matches(std::span<const ArrayPtr> keys, size_t rows) const;

  std::unique_ptr<Lookup> lookup_;
  PoolVector<uint32_t> first_;  // The first row of each bucket. Empty if the buckets are the rows.
  PoolVector<uint32_t> next_;
  size_t rows_;
};

}  // namespace quorvane
