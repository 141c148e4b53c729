// Normalised keys: keys of any types as rows of 64-bit words, which are equal exactly if the keys are.
//
//   number, date, boolean   | its bits     |
//   up to 15 bytes of text  | bytes 0 to 7 | bytes 8 to 14, length + 1      |
//   longer text             | its hash     | address of a string_view, 0xFF |
//   NULL text               | 0            | 0                              |
//
// Bytes and vectors count as text. Only long texts need a comparison beyond their words.
//
// A number needs all its bits, so the value words are followed by a NULL bit for each number. Those words are left
// out where no row needs them.
//
// Keys are never decoded. So the first word is mixed with the other value words, reversibly, and serves as the key's
// hash from then on: it is computed only once.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/arrow.h"
#include "base/pool_vector.h"

namespace quorvane {

/// The meaning of each word of a key. It depends only on the plain types of the columns.
struct KeyLayout {
  /// Throws for a type whose values can't be compared.
  explicit KeyLayout(std::span<const TypePtr>);

  uint32_t value_words = 0;  // 1 for a key without columns.
  uint32_t null_words = 0;
  std::vector<uint32_t> text_ends;  // The index of the second word of each text.
};

/// A view of consecutive keys.
struct KeySpan {
  const uint64_t* words = nullptr;
  size_t count = 0;
  uint32_t width = 0;
  bool has_long_texts = false;

  const uint64_t* operator[](size_t i) const { return words + i * width; }
  KeySpan slice(size_t first, size_t length) const { return {(*this)[first], length, width, has_long_texts}; }

  /// The high bits of a hash are the best mixed.
  uint64_t hash(size_t i) const { return words[i * width]; }
};

/// Owns keys, and the arrays in which their long texts lie.
class KeyWords {
 public:
  KeyWords() = default;
  KeyWords(const KeyLayout&, std::span<const ArrayPtr> columns, size_t rows);
  KeyWords(KeyWords&&) = default;
  KeyWords& operator=(KeyWords&&) = default;

  KeySpan keys() const { return {words_.data(), count_, width_, !long_texts_.empty()}; }

  /// Replaces the words by the same keys in another order.
  void replace_words(PoolVector<uint64_t> reordered) { words_ = std::move(reordered); }

 private:
  size_t count_ = 0;
  uint32_t width_ = 1;
  PoolVector<uint64_t> words_;
  std::vector<PoolVector<std::string_view>> long_texts_;
  std::vector<ArrayPtr> borrowed_;
};

inline constexpr uint64_t kLongTextMark = uint64_t{0xFF} << 56;

// These take and give the second word of a text.
inline bool is_long_text(uint64_t word) { return word >= kLongTextMark; }
inline std::string_view long_text(uint64_t word) { return *reinterpret_cast<std::string_view*>(word ^ kLongTextMark); }
inline uint64_t long_text_word(const std::string_view* text) {
  return kLongTextMark | reinterpret_cast<uint64_t>(text);
}

/// Calls run.template operator()<Width>() with the width of the keys where that is small, else with 0.
template <class Run>
void with_fixed_width(uint32_t width, Run&& run) {
  switch (width) {
    case 1:
      return run.template operator()<1>();
    case 2:
      return run.template operator()<2>();
    case 3:
      return run.template operator()<3>();
    case 4:
      return run.template operator()<4>();
    default:
      return run.template operator()<0>();
  }
}

}  // namespace quorvane
