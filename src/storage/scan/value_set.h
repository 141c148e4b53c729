// The values that a ColumnPredicate accepts, in the form in which they are tested on encoded chunks. A value set knows
// nothing of negation, NULLs and patches. Any number of threads may use one.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <span>

#include "base/assert.h"
#include "storage/format/segment.h"
#include "storage/scan/filter.h"
#include "storage/scan/prepared_filter.h"

namespace quorvane {

template <class T>
using BlockValues = std::array<T, kFilterBlockRows>;

/// The test of one chunk. It must not outlive the chunk or the value set.
struct ChunkTest {
  ZoneMatch match = ZoneMatch::some;
  /// Sets the bits of the accepted rows, which start clear. It may leave out rows that are not `open`.
  /// It is only set if `match` is `some`.
  std::function<void(const RowSelection& block, const BlockBits& open, BlockBits& accepted)> mark = nullptr;
  bool is_costly = false;
};

class ValueSet {
 public:
  /// A list is only looked up by hash if it is no longer than this.
  static constexpr size_t kMostKeys = 32;

  virtual ~ValueSet() = default;

  /// Tells how many of the values between the bounds of the column's zone map are accepted.
  virtual ZoneMatch check_zone_map(const Segment&, int column) const = 0;

  /// Makes the test for a chunk of which about `rows` rows will be tested.
  virtual ChunkTest test_on(const Chunk&, int64_t rows) const = 0;

  /// Tells whether NaN is rejected, which a zone map knows nothing about.
  virtual bool rejects_nan() const { return false; }

  /// Returns `hash_of_key` of each value if the set is a short list of integers or texts, else nothing.
  virtual std::span<const uint64_t> key_hashes() const { return {}; }

  /// Tells whether the set is all values between two bounds.
  virtual bool is_interval() const { return false; }

  /// Returns the rows of an ascending chunk that lie in the interval.
  virtual RowRange bisect(const Chunk&) const { unreachable(); }
};

using ValueSetPtr = std::unique_ptr<const ValueSet>;

// number_set.cpp
ValueSetPtr make_value_set(const Range<int64_t>&);
ValueSetPtr make_value_set(const Range<double>&);
ValueSetPtr make_value_set(const OneOf<int64_t>&);
ValueSetPtr make_value_set(const OneOf<double>&);
ValueSetPtr make_value_set(const SharedIntegers&);

// text_set.cpp
ValueSetPtr make_value_set(const Range<std::string>&);
ValueSetPtr make_value_set(const OneOf<std::string>&);
ValueSetPtr make_value_set(const TextMatch&);

}  // namespace quorvane
