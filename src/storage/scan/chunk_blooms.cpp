#include "storage/scan/chunk_blooms.h"

#include <algorithm>

#include "base/numbers.h"
#include "storage/scan/hashed_keys.h"

namespace quorvane {
namespace {

constexpr int kBitsPerKey = 5;

size_t word_of(uint64_t hash) { return (hash >> 48) * ChunkBlooms::kWordsPerFilter >> 16; }

uint64_t bits_of(uint64_t hash) {
  uint64_t bits = 0;
  for (int i = 1; i <= kBitsPerKey; ++i) bits |= uint64_t{1} << (hash >> (48 - 6 * i) & 63);
  return bits;
}

}  // namespace

ChunkBlooms build_chunk_blooms(const Chunk& chunk) {
  const size_t filters = divide_up(chunk.rows(), ChunkBlooms::kRowsPerFilter);
  ChunkBlooms blooms{chunk.rows(), std::vector<uint64_t>(filters * ChunkBlooms::kWordsPerFilter)};
  for (int64_t row = 0; row < blooms.rows; ++row) {
    const uint64_t hash = hash_of_key(chunk.text(row));
    blooms.words[word_of(hash) * filters + row / ChunkBlooms::kRowsPerFilter] |= bits_of(hash);
  }
  return blooms;
}

std::vector<RowRange> bloom_candidate_ranges(const ChunkBlooms& blooms, std::span<const uint64_t> hashes) {
  std::vector<RowRange> ranges;
  const size_t filters = blooms.filter_count();
  for (size_t filter = 0; filter < filters; ++filter) {
    auto may_hold = [&](uint64_t hash) {
      return (bits_of(hash) & ~blooms.words[word_of(hash) * filters + filter]) == 0;
    };
    const int64_t begin = filter * ChunkBlooms::kRowsPerFilter;
    if (std::ranges::any_of(hashes, may_hold))
      ranges.push_back({begin, std::min(begin + ChunkBlooms::kRowsPerFilter, blooms.rows)});
  }
  return ranges;
}

}  // namespace quorvane
