// A JSON file as a table. The layout is found by looking at the file:
//
//   lines             {"a": 1}⏎{"a": 2}                       see json_lines.h
//   array             [{"a": 1}, {"a": 2}]                    columns in byte order
//   split             {"columns": ["a"], "data": [[1], [2]]}
//   column-oriented   {"a": {"0": 1, "1": 2}}                 each column is sorted by its row numbers
//   any other object  {"a": 1}                                one row
//
// All but the first are one document, which is held in memory as a whole.
#pragma once

#include "files/input/file_request.h"
#include "files/input/file_table.h"

namespace quorvane {

FileTablePtr read_json_file(const FileRequest&, CallContext&);

}  // namespace quorvane
