// The lengths of texts in characters, measured on the encoded chunk. Zone maps and offsets hold lengths in bytes, and
// a UTF-8 text has at most as many characters as bytes and at least a quarter as many. That rules out most segments
// and rows before any character is counted.
#pragma once

#include <span>
#include <vector>

#include "storage/scan/scan.h"

namespace quorvane {

/// The texts that have from `shortest` to `longest` characters, and perhaps the NULLs.
struct LengthRange {
  int64_t shortest = 0;
  int64_t longest = INT64_MAX;
  bool null_passes = false;
};

/// Returns the rows of a morsel whose text is in the range. Deleted rows may be among them.
Selection rows_of_length(SegmentReader&, const Selection& morsel, int column, LengthRange);

/// Returns the length of each selected text as an Int64 array.
ArrayPtr gather_lengths(const Scan&, std::span<const Selection>, int column);

}  // namespace quorvane
