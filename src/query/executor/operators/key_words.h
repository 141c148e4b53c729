// Keys of any types as rows of 64-bit words, which are equal exactly if the keys are.
//
//   number, date, boolean   | its bits                                        |
//   up to 15 bytes of text  | bytes 0 to 7     | bytes 8 to 14, length + 1    |
//   longer text             | length, its hash | its address, 0xFF            |
//   NULL text               | 0                | 0                            |
//
// Bytes and vectors count as text. Long texts alone need a look behind the words: they are equal if
// the bytes at their addresses are.
//
// A number needs all its bits, so the value words of a row are followed by a bit for each number that
// is NULL. Those words are left out where no row needs them, and take no part in the hash.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/arrow.h"
#include "base/platform.h"
#include "base/pool_vector.h"

namespace quorvane {

/// Tells which words of a key are what. It depends on the plain types of the columns only.
struct KeyLayout {
  /// Throws for a type whose values can't be compared.
  explicit KeyLayout(std::span<const TypePtr>);

  uint32_t value_words = 0;
  uint32_t null_words = 0;
  std::vector<uint32_t> texts;  // Has the first word of each text.
};

/// Borrows keys that lie one behind the other.
struct KeySpan {
  const uint64_t* words = nullptr;
  size_t count = 0;
  uint32_t width = 0;
  bool has_long_texts = false;

  const uint64_t* operator[](size_t i) const { return words + i * width; }
  KeySpan slice(size_t first, size_t length) const { return {(*this)[first], length, width, has_long_texts}; }
};

/// Owns keys, and the arrays in which their long texts lie.
class KeyWords {
 public:
  KeyWords() = default;
  KeyWords(const KeyLayout&, std::span<const ArrayPtr> columns, size_t rows);
  KeyWords(KeyWords&&) = default;
  KeyWords& operator=(KeyWords&&) = default;

  const KeySpan& keys() const { return keys_; }

  /// Puts the keys into the order of `rows`.
  void reorder(std::span<const uint32_t> rows);

 private:
  KeySpan keys_;
  PoolVector<uint64_t> words_;
  std::vector<ArrayPtr> borrowed_;
};

inline constexpr uint64_t kLongTextMark = uint64_t{0xFF} << 56;

inline bool is_long_text(const uint64_t* text) { return text[1] >= kLongTextMark; }

inline std::string_view long_text(const uint64_t* text) {
  return {reinterpret_cast<const char*>(text[1] & ~kLongTextMark), static_cast<uint32_t>(text[0])};
}

inline void move_long_text(uint64_t* text, const char* address) {
  text[1] = kLongTextMark | reinterpret_cast<uint64_t>(address);
}

/// Is drawn once for the process, so that nobody can prepare keys that collide.
extern const uint64_t kHashSeed;

QUORVANE_ALWAYS_INLINE uint64_t hash_step(uint64_t hash, uint64_t word) {
  auto product = static_cast<unsigned __int128>(hash ^ word) * 0x9E3779B97F4A7C15;
  return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
}

/// Leaves the best bits on top: the first 8 choose a partition, the next 32 a slot.
QUORVANE_ALWAYS_INLINE uint64_t hash_end(uint64_t hash) { return hash * 0xD6E8FEB86659FD93; }

void hash_keys(const KeyLayout&, const KeySpan&, uint64_t* hashes);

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
