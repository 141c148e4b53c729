// Key filters: sideways information passing from one source of a join into the scan of another, which then drops the
// rows that can't find a match before anything is decoded or probed. A filter may let other rows through as well.
//
// Integers in a narrow span make a bitmap. Wider spans, texts and keys of several columns make a Bloom filter.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "base/integer_set.h"
#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Tells whether there are key filters for columns of this type.
bool has_key_filter(const arrow::DataType&);

class JoinKeyFilter {
 public:
  /// Takes one array for each column of the key. `filtered_rows` limits the size of a bitmap.
  JoinKeyFilter(std::span<const ArrayPtr> keys, uint64_t filtered_rows);

  size_t bytes() const { return set_->bytes(); }

  /// Returns the filter as a column predicate, for a key of one column.
  Accepted accepted() const;

  /// Returns the filter as a condition, for a key of several columns.
  BoundPtr condition(std::vector<BoundPtr> columns) const;

 private:
  bool is_text_;
  std::shared_ptr<const IntegerSet> set_;  // The keys themselves, or their hashes.
};

}  // namespace quorvane
