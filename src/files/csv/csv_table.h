// A CSV file as a table. It may be compressed with gzip and may begin with a byte-order mark.
//
// The options are `header`, `delimiter` (also `sep` and `delim`), `on_bad_lines`, `ignore_errors` and `filter`. The
// first row decides how many fields a row has. Messages number rows by their line, counted from the first after the
// header.
#pragma once

#include "files/input/file_request.h"
#include "files/input/file_table.h"

namespace quorvane {

FileTablePtr read_csv_file(const FileRequest&, CallContext&);

/// Counts the rows of the table without parsing a value. It prints no warnings.
RowCounter csv_file_fast_scan(const FileRequest&, CallContext&);

}  // namespace quorvane
