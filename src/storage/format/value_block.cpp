#include "storage/format/value_block.h"

#include <algorithm>

#include "base/assert.h"

namespace quorvane {
namespace {

void decode(const Chunk& chunk, const RowSelection& rows, char* out) {
  const PhysicalType physical = chunk.layout().physical;
  if (physical == PhysicalType::float64) return chunk.read(rows, reinterpret_cast<double*>(out));
  if (physical != PhysicalType::boolean) return chunk.read(rows, reinterpret_cast<int64_t*>(out));
  ValueBlock::Bits bits;
  chunk.read_booleans(rows, bits.data());
  for (int64_t i = 0; i < rows.count; ++i) store<int64_t>(out + i * sizeof(int64_t), get_bit(bits.data(), i));
}

/// Masks bits instead of multiplying, so that a NaN or an infinity disappears too.
QUORVANE_HOT_LOOP void copy_or_zero(const char* values, size_t count, const uint64_t* kept, char* out) {
  for (size_t first = 0; first < count; first += 64) {
    const uint64_t word = kept[first / 64];
#pragma GCC ivdep
    for (uint64_t i = 0, end = std::min<size_t>(64, count - first); i < end; ++i)
      store(out + (first + i) * 8, load<uint64_t>(values + (first + i) * 8) & -(word >> i & 1));
  }
}

}  // namespace

void ValueBlock::reset(size_t rows) {
  QV_ASSERT(rows <= kMostRows);
  size_ = rows;
  has_nulls_ = false;
  nulls_ = {};
  values_ = nullptr;
}

void ValueBlock::read_nulls(const Chunk& chunk, const RowSelection& rows) {
  reset(rows.count);
  if (!chunk.has_nulls()) return;
  chunk.read_nulls(rows, nulls_.data());
  has_nulls_ = nulls_ != Bits{};
}

void ValueBlock::read(const Chunk& chunk, const RowSelection& rows) {
  read_nulls(chunk, rows);
  const ChunkLayout& layout = chunk.layout();
  if (layout.encoding == ChunkForm::plain && layout.physical != PhysicalType::boolean && !rows.selected) {
    values_ = layout.values.data() + rows.first * sizeof(uint64_t);
  } else {
    decode(chunk, rows, buffer_);
    values_ = buffer_;
  }
  if (has_nulls_) zero_values_unless(valid_rows());
}

QUORVANE_HOT_LOOP void ValueBlock::fill(uint64_t bits, size_t rows) {
  reset(rows);
  for (size_t i = 0; i < rows; ++i) store(buffer_ + i * sizeof bits, bits);
  values_ = buffer_;
}

void ValueBlock::replace(size_t row, const Chunk& chunk, int64_t cell) {
  const bool is_null = chunk.is_null(cell);
  (is_null ? set_bit : clear_bit)(nulls_.data(), row);
  has_nulls_ = is_null || (has_nulls_ && nulls_ != Bits{});
  if (!values_) return;
  if (values_ != buffer_) std::copy_n(std::exchange(values_, buffer_), size_ * sizeof(uint64_t), buffer_);
  char* value = buffer_ + row * sizeof(uint64_t);
  if (is_null) return store<uint64_t>(value, 0);
  decode(chunk, {cell, 1}, value);
}

void ValueBlock::zero_unless(const Bits& kept) {
  for (size_t i = 0; i < nulls_.size(); ++i) nulls_[i] &= kept[i];
  has_nulls_ = nulls_ != Bits{};
  zero_values_unless(kept);
}

void ValueBlock::null_unless(const Bits& kept) {
  Bits all = {};
  set_all_bits(all.data(), size_);
  for (size_t i = 0; i < nulls_.size(); ++i) nulls_[i] |= all[i] & ~kept[i];
  has_nulls_ = nulls_ != Bits{};
  zero_values_unless(kept);
}

ValueBlock::Bits ValueBlock::valid_rows() const {
  Bits valid = {};
  set_all_bits(valid.data(), size_);
  for (size_t i = 0; i < valid.size(); ++i) valid[i] &= ~nulls_[i];
  return valid;
}

void ValueBlock::zero_values_unless(const Bits& kept) {
  if (values_) copy_or_zero(std::exchange(values_, buffer_), size_, kept.data(), buffer_);
}

}  // namespace quorvane
