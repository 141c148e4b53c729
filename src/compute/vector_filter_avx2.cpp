// Evaluates the filter's lower bound for eight rows at a time. Compilers find neither the multiply-add of integer pairs
// nor the table lookup by byte shuffle, so this is written for AVX2. Other processors score every row.

#include "base/assert.h"
#include "compute/vector_filter.h"

#ifdef __x86_64__

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/prefetch.h"
#include "compute/vector_sketch.h"

namespace quorvane {
namespace {

/// How many rows ahead the codes are prefetched. Queries wait for memory, and a tile's arithmetic would leave it idle.
constexpr size_t kPrefetchedRows = 24;

/// Spreads 16 packed codes over the 16-bit lanes of a register.
template <int kBits>
struct Spread {
  alignas(32) uint8_t bytes[32];   // The two bytes that hold each lane's code.
  alignas(32) uint16_t raise[16];  // The factor that shifts it to the top of the lane.

  constexpr Spread() {
    for (int lane = 0; lane < 16; ++lane) {
      bytes[2 * lane] = lane * kBits / 8;
      bytes[2 * lane + 1] = lane * kBits / 8 + 1;
      raise[lane] = 1 << (16 - kBits - lane * kBits % 8);
    }
  }
};

QUORVANE_AVX2 inline __m256i load_register(const void* aligned) {
  return _mm256_load_si256(static_cast<const __m256i*>(aligned));
}

}  // namespace

/// Eight rows with their codes widened to 16 bits. They stay in the first-level cache while all queries pass by.
template <int kBits>
class VectorFilter::Tile {
 public:
  explicit Tile(const VectorFilter& filter)
      : filter_(filter), codes_(filter.registers_), products_(filter.query_terms_.size()) {}

  QUORVANE_AVX2 void for_each_survivor(std::span<const uint32_t> rows, const float* thresholds, Survivor visit) {
    for (size_t first = 0; first < rows.size(); first += kTileRows) {
      const size_t count = std::min(kTileRows, rows.size() - first);
      load_rows(rows.subspan(first), count);
      multi_query_scores(codes_, filter_.query_codes_.data(), products_);
      const RowTerms terms = row_terms();
      for (size_t query = 0; query < products_.size(); ++query) {
        const __m256 may_pass =
            _mm256_cmp_ps(lower_bounds(terms, query), _mm256_set1_ps(thresholds[query]), _CMP_NGT_UQ);
        for (unsigned bits = _mm256_movemask_ps(may_pass) & ((1 << count) - 1); bits; bits &= bits - 1)
          visit(rows[first + std::countr_zero(bits)], query);
      }
    }
  }

 private:
  struct RowTerms {
    __m256 length, offset, scale;
  };

  /// The bytes that one register of codes comes from, and how many are loaded for it.
  static constexpr size_t kStride = 2 * kBits, kLoaded = kBits == 8 ? 16 : 8;

  /// Loads the first `count` rows, and prefetches later ones.
  QUORVANE_AVX2 void load_rows(std::span<const uint32_t> rows, size_t count) {
    const Codes codes = filter_.codes_;
    const VectorSketch& sketch = *filter_.block_.sketch;
    const bool is_centered = is_euclidean(filter_.metric_) && sketch.centered_rows;
    const float* lengths = (is_centered ? sketch.centered_squared_lengths : sketch.squared_lengths).data();
    const bool is_unsigned = filter_.block_.codec == VectorCodec::uint8;
    const size_t loaded_bytes = codes.head + (filter_.registers_ - 1) * kStride + kLoaded;

    for (size_t i = 0; i < count; ++i) {
      if (i + kPrefetchedRows < rows.size()) {
        prefetch_all(codes.rows.data() + rows[i + kPrefetchedRows] * codes.width, codes.width);
        prefetch_ahead(lengths + rows[i + kPrefetchedRows], 0);
      }
      const size_t start = rows[i] * codes.width;
      // Whole registers would reach beyond the block's last rows, so those get no bound.
      const bool is_readable = start + loaded_bytes <= codes.rows.size();
      squared_lengths_[i] = is_readable ? lengths[rows[i]] : NAN;
      if (!is_readable) continue;
      const char* row = codes.rows.data() + start;
      const float scale = load<float>(row + codes.head - sizeof(float));
      scales_[i] = scale;
      offsets_[i] = is_unsigned ? load<float>(row) + 128 * scale : 1;
      widen(row + codes.head, is_unsigned, i);
    }
  }

  QUORVANE_AVX2 void widen(const char* packed, bool is_unsigned, size_t row) {
    const __m256i levels =
        _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(&filter_.codes_.levels)));
    const __m128i flip = _mm_set1_epi8(is_unsigned ? -128 : 0);
    for (TileSlice& slice : codes_) {
      __m256i wide;
      if constexpr (kBits == 8) {
        wide = _mm256_cvtepi8_epi16(_mm_xor_si128(_mm_loadu_si128(reinterpret_cast<const __m128i*>(packed)), flip));
      } else {
        static constexpr Spread<kBits> kSpread;
        const __m256i spread =
            _mm256_shuffle_epi8(_mm256_set1_epi64x(load<int64_t>(packed)), load_register(kSpread.bytes));
        const __m256i in_high_byte =
            _mm256_srli_epi16(_mm256_mullo_epi16(spread, load_register(kSpread.raise)), 8 - kBits);
        wide = _mm256_srai_epi16(_mm256_shuffle_epi8(levels, in_high_byte), 8);
      }
      _mm256_store_si256(reinterpret_cast<__m256i*>(&slice.rows[row]), wide);
      packed += kStride;
    }
  }

  QUORVANE_AVX2 RowTerms row_terms() const {
    const __m256 squares = _mm256_loadu_ps(squared_lengths_), offset = _mm256_loadu_ps(offsets_);
    const __m256 scale = _mm256_loadu_ps(scales_) * filter_.codes_.scale_factor;
    if (is_euclidean(filter_.metric_)) return {squares, offset, scale};
    const __m256 length = _mm256_sqrt_ps(squares);
    if (!is_cosine(filter_.metric_)) return {length, offset, scale};
    const __m256 nan_if_tiny = _mm256_cmp_ps(squares, _mm256_set1_ps(kMinCosineSquaredLength), _CMP_LT_OQ);
    return {nan_if_tiny, offset / length, scale / length};
  }

  QUORVANE_AVX2 __m256 lower_bounds(const RowTerms& rows, size_t query) const {
    const __m256 products = _mm256_cvtepi32_ps(load_register(&products_[query]));
    const __m256 magnitude = _mm256_andnot_ps(_mm256_set1_ps(-0.0f), rows.scale);
    const QueryTerms& terms = filter_.query_terms_[query];
    __m256 bound = _mm256_fmadd_ps(rows.length, _mm256_set1_ps(terms.per_length), _mm256_set1_ps(terms.constant));
    bound = _mm256_fnmadd_ps(rows.offset, _mm256_set1_ps(terms.per_offset), bound);
    bound = _mm256_fnmadd_ps(magnitude, _mm256_set1_ps(terms.per_scale), bound);
    return _mm256_fnmadd_ps(rows.scale, products * terms.per_product, bound);
  }

  const VectorFilter& filter_;
  std::vector<TileSlice> codes_;
  std::vector<TileProducts> products_;  // One for each query.
  float squared_lengths_[kTileRows] = {};
  float scales_[kTileRows] = {};
  float offsets_[kTileRows] = {};
};

bool VectorFilter::supports(VectorMetric metric) {
  const bool follows_from_inner_product = metric != VectorMetric::manhattan && metric != VectorMetric::chebyshev;
  return follows_from_inner_product && __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma");
}

void VectorFilter::for_each_survivor(std::span<const uint32_t> rows, const float* thresholds, Survivor visit) const {
  if (codes_.bits == 1) return Tile<1>(*this).for_each_survivor(rows, thresholds, visit);
  if (codes_.bits == 2) return Tile<2>(*this).for_each_survivor(rows, thresholds, visit);
  if (codes_.bits == 3) return Tile<3>(*this).for_each_survivor(rows, thresholds, visit);
  if (codes_.bits == 4) return Tile<4>(*this).for_each_survivor(rows, thresholds, visit);
  Tile<8>(*this).for_each_survivor(rows, thresholds, visit);
}

}  // namespace quorvane

#else

bool quorvane::VectorFilter::supports(VectorMetric) { return false; }

void quorvane::VectorFilter::for_each_survivor(std::span<const uint32_t>, const float*, Survivor) const {
  unreachable();
}

#endif
