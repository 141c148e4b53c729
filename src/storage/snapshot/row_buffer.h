// Single rows that wait as plain values. Arrow arrays cost far more than one row's values do, so they are made for many
// rows at once.
#pragma once

#include <span>
#include <vector>

#include "storage/snapshot/change_set.h"

namespace quorvane {

class RowBuffer {
 public:
  size_t size() const { return ids_.size(); }
  bool empty() const { return ids_.empty(); }
  RowId first_id() const { return ids_.front(); }

  /// Takes one coerced value for each column. Ids must ascend.
  void add(RowId, std::span<const Value> row);

  /// Tells whether some row has exactly this value in the column.
  bool contains(int column, const Value&) const;

  /// Empties the buffer and returns the change that inserts its rows.
  ChangeSet take(const TableSchema&);

 private:
  RowIds ids_;
  std::vector<Value> cells_;  // In row-major order.
};

}  // namespace quorvane
