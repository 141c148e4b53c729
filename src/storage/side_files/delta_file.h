// "{table file}.delta": appended plain rows, one record for each batch, back to back. There is no header.
//
//   u64 n, n ids
//   four times, for integers, floats, texts and booleans:
//     u32 count, for each column:  u16 length and name, then n values: i64, f64, u32 length and bytes, or u8
//
// The format has no NULL, bytes or vectors, and no checksum; rows without the first three are called plain. All records
// of one file have the same columns.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/arrow.h"
#include "data/row_id.h"
#include "data/schema.h"

namespace quorvane {

/// Tells whether a record can hold the rows, which have the columns of the schema.
bool are_plain_rows(const arrow::RecordBatch&, const TableSchema&);

std::string encode_delta_record(std::span<const RowId>, const arrow::RecordBatch&, const TableSchema&);

/// The same two for one row, which has a coerced value for each column.
bool is_plain_row(std::span<const Value>, const TableSchema&);
std::string encode_delta_record(RowId, std::span<const Value>, const TableSchema&);

enum class DeltaGroup { integers, floats, texts, booleans };

struct DeltaColumn {
  std::string_view name;
  DeltaGroup group;
  std::string_view bytes;

  /// Returns the type that a table gives a column of this group which it doesn't have yet.
  ColumnType type() const;
  /// Decodes one value for each row of the record. Text that isn't UTF-8 reads as empty.
  void read(std::span<Value> out) const;
};

struct DeltaRecord {
  RowIds ids;
  std::vector<DeltaColumn> columns;
  size_t size = 0;
};

/// Parses the record at the start of `bytes`. Returns nothing at a torn tail: a record that is cut short, has no rows,
/// or has the id 0.
std::optional<DeltaRecord> parse_delta_record(std::string_view bytes);

}  // namespace quorvane
