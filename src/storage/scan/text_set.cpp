// Ranges, lists and patterns of texts. A dictionary is tested once for each entry. Plain text is searched as one buffer
// or compared by its first eight bytes where that is possible, and else tested row by row.
#include <algorithm>
#include <ranges>
#include <unordered_set>

#include "base/find_bytes.h"
#include "base/prefetch.h"
#include "data/text_prefix.h"
#include "storage/scan/hashed_keys.h"
#include "storage/scan/mark_values.h"
#include "storage/scan/value_set.h"

namespace quorvane {
namespace {

/// Returns the row whose text holds the byte at `place`, by galloping from `row`, which is not behind it.
int64_t row_at_byte(const Chunk& chunk, uint64_t place, int64_t row, int64_t end_row) {
  int64_t step = 1;
  for (; row + step < end_row && chunk.offset(row + step) <= place; step *= 2) row += step;
  while ((step /= 2) > 0)
    if (row + step < end_row && chunk.offset(row + step) <= place) row += step;
  return row;
}

/// Calls visit(i) for each row of a range of a plain chunk whose text contains the needle.
void for_each_row_containing(const Chunk& chunk, const RowSelection& block, std::string_view needle, auto visit) {
  const int64_t end_row = block.first + block.count;
  const std::string_view bytes = chunk.layout().entries.substr(0, chunk.offset(end_row));
  for (int64_t row = block.first; row < end_row; ++row) {
    const size_t place = find_bytes(bytes, needle, chunk.offset(row));
    if (place == bytes.npos) return;
    row = row_at_byte(chunk, place, row, end_row);
    const bool straddles_rows = place + needle.size() > chunk.offset(row + 1);
    if (!straddles_rows) visit(row - block.first);
  }
}

/// What all sets of texts share. `Set` has `accepts(text)`, and may have a faster `mark_range` for a range of plain
/// rows.
template <class Set>
class TextSet : public ValueSet {
 public:
  ZoneMatch check_zone_map(const Segment&, int) const override { return ZoneMatch::some; }

  ChunkTest test_on(const Chunk& chunk, int64_t rows) const final {
    if (chunk.encoding() == ChunkForm::dictionary && chunk.code_count() <= rows) return test_entries(chunk);
    auto mark = [this, &chunk](const RowSelection& block, const BlockBits& open, BlockBits& accepted) {
      const bool is_dense = !block.selected && std::cmp_greater(8 * count_bits(open.data(), block.count), block.count);
      if (is_dense && chunk.encoding() == ChunkForm::plain) return set().mark_range(chunk, block, open, accepted);
      mark_rows(chunk, block, open, accepted);
    };
    return {.mark = mark, .is_costly = true};
  }

  void mark_range(const Chunk& chunk, const RowSelection& block, const BlockBits& open, BlockBits& accepted) const {
    mark_rows(chunk, block, open, accepted);
  }

 protected:
  void mark_rows(const Chunk& chunk, const RowSelection& block, const BlockBits& open, BlockBits& accepted) const {
    for_each_set_bit(open.data(), block.count, [&](size_t i) {
      if (set().accepts(chunk.text(block[i]))) set_bit(accepted.data(), i);
    });
  }

 private:
  const Set& set() const { return static_cast<const Set&>(*this); }

  ChunkTest test_entries(const Chunk& chunk) const {
    std::vector<uint8_t> is_accepted(chunk.code_count());
    for (uint32_t code = 1; code < is_accepted.size(); ++code) is_accepted[code] = set().accepts(chunk.entry(code));
    return test_codes(chunk, std::move(is_accepted), 1);
  }
};

/// Checks the byte lengths of the texts that are searched against those in the zone map.
ZoneMatch check_lengths(const Segment& segment, int column, int64_t shortest, int64_t longest) {
  const ZoneMap* zone = segment.zone(column);
  return zone && (longest < zone->min || shortest > zone->max) ? ZoneMatch::none : ZoneMatch::some;
}

/// Writes the prefix of each of the texts with these lengths, which start `bytes`.
QUORVANE_HOT_LOOP void read_prefixes(std::string_view bytes, std::span<const int64_t> lengths, uint64_t* prefixes) {
  const char* text = bytes.data();
  size_t i = 0;
  for (; i < lengths.size() && bytes.end() - text >= int64_t{sizeof(uint64_t)}; text += lengths[i++]) {
    prefetch_ahead(text);
    prefixes[i] = load<uint64_t>(text);
  }
  for (size_t j = 0; j < i; ++j) prefixes[j] = text_prefix_of_word(prefixes[j], lengths[j]);
  for (; i < lengths.size(); text += lengths[i++]) prefixes[i] = text_prefix({text, size_t(lengths[i])});
}

RowRange bisect_texts(const Chunk& chunk, const Range<std::string>& range) {
  const auto& [low, high] = range;
  auto is_below = [&](int64_t row) { return low && chunk.text(row).compare(low->value) < low->open; };
  auto is_not_above = [&](int64_t row) { return !high || high->value.compare(chunk.text(row)) >= high->open; };
  const auto rows = std::views::iota(int64_t{0}, int64_t{chunk.rows()});
  const auto found = std::ranges::partition_point(rows, is_below);
  return {*found, *std::ranges::partition_point(found, rows.end(), is_not_above)};
}

class OneText final : public TextSet<OneText> {
 public:
  explicit OneText(std::string text) : text_(std::move(text)), hash_(hash_of_key(text_)) {}

  ZoneMatch check_zone_map(const Segment& segment, int column) const override {
    return check_lengths(segment, column, text_.size(), text_.size());
  }

  std::span<const uint64_t> key_hashes() const override { return {&hash_, 1}; }
  bool is_interval() const override { return true; }
  RowRange bisect(const Chunk& chunk) const override { return bisect_texts(chunk, {{{text_}}, {{text_}}}); }

  /// Compares the ends first, since texts of one column tend to begin alike.
  bool accepts(std::string_view text) const {
    return text.size() == text_.size() &&
           (text.size() < 4 || load<uint32_t>(text.end() - 4) == load<uint32_t>(&text_.back() - 3)) && text == text_;
  }

  void mark_range(const Chunk& chunk, const RowSelection& block, const BlockBits& open, BlockBits& accepted) const {
    constexpr uint64_t kLongText = 64;  // Beyond this, comparing lengths is cheaper than reading every byte.
    if (text_.empty() || chunk.text_size(block) > kLongText * block.count)
      return mark_rows(chunk, block, open, accepted);
    for_each_row_containing(chunk, block, text_, [&](int64_t i) {
      if (chunk.text(block[i]).size() == text_.size()) set_bit(accepted.data(), i);
    });
  }

 private:
  std::string text_;
  uint64_t hash_;
};

class TextList final : public TextSet<TextList> {
 public:
  explicit TextList(std::vector<std::string> texts) : texts_(std::move(texts)), set_(texts_.begin(), texts_.end()) {
    for (std::string_view text : set_) {
      shortest_ = std::min(shortest_, std::ssize(text));
      longest_ = std::max(longest_, std::ssize(text));
      if (set_.size() <= kMostKeys) hashes_.push_back(hash_of_key(text));
    }
  }

  ZoneMatch check_zone_map(const Segment& segment, int column) const override {
    return check_lengths(segment, column, shortest_, longest_);
  }

  std::span<const uint64_t> key_hashes() const override { return hashes_; }
  bool accepts(std::string_view text) const { return set_.contains(text); }

 private:
  std::vector<std::string> texts_;
  std::unordered_set<std::string_view> set_;  // Points into `texts_`.
  std::vector<uint64_t> hashes_;
  int64_t shortest_ = INT64_MAX;
  int64_t longest_ = -1;
};

class TextRange final : public TextSet<TextRange> {
 public:
  explicit TextRange(const Range<std::string>& range)
      : range_(range),
        low_(range.low ? text_prefix(range.low->value) : 0),
        high_(range.high ? text_prefix(range.high->value) : UINT64_MAX) {}

  bool is_interval() const override { return true; }
  RowRange bisect(const Chunk& chunk) const override { return bisect_texts(chunk, range_); }

  bool accepts(std::string_view text) const {
    const auto& [low, high] = range_;
    return (!low || text.compare(low->value) >= low->open) && (!high || high->value.compare(text) >= high->open);
  }

  /// Compares prefixes as numbers. Only a text with the prefix of a bound needs a full comparison.
  void mark_range(const Chunk& chunk, const RowSelection& block, const BlockBits& open, BlockBits& accepted) const {
    const std::string_view bytes = chunk.layout().entries;
    if (low_ > high_) return;
    BlockValues<int64_t> lengths;
    BlockValues<uint64_t> prefixes;
    chunk.read_lengths(block, lengths.data());
    read_prefixes(bytes.substr(chunk.offset(block.first)), {lengths.data(), size_t(block.count)}, prefixes.data());

    BlockBits undecided{};
    mark_within(prefixes.data(), block.count, low_, high_, undecided.data());
    if (high_ - low_ >= 2) mark_within(prefixes.data(), block.count, low_ + 1, high_ - 1, accepted.data());
    for (size_t i = 0; i < undecided.size(); ++i) undecided[i] &= open[i] & ~accepted[i];
    mark_rows(chunk, block, undecided, accepted);
  }

 private:
  Range<std::string> range_;
  uint64_t low_;  // The prefixes of the bounds.
  uint64_t high_;
};

class TextPattern final : public TextSet<TextPattern> {
 public:
  explicit TextPattern(TextMatch match) : match_(std::move(match)) {}

  bool accepts(std::string_view text) const { return match_.matches(text); }

  void mark_range(const Chunk& chunk, const RowSelection& block, const BlockBits& open, BlockBits& accepted) const {
    if (match_.literal.empty()) return mark_rows(chunk, block, open, accepted);
    for_each_row_containing(chunk, block, match_.literal, [&](int64_t i) {
      if (match_.literal_suffices || accepts(chunk.text(block[i]))) set_bit(accepted.data(), i);
    });
  }

 private:
  TextMatch match_;
};

}  // namespace

ValueSetPtr make_value_set(const Range<std::string>& range) {
  if (const std::string* text = range.sole_value()) return std::make_unique<OneText>(*text);
  return std::make_unique<TextRange>(range);
}

ValueSetPtr make_value_set(const OneOf<std::string>& list) {
  if (list.values.size() == 1) return std::make_unique<OneText>(list.values.front());
  return std::make_unique<TextList>(list.values);
}

ValueSetPtr make_value_set(const TextMatch& match) { return std::make_unique<TextPattern>(match); }

}  // namespace quorvane
