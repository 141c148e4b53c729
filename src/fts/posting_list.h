// The decoded posting list of one term in one layer. Documents are named by their ordinals in the layer.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <vector>

#include "base/bits.h"
#include "base/gallop.h"
#include "base/lazy.h"

namespace quorvane::fts {

/// Positions of documents in a layer, whose documents are ordered by id. Lists of them ascend.
using Ordinals = std::vector<uint32_t>;

/// All that BM25 needs to know of a term in a document, in 16 bits. The common pairs of term frequency and document
/// length are numbered below kTabulated, so that a search looks their scores up in a table. For the others only the
/// frequency is held.
class Impact {
 public:
  static constexpr uint32_t kLengths = 256, kFrequencies = 4, kTabulated = kLengths * kFrequencies;
  static constexpr uint32_t kMaxFrequency = UINT16_MAX - kTabulated;

  Impact() = default;
  Impact(uint32_t frequency, uint32_t length)
      : code_(frequency < kFrequencies && length < kLengths ? frequency * kLengths + length
                                                            : kTabulated + std::min(frequency, kMaxFrequency)) {}

  bool is_tabulated() const { return code_ < kTabulated; }
  uint32_t table_index() const { return code_; }
  /// Returns the frequency of an impact that is not tabulated, capped at kMaxFrequency.
  uint32_t frequency() const { return code_ - kTabulated; }

 private:
  uint16_t code_ = 0;
};

/// Any thread may use it.
class PostingList {
 public:
  PostingList(uint32_t term_id, Ordinals documents, uint32_t layer_documents)
      : term_id_(term_id), documents_(std::move(documents)), layer_documents_(layer_documents) {}

  uint32_t term_id() const { return term_id_; }
  std::span<const uint32_t> documents() const { return documents_; }

  /// Returns those of the candidates that hold the term.
  Ordinals intersect(std::span<const uint32_t> candidates) const;

  /// Calls visit(i, position) for each of the members, which all hold the term, with its position in `documents()`.
  template <class Visit>
  void for_each_position(std::span<const uint32_t> members, Visit visit) const {
    if (members.size() == documents_.size()) {
      for (size_t i = 0; i < members.size(); ++i) visit(i, i);
    } else if (const RankedBitmap* bitmap = ranked_bitmap()) {
      for (size_t i = 0; i < members.size(); ++i) visit(i, bitmap->rank(members[i]));
    } else {
      for (size_t i = 0, at = 0; i < members.size(); ++i) visit(i, at = gallop(documents(), at, members[i]));
    }
  }

  /// One for each document. The layer computes them when the term is first scored.
  Lazy<std::vector<Impact>> impacts;

 private:
  struct RankedBitmap {
    std::vector<uint64_t> words;
    std::vector<uint32_t> bits_before;  // For each word.

    uint32_t rank(uint32_t bit) const {
      return bits_before[bit / 64] + std::popcount(words[bit / 64] & ((uint64_t{1} << bit % 64) - 1));
    }
  };

  /// Returns null unless the term is frequent.
  const RankedBitmap* ranked_bitmap() const;

  uint32_t term_id_;
  Ordinals documents_;
  uint32_t layer_documents_;
  Lazy<RankedBitmap> bitmap_;
};

}  // namespace quorvane::fts
