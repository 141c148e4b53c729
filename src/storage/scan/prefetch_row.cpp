#include "storage/scan/prefetch_row.h"

#include "base/prefetch.h"

namespace quorvane {
namespace {

/// Unless it is inlined, GCC finds that it has no effect and drops the call.
QUORVANE_ALWAYS_INLINE void prefetch_cell(const ChunkLayout& chunk, uint64_t row) {
  const bool is_plain = chunk.encoding == ChunkForm::plain;
  const bool is_number = chunk.physical == PhysicalType::int64 || chunk.physical == PhysicalType::float64;
  if (is_plain && is_number) prefetch_ahead(chunk.values.data(), row * sizeof(int64_t));
  if (chunk.encoding == ChunkForm::bit_packed) prefetch_ahead(chunk.values.data(), row * chunk.width / 8);
  if (chunk.encoding == ChunkForm::dictionary) prefetch_ahead(chunk.values.data(), row * chunk.width);
  if (is_plain && chunk.physical == PhysicalType::bytes && row < chunk.count) {
    prefetch_ahead(chunk.offsets.data(), row * sizeof(uint32_t));
    // Where the texts are about equally long, this finds the bytes, or at least their page, without the offset.
    prefetch_ahead(chunk.entries.data(), row * chunk.entries.size() / chunk.count);
  }
}

}  // namespace

ChunkPtr prefetch_row(const Segment& segment, std::span<const int> columns, uint32_t row) {
  ChunkPtr chunk;
  for (int column : columns) {
    if (column == kIdColumn) continue;
    chunk = segment.chunk(column, ReadPattern::point);
    prefetch_cell(chunk->layout(), row);
  }
  return chunk;
}

}  // namespace quorvane
