// A single query waits for memory, and AVX2 keeps up with that. A batch is bound by arithmetic, which AVX-512 VNNI does
// more than twice as fast.

#include "compute/code_products.h"

#ifdef __x86_64__

#include <immintrin.h>

namespace quorvane {
namespace {

// Sums of these types stay in their registers; g++ 12 would copy each __m256i in every round of a loop.
using Sums8 = int32_t __attribute__((vector_size(32)));
using Sums16 = int32_t __attribute__((vector_size(64)));

// These two add up lanes within each 128 bits. After both, every 128 bits hold one partial sum of each of four inputs.

QUORVANE_AVX2 inline Sums8 add_pairs(Sums8 a, Sums8 b) {
  return __builtin_shufflevector(a, b, 0, 8, 1, 9, 4, 12, 5, 13) +
         __builtin_shufflevector(a, b, 2, 10, 3, 11, 6, 14, 7, 15);
}

QUORVANE_AVX2 inline Sums8 add_fours(Sums8 a, Sums8 b) {
  return __builtin_shufflevector(a, b, 0, 1, 8, 9, 4, 5, 12, 13) +
         __builtin_shufflevector(a, b, 2, 3, 10, 11, 6, 7, 14, 15);
}

QUORVANE_AVX2 void multiply_one_query(std::span<const TileSlice> tile, const CodeRegister* query, TileProducts& out) {
  Sums8 sums[kTileRows] = {};
  for (size_t i = 0; i < tile.size(); ++i) {
    const __m256i factors = _mm256_load_si256(reinterpret_cast<const __m256i*>(&query[i]));
    const auto* rows = reinterpret_cast<const __m256i*>(&tile[i]);
#pragma GCC unroll 8
    for (size_t row = 0; row < kTileRows; ++row)
      sums[row] += reinterpret_cast<Sums8>(_mm256_madd_epi16(factors, rows[row]));
  }
  const Sums8 low = add_fours(add_pairs(sums[0], sums[1]), add_pairs(sums[2], sums[3]));
  const Sums8 high = add_fours(add_pairs(sums[4], sums[5]), add_pairs(sums[6], sums[7]));
  *reinterpret_cast<Sums8*>(out.rows) = __builtin_shufflevector(low, high, 0, 1, 2, 3, 12, 13, 14, 15) +
                                        __builtin_shufflevector(low, high, 4, 5, 6, 7, 8, 9, 10, 11);
}

#define QUORVANE_VNNI __attribute__((target("avx512f,avx512bw,avx512vnni")))

constexpr size_t kQueriesAtOnce = 4;

/// Adds neighbouring lanes: the first half of the result comes from `a`, the second from `b`.
QUORVANE_VNNI inline Sums16 add_neighbours(Sums16 a, Sums16 b) {
  return __builtin_shufflevector(a, b, 0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30) +
         __builtin_shufflevector(a, b, 1, 3, 5, 7, 9, 11, 13, 15, 17, 19, 21, 23, 25, 27, 29, 31);
}

/// Each register holds two rows, so four queries need 16 sums and only half a load for each multiplication.
QUORVANE_VNNI void multiply_four_queries(std::span<const TileSlice> tile, const CodeRegister* queries,
                                         TileProducts* out) {
  Sums16 sums[kQueriesAtOnce][kTileRows / 2] = {};
  for (size_t i = 0; i < tile.size(); ++i) {
    const auto* pairs = reinterpret_cast<const __m512i*>(&tile[i]);
#pragma GCC unroll 4
    for (size_t query = 0; query < kQueriesAtOnce; ++query) {
      const __m512i factors =
          _mm512_maskz_broadcast_i64x4(0xFF, *reinterpret_cast<const __m256i*>(&queries[query * tile.size() + i]));
#pragma GCC unroll 4
      for (size_t pair = 0; pair < kTileRows / 2; ++pair) {
        Sums16& sum = sums[query][pair];
        sum = reinterpret_cast<Sums16>(_mm512_dpwssd_epi32(reinterpret_cast<__m512i>(sum), factors, pairs[pair]));
      }
    }
  }
#pragma GCC unroll 2
  for (size_t query = 0; query < kQueriesAtOnce; query += 2) {
    const auto &first = sums[query], &second = sums[query + 1];
    const Sums16 of_first = add_neighbours(add_neighbours(first[0], first[1]), add_neighbours(first[2], first[3]));
    const Sums16 of_second = add_neighbours(add_neighbours(second[0], second[1]), add_neighbours(second[2], second[3]));
    _mm512_storeu_si512(&out[query], reinterpret_cast<__m512i>(add_neighbours(of_first, of_second)));
  }
}

}  // namespace

void multi_query_scores(std::span<const TileSlice> tile, const CodeRegister* queries, std::span<TileProducts> out) {
  size_t query = 0;
  if (__builtin_cpu_supports("avx512vnni") && __builtin_cpu_supports("avx512bw")) {
    for (; query + kQueriesAtOnce <= out.size(); query += kQueriesAtOnce)
      multiply_four_queries(tile, queries + query * tile.size(), &out[query]);
  }
  for (; query < out.size(); ++query) multiply_one_query(tile, queries + query * tile.size(), out[query]);
}

}  // namespace quorvane

#endif
