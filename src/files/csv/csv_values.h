// Converts the fields of indexed CSV rows into an Arrow array, one column at a time.
//
// Outside text and byte columns, an empty field and a bare `null` are NULL. A quoted number is a number.
#pragma once

#include "base/arrow.h"
#include "data/schema.h"
#include "files/csv/csv_rows.h"
#include "files/input/inferred_table.h"

namespace quorvane {

/// Which fields of a text or byte column are NULL.
struct CsvTextNulls {
  bool bare_word = false;  // A `null` without quotes.
  bool empty = false;
};

/// Returns the kind of value in a field, for type inference.
SeenValues::Kind csv_value_kind(CsvField);

/// Called for a field that doesn't fit its column. If it returns, the field is NULL.
using OnMisfit = FunctionRef<void(uint32_t row, std::string_view text)>;

/// Reads a column as a type that inference gives: Int64, Float64 or text, which is not yet checked for UTF-8.
ArrayPtr parse_inferred_column(const CsvRows&, uint32_t column, ColumnType, CsvTextNulls, OnMisfit);

/// Reads a column as the column of a table. Text stands as it is. Bytes are hexadecimal after `\x`, and else the field
/// itself. For all other types, blanks around the field are dropped:
///
///   numbers            as in inferred columns
///   booleans           true, false, 1 or 0, in any letter case
///   dates, timestamps  their text, or the count of days or microseconds
///   vectors            [1, 2.5]
ArrayPtr parse_table_column(const CsvRows&, uint32_t column, const Column&, CsvTextNulls, OnMisfit);

}  // namespace quorvane
