// Some of the rows of a block, for the nodes that run an operand on fewer rows than they were asked for.
#pragma once

#include <vector>

#include "query/expressions/bound_expr.h"

namespace quorvane {

class Subset {
 public:
  /// Takes the rows of the block whose bits are set.
  Subset(const Block&, const uint64_t* bits);

  int64_t size() const { return size_; }

  /// Returns a block of only these rows, of which there must be some. It borrows from the subset.
  Block block() const;

  /// Returns the rows as positions in the whole block, for taking from an array of that block's values.
  RowSelection places() const { return {0, size_, is_whole() ? nullptr : places_.data()}; }

  /// Takes one bit for each of these rows and writes one for each row of the whole block.
  void spread(const uint64_t* bits, uint64_t* whole_bits) const;

  /// Writes one bit for each row of the whole block: whether it is one of these and the condition is true.
  void test(const BoundExpr& condition, uint64_t* whole_bits) const;

 private:
  bool is_whole() const { return size_ == whole_.rows.count; }

  const Block& whole_;
  int64_t size_;
  std::vector<uint16_t> places_;
  std::vector<uint16_t> picked_;  // Is needed only if the whole block is itself picked.
};

}  // namespace quorvane
