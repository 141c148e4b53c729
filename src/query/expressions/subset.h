// A selection vector over a block, for the nodes that evaluate an operand on only some of their rows.
#pragma once

#include <vector>

#include "query/expressions/bound_expr.h"

namespace quorvane {

class Subset {
 public:
  /// Selects the rows of the block whose bits are set.
  Subset(const Block&, const uint64_t* bits);

  int64_t size() const { return size_; }

  /// Returns a block of only these rows, of which there must be at least one. The block borrows from the subset.
  Block block() const;

  /// Returns the rows as positions in the whole block, for taking from an array of that block's values.
  RowSelection places() const { return {0, size_, is_whole() ? nullptr : places_.data()}; }

  /// Scatters one bit for each of these rows into a bitmap over the whole block.
  void spread(const uint64_t* bits, uint64_t* whole_bits) const;

  /// Writes one bit for each row of the whole block: whether it is one of these and the condition is true.
  void test(const BoundExpr& condition, uint64_t* whole_bits) const;

 private:
  bool is_whole() const { return size_ == whole_.rows.count; }

  const Block& whole_;
  int64_t size_;
  std::vector<uint16_t> places_;
  std::vector<uint16_t> selected_;  // Needed only if the whole block has a selection vector itself.
};

}  // namespace quorvane
