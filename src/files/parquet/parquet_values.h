// Maps the many types of Parquet to the few that tables have.
//
//   Parquet                          in a query             in a column that an import creates
//   integers, floats, booleans       Int64, Float64, Bool   the same
//   dates, timestamps                Date32, microseconds   text
//   decimals of up to 15 digits      Float64                text
//   bytes, fixed lists of floats     bytes, vectors         the same
//   all else                         text                   text
#pragma once

#include "base/arrow.h"
#include "data/schema.h"

namespace quorvane {

Column parquet_column_of_query(const arrow::Field&);
Column parquet_column_of_import(const arrow::Field&);

/// Converts as `coerce` does. Beyond that, decimals are numbers or their exact text, and lists of byte values are
/// bytes.
ArrayPtr convert_parquet_values(const ArrayPtr&, const Column&);

}  // namespace quorvane
