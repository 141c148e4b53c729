// Zone maps: the minimum and maximum of one column in one segment, by which a scan skips segments that cannot match.
#pragma once

#include <bit>
#include <cstdint>
#include <optional>

#include "data/types.h"

namespace quorvane {

class Chunk;

/// The bounds of the values that aren't NULL or NaN; for text, of their lengths in bytes. Bounds from a file need not
/// be tight and are not validated: they may decide what is skipped, never an address or a size.
struct ZoneMap {
  int64_t min = 0;  // The bits of a double if `is_float`.
  int64_t max = 0;
  bool is_float = false;
  bool has_nulls = false;  // False proves nothing, since some writers never set it. Ask the chunk.

  double float_min() const { return std::bit_cast<double>(min); }
  double float_max() const { return std::bit_cast<double>(max); }
  bool operator==(const ZoneMap&) const = default;
};

/// Tells whether the type is one of numbers, dates, timestamps or text.
bool has_zone_map(ColumnType);

/// Returns the tight bounds of a chunk, or nothing if its type has no zone maps or all its rows are NULL.
std::optional<ZoneMap> compute_zone_map(const Chunk&);

}  // namespace quorvane
