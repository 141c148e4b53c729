// The integer matrix product inside the filter of a vector search: a tile of eight rows times any number of queries.
#pragma once

#include <cstdint>
#include <span>

#define QUORVANE_AVX2 __attribute__((target("avx2,fma")))

namespace quorvane {

inline constexpr size_t kTileRows = 8;

/// The codes of one row or query that fill a SIMD register.
struct alignas(32) CodeRegister {
  static constexpr size_t kLanes = 16;
  int16_t lanes[kLanes];
};

/// The same 16 dimensions of all rows of a tile.
struct alignas(64) TileSlice {
  CodeRegister rows[kTileRows];
};

struct alignas(32) TileProducts {
  int32_t rows[kTileRows];
};

/// Writes the dot products of the tile's rows with each query. The queries follow each other, with one register for
/// each slice of the tile. No sum may overflow, and the processor must have AVX2.
void multi_query_scores(std::span<const TileSlice> tile, const CodeRegister* queries, std::span<TileProducts> out);

}  // namespace quorvane
