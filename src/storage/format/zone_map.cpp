#include "storage/format/zone_map.h"

#include <algorithm>
#include <limits>

#include "base/bits.h"
#include "base/platform.h"
#include "storage/format/encoding/chunk.h"

namespace quorvane {
namespace {

constexpr int64_t kBlockRows = 1024;

/// Bounds for each SIMD lane, since the compiler may not reorder comparisons of floats by itself.
template <class T>
struct Bounds {
  static constexpr int kLanes = 16;
  T lowest[kLanes];
  T highest[kLanes];

  Bounds(T above_all, T below_all) {
    std::ranges::fill(lowest, above_all);
    std::ranges::fill(highest, below_all);
  }

  QUORVANE_ALWAYS_INLINE void add_block(const T* __restrict values, int64_t count) {
    for (int64_t first = 0; first < count; first += kLanes) {
#pragma GCC unroll 1
      for (int lane = 0; lane < kLanes; ++lane) {
        lowest[lane] = values[first + lane] < lowest[lane] ? values[first + lane] : lowest[lane];
        highest[lane] = values[first + lane] > highest[lane] ? values[first + lane] : highest[lane];
      }
    }
  }
};

/// Calls read(rows, values) block by block. NULL rows and the end of the last block repeat a value that counts.
template <class T, class Read>
QUORVANE_ALWAYS_INLINE ZoneMap zone_of(const Chunk& chunk, T above_all, T below_all, Read read) {
  T values[kBlockRows];
  uint64_t nulls[kBlockRows / 64];
  int64_t first_value = 0;
  while (chunk.is_null(first_value)) ++first_value;
  read(RowSelection{first_value, 1}, values);
  const T filler = values[0];

  Bounds<T> bounds(above_all, below_all);
  for (int64_t first = 0; first < chunk.rows(); first += kBlockRows) {
    RowSelection rows{first, std::min(kBlockRows, chunk.rows() - first)};
    read(rows, values);
    chunk.read_nulls(rows, nulls);
    for_each_set_bit(nulls, rows.count, [&](size_t i) { values[i] = filler; });
    std::fill(values + rows.count, values + (rows.count + bounds.kLanes - 1) / bounds.kLanes * bounds.kLanes, filler);
    bounds.add_block(values, rows.count);
  }
  return {std::bit_cast<int64_t>(std::ranges::min(bounds.lowest)),
          std::bit_cast<int64_t>(std::ranges::max(bounds.highest)), std::is_same_v<T, double>, chunk.has_nulls()};
}

QUORVANE_HOT_LOOP ZoneMap float_zone(const Chunk& chunk) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  return zone_of(chunk, kInfinity, -kInfinity, [&](RowSelection rows, double* out) { chunk.read(rows, out); });
}

QUORVANE_HOT_LOOP ZoneMap integer_zone(const Chunk& chunk) {
  return zone_of(chunk, INT64_MAX, INT64_MIN, [&](RowSelection rows, int64_t* out) { chunk.read(rows, out); });
}

QUORVANE_HOT_LOOP ZoneMap length_zone(const Chunk& chunk) {
  return zone_of(chunk, INT64_MAX, INT64_MIN, [&](RowSelection rows, int64_t* out) { chunk.read_lengths(rows, out); });
}

}  // namespace

bool has_zone_map(ColumnType type) {
  return is_text(type) || is_float(type) || traits(type).physical == PhysicalType::int64;
}

std::optional<ZoneMap> compute_zone_map(const Chunk& chunk) {
  if (chunk.encoding() == ChunkForm::absent || !has_zone_map(chunk.type())) return std::nullopt;
  if (is_text(chunk.type())) return length_zone(chunk);
  return is_float(chunk.type()) ? float_zone(chunk) : integer_zone(chunk);
}

}  // namespace quorvane
