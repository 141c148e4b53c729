// Newline-delimited JSON as a table: one object on each line that isn't blank. Columns come in the order in which their
// keys first appear. No JSON string holds a raw line feed, so a morsel simply has the lines that start in its bytes.
#pragma once

#include <optional>

#include "files/input/file_request.h"
#include "files/input/file_table.h"
#include "files/input/input_file.h"
#include "files/input/numeric_comparison.h"

namespace quorvane {

FileTablePtr read_ndjson_text(const FileRequest&, InputFile, CallContext&);

/// Whether the line feed after the last line counts: it makes the difference for a file of one line.
enum class FinalLineFeed : bool { ignored, counts };

/// Judges by the braces at the ends of the first few lines.
bool looks_like_ndjson(const InputFile&, FinalLineFeed);

/// Counts the lines that aren't blank or, with a comparison, those whose top-level key of that name has a number for
/// which it holds. The number may stand in quotes. Lines are not validated. Returns nothing unless the file is blank or
/// looks like newline-delimited JSON.
std::optional<RowCounter> read_json_fast_path(const std::string& path, const std::optional<NumericComparison>&);

/// Returns the offset of the first byte that isn't blank, or the size of the file.
uint64_t start_of_json(const InputFile&);

/// Returns the error with the line and column of an offset in the file.
Error json_parse_error(std::string_view problem, const InputFile&, uint64_t offset);

/// The start of the message for a file whose first lines can't be read.
inline constexpr std::string_view kJsonInferenceFailure = "JSON schema inference: Json error: ";

}  // namespace quorvane
