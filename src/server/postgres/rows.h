// Results as RowDescription and DataRow messages. One table gives each Arrow type its PostgreSQL type and an encoder
// for each of the two formats.
#pragma once

#include <string>
#include <vector>

#include "base/arrow.h"
#include "server/postgres/messages.h"
#include "server/postgres/types.h"

namespace quorvane::postgres {

/// Types that PostgreSQL lacks, such as vectors, are varchar and travel as their text.
const PgType& pg_type_for_arrow(const arrow::DataType&);

/// Throws if the protocol cannot count so many columns.
BackendMessage row_description(const arrow::Schema&, const Formats&);

/// Encodes the rows of one batch, which holds no dictionary.
class RowEncoder {
 public:
  RowEncoder(const arrow::RecordBatch&, const Formats&);
  ~RowEncoder();

  /// Returns a DataRow for each of the rows from `first` to before `end`. Several threads may call it at once.
  std::string encode(int64_t first, int64_t end) const;

 private:
  struct EncodedColumn;

  void append_row(int64_t row, std::string& output) const;

  std::vector<EncodedColumn> columns_;
};

}  // namespace quorvane::postgres
