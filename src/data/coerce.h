// Assignment coercion: which values a column accepts. Every code path that stores a value calls this, so a value is
// stored the same way, or refused with the same message, wherever it came from. Every column accepts NULL; what isn't
// listed is refused.
//
//   integers          integers of 64 bits, whatever width the column declares; floats, truncated towards zero;
//                     dates and timestamps as their number
//   floats            every number
//   booleans          booleans
//   text              text; numbers, booleans, documents, arrays, dates and timestamps, written out
//   dates, timestamps each other; integers as days or microseconds; the text of a date, a timestamp or an integer
//   binaries          bytes; vectors, also as text, as their float32 bytes
//   blobs             bytes
//   vectors           vectors, arrays of numbers, their text, float32 bytes; never empty, all of one dimension
//
// A refusal is an Error of the kind invalid_input that names the column.
#pragma once

#include <span>

#include "base/arrow.h"
#include "data/schema.h"
#include "data/value.h"

namespace quorvane {

/// Returns the values in the column's Arrow type. An array that has it already is returned as it is, and so are
/// dictionaries and the Large forms for text and binary columns.
/// Vectors for a column that has no dimension yet take that of the first.
ArrayPtr coerce(const ArrayPtr&, const Column&);

/// Coerces cells of mixed kinds. With a `stride`, it takes every stride-th cell: one column of a table
/// stored in row-major order.
ArrayPtr coerce(std::span<const Value>, const Column&, size_t stride = 1);

/// Returns an array that holds the coerced value in every row.
ArrayPtr coerce_repeated(const Value&, int64_t rows, const Column&);

/// Returns one cell in the kind that the column is read in: boolean, int64, float64, string, date, timestamp, binary,
/// blob or fixed_list, or NULL.
Value coerce(const Value&, const Column&);

}  // namespace quorvane
