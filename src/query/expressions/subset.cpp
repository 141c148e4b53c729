#include "query/expressions/subset.h"

#include <algorithm>

#include "base/assert.h"
#include "base/bits.h"
#include "base/list_bits.h"

namespace quorvane {

Subset::Subset(const Block& block, const uint64_t* bits) : whole_(block), size_(count_bits(bits, block.rows.count)) {
  if (is_whole()) return;
  places_.resize(size_ + kListSlack);
  list_set_bits(bits, block.rows.count, 0, places_.data());
  if (!block.rows.selected) return;
  selected_.resize(size_);
  for (int64_t i = 0; i < size_; ++i) selected_[i] = block.rows.selected[places_[i]];
}

Block Subset::block() const {
  QV_ASSERT(size_ > 0);
  if (is_whole()) return whole_;
  return whole_.with({whole_.rows.first, size_, whole_.rows.selected ? selected_.data() : places_.data()});
}

void Subset::spread(const uint64_t* bits, uint64_t* whole_bits) const {
  if (is_whole()) return void(std::copy_n(bits, words_for_bits(size_), whole_bits));
  std::fill_n(whole_bits, words_for_bits(whole_.rows.count), 0);
  for_each_set_bit(bits, size_, [&](size_t i) { set_bit(whole_bits, places_[i]); });
}

void Subset::test(const BoundExpr& condition, uint64_t* whole_bits) const {
  std::vector<uint64_t> bits(words_for_bits(size_));
  condition.mask(block(), bits.data());
  spread(bits.data(), whole_bits);
}

}  // namespace quorvane
