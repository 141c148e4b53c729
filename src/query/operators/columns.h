// Small operations on whole columns that grouping, joins and set operations share.
#pragma once

#include <span>
#include <vector>

#include "base/arrow.h"
#include "base/pool_vector.h"

namespace quorvane {

/// Returns 0, 1, 2, … as an Int64 array.
ArrayPtr row_numbers(int64_t rows);

std::vector<int> all_positions(const arrow::Schema&);
std::vector<ArrayPtr> columns_at(const arrow::RecordBatch&, std::span<const int> positions);
std::vector<TypePtr> types_at(const arrow::Schema&, std::span<const int> positions);

/// Returns the column in a form whose validity bitmap shows all its NULLs: Arrow's type of nothing but NULLs has no
/// bitmap, and a dictionary may have them among its entries. Only dictionaries of text or bytes remain.
ArrayPtr with_plain_nulls(const ArrayPtr&);

/// Returns a column of doubles with 0.0 for -0.0 and the same bits for all NaNs, and any other column as it is.
ArrayPtr with_canonical_floats(const ArrayPtr&);

/// Returns the rows that aren't NULL in a column with plain NULLs.
PoolVector<uint32_t> valid_rows(const arrow::Array&);

/// Returns the column with each row at its place. The places must be a permutation of the rows.
ArrayPtr scatter_rows(const ArrayPtr&, std::span<const uint32_t> places);

struct IntegerRange {
  int64_t lowest = INT64_MAX;
  int64_t highest = INT64_MIN;

  uint64_t span() const { return highest < lowest ? 0 : static_cast<uint64_t>(highest) - lowest; }
};

/// Returns the range of the values in the first rows of a column of 64-bit integers, read as signed.
IntegerRange integer_range(const arrow::Array&, size_t rows);

/// Returns Int64 for booleans, dates, times and all integers but UInt64, and Float64 for all floats. Any other type
/// stays.
TypePtr widened_type(const TypePtr&);

/// Converts a column with plain NULLs to its widened type, and back.
ArrayPtr widened(const ArrayPtr&);
ArrayPtr narrowed(const ArrayPtr&, const TypePtr& original);

}  // namespace quorvane
