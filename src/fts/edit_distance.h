// The Levenshtein distance from one term to many others, by Myers' bit-parallel algorithm: a column of the dynamic
// programming matrix is held as its vertical differences, 64 rows in a pair of words.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace quorvane::fts {

/// Distances count characters.
struct TermSimilarity {
  uint64_t distance;
  double similarity;  // 1 - distance / the greater of the two lengths

  bool operator==(const TermSimilarity&) const = default;
};

/// It is not thread-safe.
class FuzzyTerm {
 public:
  /// The term must not be empty.
  FuzzyTerm(std::string_view term, uint64_t max_distance);

  /// Returns nothing if the distance exceeds the maximum.
  std::optional<TermSimilarity> fuzzy_term_matches(std::string_view candidate);

 private:
  /// The positions of each character within 64 characters of the term.
  struct Block {
    std::array<uint64_t, 128> ascii = {};
    std::unordered_map<char32_t, uint64_t> others;

    uint64_t positions_of(char32_t) const;
  };

  std::vector<Block> blocks_;
  std::array<uint8_t, 256> is_foreign_;  // 1 for the bytes that start a character, but none of the term's.
  uint64_t length_ = 0;
  uint64_t max_distance_;
  std::vector<int8_t> carries_;  // For each character of the candidate, the horizontal difference below the last block.
};

}  // namespace quorvane::fts
