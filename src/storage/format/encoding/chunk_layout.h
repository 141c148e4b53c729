// The bytes of one column in one row group: a tag, then the payload of that encoding.
//
//   tag  encoding           payload (little-endian, unaligned; n counts the rows)
//   0    plain              u64 n, then by the column's type:
//                             boolean            n bits, lowest first
//                             integer, float     n values of 8 bytes
//                             text, bytes, blob  n + 1 offsets u32, u64 length, the bytes
//                             dictionary text    u64 m, n codes u32, m offsets u32, u64 length, the bytes
//                             vector             u32 dimension, n rows as compute/vector_codec.h lays them out
//   1    runs of integers   u64 n, u64 r, r times (i64 value, u32 length)
//   2    packed integers    u64 n, u8 width, i64 base, n differences of `width` bits, lowest bit first
//   3    runs of booleans   u64 n, u64 r, r times (u8 value, u32 length)
//   4    text dictionary    u64 n, u64 m, u8 width, n codes of `width` bytes, m offsets u32, u64 length, the bytes
//   5    float dictionary   u64 n, u32 d, u8 width, n codes of `width` bytes, d floats
//
// In a text dictionary code 0 is NULL and code k is entry k - 1; in a float dictionary code k is entry k.
// A tag that is unknown, or that doesn't serve the column's type, counts as 0.
#pragma once

#include <cstdint>
#include <string_view>

#include "data/types.h"

namespace quorvane {

enum class ColumnEncoding : uint8_t {
  plain,
  integer_runs,
  packed_integers,
  boolean_runs,
  text_dictionary,
  float_dictionary
};

inline constexpr size_t kIntegerRunSize = 12;
inline constexpr size_t kBooleanRunSize = 5;

enum class ChunkForm : uint8_t {
  absent,    // Nothing is stored and every row is NULL.
  sequence,  // Nothing is stored and row i holds base + i, as implicit ids do.
  plain,
  runs,
  bit_packed,
  dictionary,
};

/// The locations of a chunk's parts. None of them is aligned.
struct ChunkLayout {
  ChunkForm encoding = ChunkForm::absent;
  PhysicalType physical = PhysicalType::int64;
  uint64_t count = 0;
  /// The data of each row or run: numbers, bits, runs, packed differences, codes or vectors.
  std::string_view values = {};
  /// The bits of a packed difference, the bytes of a code, or the bytes of a vector.
  uint64_t width = 0;
  int64_t base = 0;
  uint32_t dimension = 0;
  /// The bytes of the texts (rows or dictionary entries), or the floats of a dictionary.
  std::string_view entries = {};
  /// Where each text starts in `entries`, and where the last one ends.
  std::string_view offsets = {};
  /// The size of the whole chunk in bytes.
  size_t size = 0;
};

/// Finds the parts of the chunk that starts `bytes`, in constant time, or throws if they don't all lie within `bytes`.
/// It doesn't validate their contents. Without `tagged` the chunk is a bare plain payload.
ChunkLayout parse_chunk(std::string_view bytes, ColumnType, bool tagged);

}  // namespace quorvane
