// Bloom filters over a plain text chunk, one for every 8,192 rows, by which `=` and IN skip most of them.
//
// The filters are register-blocked: all bits of a key lie in one word, so a probe costs one cache miss. At 10 bits a
// row, about 2 % of the probes for an absent text are false positives.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "storage/format/encoding/chunk.h"
#include "storage/scan/prepared_filter.h"

namespace quorvane {

struct ChunkBlooms {
  static constexpr int64_t kRowsPerFilter = 8192;
  static constexpr size_t kWordsPerFilter = kRowsPerFilter * 10 / 64;

  int64_t rows;
  /// The filters are interleaved: the words that one key selects in all of them are adjacent.
  std::vector<uint64_t> words;

  size_t filter_count() const { return words.size() / kWordsPerFilter; }
  size_t bytes() const { return words.size() * sizeof(uint64_t); }
};

ChunkBlooms build_chunk_blooms(const Chunk&);

/// Returns the ascending ranges that may hold a text with one of these hashes, which `hash_of_key` has made.
std::vector<RowRange> bloom_candidate_ranges(const ChunkBlooms&, std::span<const uint64_t> hashes);

}  // namespace quorvane
