// A Parquet file as a table. A morsel is a row group, which is skipped if its statistics rule out the scan's hint.
//
// The option `columns` lists the wanted columns, separated by U+001F. The option `filter` applies to float columns
// only.
#pragma once

#include <optional>

#include "files/input/file_request.h"
#include "files/input/file_table.h"
#include "files/input/numeric_comparison.h"

namespace quorvane {

/// The words with which failures are reported.
struct ParquetMessages {
  std::string_view format_name = "Parquet";
  std::string_view footer_failure = "";
  std::string_view open_failure = "";
  std::string_view decode_failure = "";
};

FileTablePtr read_parquet_file(const FileRequest&, CallContext&, const ParquetMessages& = {});

/// Counts all rows by the footer or, with a comparison, those for which it holds. Returns nothing if the comparison is
/// not on a float column, or the request has options.
std::optional<RowCounter> read_parquet_filter_fast_path(const FileRequest&, const std::optional<NumericComparison>&);

}  // namespace quorvane
