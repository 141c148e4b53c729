#include "fts/edit_distance.h"

#include <algorithm>

#include "base/assert.h"
#include "base/strings.h"

namespace quorvane::fts {
namespace {

/// Removes the first character of the text, and returns it.
char32_t take_character(std::string_view& text) {
  const bool is_ascii = static_cast<uint8_t>(text.front()) < 0x80;
  const char32_t character = is_ascii ? text.front() : first_code_point(text);
  text.remove_prefix(is_ascii ? 1 : next_character(text, 0));
  return character;
}

/// Up to 64 rows of one column of the matrix: the rows whose value is one more, and one less, than the value above.
struct Column {
  uint64_t plus = ~uint64_t{0};
  uint64_t minus = 0;

  /// Moves on to the next column. `above` is the horizontal difference (-1, 0 or 1) above the first row, and the result
  /// is that in `last_row`.
  int advance(uint64_t equal, int above, int last_row) {
    const uint64_t vertical = equal | minus;
    equal |= above < 0;
    const uint64_t horizontal = (((equal & plus) + plus) ^ plus) | equal;
    uint64_t rises = minus | ~(horizontal | plus), falls = plus & horizontal;
    const int below = static_cast<int>(rises >> last_row & 1) - static_cast<int>(falls >> last_row & 1);
    rises = rises << 1 | (above > 0);
    falls = falls << 1 | (above < 0);
    plus = falls | ~(vertical | rises);
    minus = rises & vertical;
    return below;
  }
};

}  // namespace

uint64_t FuzzyTerm::Block::positions_of(char32_t character) const {
  if (character < ascii.size()) return ascii[character];
  const auto found = others.find(character);
  return found == others.end() ? 0 : found->second;
}

FuzzyTerm::FuzzyTerm(std::string_view term, uint64_t max_distance) : max_distance_(max_distance) {
  QV_ASSERT(!term.empty());
  for (size_t byte = 0; byte < is_foreign_.size(); ++byte)
    is_foreign_[byte] = starts_character(static_cast<char>(byte));
  for (uint8_t byte : term) is_foreign_[byte] = 0;
  for (; !term.empty(); ++length_) {
    if (length_ % 64 == 0) blocks_.emplace_back();
    Block& block = blocks_.back();
    const char32_t character = take_character(term);
    (character < block.ascii.size() ? block.ascii[character] : block.others[character]) |= uint64_t{1} << length_ % 64;
  }
}

std::optional<TermSimilarity> FuzzyTerm::fuzzy_term_matches(std::string_view candidate) {
  // Each character that the term lacks costs an edit, which rules out most candidates.
  uint64_t foreign = 0;
  for (uint8_t byte : candidate) foreign += is_foreign_[byte];
  if (foreign > max_distance_) return std::nullopt;
  const uint64_t length = character_count(candidate), longer = std::max(length, length_);
  if (longer - std::min(length, length_) > max_distance_) return std::nullopt;

  if (carries_.size() < length) carries_.resize(length);
  int8_t* carries = carries_.data();
  int64_t last_row_change = 0;
  for (size_t b = 0; b < blocks_.size(); ++b) {
    const Block& block = blocks_[b];
    const int last_row = b + 1 == blocks_.size() ? (length_ - 1) % 64 : 63;
    Column column;
    std::string_view rest = candidate;
    last_row_change = 0;
    for (size_t i = 0; i < length; ++i) {
      carries[i] = column.advance(block.positions_of(take_character(rest)), b == 0 ? 1 : carries[i], last_row);
      last_row_change += carries[i];
    }
  }
  const uint64_t distance = length_ + last_row_change;
  if (distance > max_distance_) return std::nullopt;
  return TermSimilarity{distance, 1 - static_cast<double>(distance) / static_cast<double>(longer)};
}

}  // namespace quorvane::fts
