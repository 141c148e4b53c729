// Writes the live rows of a snapshot to a file, `_id` first, in rounds that bound the memory.
#pragma once

#include <string>

#include "base/call_context.h"
#include "files/input/file_request.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

/// Takes a FORMAT of COPY, in upper case. CSV and TSV have the options `header` and `delimiter` (also `sep` and
/// `delim`).
void export_table_to_file(const Snapshot&, const std::string& path, std::string_view format, const FileOptions&,
                          CallContext&);

void export_table_to_parquet(const Snapshot&, const std::string& path, CallContext&);

}  // namespace quorvane
