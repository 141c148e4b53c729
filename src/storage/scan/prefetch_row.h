// A row's cells lie in as many places as it has columns. Prefetching them all lets the cache misses overlap.
#pragma once

#include <span>

#include "storage/format/segment.h"

namespace quorvane {

/// Returns one of the chunks, or null. Holding it keeps a compressed group open while the cells are read.
ChunkPtr prefetch_row(const Segment&, std::span<const int> columns, uint32_t row);

}  // namespace quorvane
