// The numbers of a block of rows, ready for an aggregate's loop: 8 bytes each, with 0 in the place of NULL. Plain
// values are read where they lie in the file; all others are decoded into a buffer that stays in the first-level cache.
#pragma once

#include <array>

#include "base/bits.h"
#include "compute/aggregate_rules.h"
#include "storage/format/encoding/chunk.h"

namespace quorvane {

class ValueBlock {
 public:
  static constexpr int64_t kMostRows = 1024;
  using Bits = std::array<uint64_t, words_for_bits(kMostRows)>;

  ValueBlock() {}  // Leaves the buffer uninitialised.
  ValueBlock(const ValueBlock&) = delete;

  size_t size() const { return size_; }
  bool has_nulls() const { return has_nulls_; }
  const Bits& nulls() const { return nulls_; }

  /// T is double for a chunk of floats, and int64_t for integers, dates, timestamps and booleans.
  template <Tallied T>
  Unaligned<T> values() const {
    return values_;
  }

  /// Calls visit(i) for each row that isn't NULL.
  void for_each_value(auto visit) const {
    if (has_nulls_) return for_each_set_bit(valid_rows().data(), size_, visit);
    for (size_t i = 0, size = size_; i < size; ++i) visit(i);
  }

  /// The chunk must outlive the use of the values.
  void read(const Chunk&, const RowSelection&);

  /// Reads only which rows are NULL, from a chunk of any type. The block then has no values.
  void read_nulls(const Chunk&, const RowSelection&);

  /// Makes it a block without values and without NULLs.
  void reset(size_t rows);

  /// Makes all rows the number with these bits.
  void fill(uint64_t bits, size_t rows);

  /// Replaces one row by a cell of a chunk of the same type.
  void replace(size_t row, const Chunk&, int64_t cell);

  /// Replaces the rows whose bits are clear by 0, or by NULL.
  void zero_unless(const Bits& kept);
  void null_unless(const Bits& kept);

 private:
  Bits valid_rows() const;
  void zero_values_unless(const Bits& kept);

  size_t size_ = 0;
  bool has_nulls_ = false;
  Bits nulls_;
  const char* values_ = nullptr;  // In a chunk, or `buffer_`.
  alignas(64) char buffer_[kMostRows * sizeof(uint64_t)];
};

}  // namespace quorvane
