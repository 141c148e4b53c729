#include "query/operators/aggregate/key_words.h"

#include <arrow/array.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "base/bits.h"
#include "base/error.h"
#include "base/hash.h"
#include "base/platform.h"
#include "base/prefetch.h"
#include "data/text_column.h"
#include "query/operators/columns.h"

namespace quorvane {
namespace {

/// The value word of a NULL number. Any value would do; a rare one doesn't share its hash with real keys.
constexpr uint64_t kNullNumber = 0xA0761D6478BD642F;

constexpr size_t kTextBytes = 16;

struct TextWords {
  uint64_t first;
  uint64_t second;
};

constexpr auto kShortTextMasks = [] {
  std::array<TextWords, kTextBytes> masks{};
  for (size_t length = 0; length < kTextBytes; ++length)
    for (size_t byte = 0; byte < length; ++byte)
      (byte < 8 ? masks[length].first : masks[length].second) |= uint64_t{0xFF} << (byte % 8 * 8);
  return masks;
}();

/// A bijection, so different words stay different.
uint64_t scramble(uint64_t word) {
  word *= 0x9E3779B97F4A7C15;
  return hash_end(word ^ word >> 32);
}

bool is_number(const TypePtr& type) { return arrow::is_numeric(widened_type(type)->id()); }

/// Returns the size of a cell that is a block of bytes of fixed length, else 0.
int64_t block_size(const arrow::DataType& type) {
  if (type.id() != arrow::Type::FIXED_SIZE_LIST) return std::max(type.byte_width(), 0);
  const auto& list = static_cast<const arrow::FixedSizeListType&>(type);
  return arrow::is_numeric(list.value_type()->id()) ? list.list_size() * list.value_type()->byte_width() : 0;
}

/// Encodes the texts of one column as words, and owns the views that the words of long texts point to.
class TextEncoder {
 public:
  /// The encoder may read past the end of a text, up to `readable_end`.
  TextEncoder(size_t most_texts, const char* readable_end) : most_texts_(most_texts), readable_end_(readable_end) {}

  QUORVANE_ALWAYS_INLINE TextWords operator()(std::string_view text) {
    if (text.size() >= kTextBytes || readable_end_ - text.data() < std::ptrdiff_t{kTextBytes})
      return encode_slowly(text);
    return short_text(text.data(), text.size());
  }

  PoolVector<std::string_view> long_texts;

 private:
  static TextWords short_text(const char* padded, size_t length) {
    const TextWords& mask = kShortTextMasks[length];
    return {load<uint64_t>(padded) & mask.first, (load<uint64_t>(padded + 8) & mask.second) | (length + 1) << 56};
  }

  [[gnu::noinline]] TextWords encode_slowly(std::string_view text) {
    if (text.size() >= kTextBytes) {
      long_texts.reserve(most_texts_);  // So the views never move.
      return {hash_bytes(text), long_text_word(&long_texts.emplace_back(text))};
    }
    char padded[kTextBytes] = {};
    text.copy(padded, text.size());
    return short_text(padded, text.size());
  }

  size_t most_texts_;
  const char* readable_end_;
};

/// The position of one column in rows of `width` words.
struct ColumnWords {
  uint64_t* first;
  size_t width;
};

template <class WordsOf>
void write_text_words(const arrow::Array& column, ColumnWords out, WordsOf words_of) {
  const uint8_t* validity = column.null_count() ? column.null_bitmap_data() : nullptr;
  for (size_t row = 0, rows = column.length(), offset = column.offset(); row < rows; ++row) {
    const TextWords words = !validity || arrow::bit_util::GetBit(validity, offset + row) ? words_of(row) : TextWords{};
    prefetch_ahead(&out.first[row * out.width]);
    out.first[row * out.width] = words.first;
    out.first[row * out.width + 1] = words.second;
  }
}

PoolVector<std::string_view> write_texts(const arrow::Array& column, ColumnWords out) {
  const TextColumn texts(column);
  TextEncoder encode(texts.size(), texts.all_entries().end());
  if (!texts.is_dictionary()) {
    write_text_words(column, out, [&encode, texts](size_t row) { return encode(texts.entry(row)); });
  } else if (texts.entry_count() > texts.size()) {
    write_text_words(column, out, [&encode, texts](size_t row) { return encode(texts[row]); });
  } else {
    PoolVector<TextWords> entries(texts.entry_count());
    for (size_t i = 0; i < entries.size(); ++i) entries[i] = encode(texts.entry(i));
    write_text_words(column, out, [texts, words = entries.data()](size_t row) { return words[texts.key(row)]; });
  }
  return std::move(encode.long_texts);
}

PoolVector<std::string_view> write_blocks(const arrow::Array& column, ColumnWords out) {
  const size_t size = block_size(*column.type());
  const arrow::ArrayData& data = *column.data();
  const arrow::ArrayData& flat = data.child_data.empty() ? data : *data.child_data[0];
  const int64_t skipped = data.child_data.empty() ? 0 : flat.offset * flat.type->byte_width();
  const char* bytes = flat.GetValues<char>(1, skipped + data.offset * size);
  TextEncoder encode(data.length, bytes + data.length * size);
  write_text_words(column, out, [&](size_t row) { return encode({bytes + row * size, size}); });
  return std::move(encode.long_texts);
}

void write_numbers(const arrow::Array& column, ColumnWords out, uint64_t* null_words, size_t null_bit) {
  const auto* values = column.data()->GetValues<uint64_t>(1);
  const size_t rows = column.length();
  for (size_t row = 0; row < rows; ++row) {
    prefetch_ahead(&out.first[row * out.width]);
    out.first[row * out.width] = values[row];
  }
  if (column.null_count() == 0) return;
  for (size_t row = 0; row < rows; ++row) {
    if (column.IsValid(row)) continue;
    out.first[row * out.width] = kNullNumber;
    set_bit(null_words + row * out.width, null_bit);
  }
}

void turn_first_words_into_hashes(const KeyLayout& layout, const KeySpan& keys, uint64_t* words) {
  with_fixed_width(keys.has_long_texts ? 0 : layout.value_words, [&]<size_t Words> {
    const uint64_t seed = kHashSeed;
    for (uint64_t *key = words, *end = key + keys.count * keys.width, width = keys.width; key < end; key += width) {
      uint64_t hash = seed;
      size_t word = 1;
      if constexpr (Words == 0) {
        for (uint32_t text_end : layout.text_ends) {
          while (word < text_end) hash = hash_step(hash, key[word++]);
          word += is_long_text(key[word]);  // An address says nothing about the text.
        }
      }
      for (; word < (Words ? Words : layout.value_words); ++word) hash = hash_step(hash, key[word]);
      key[0] = scramble(key[0] ^ hash);
    }
  });
}

}  // namespace

KeyLayout::KeyLayout(std::span<const TypePtr> types) {
  for (const TypePtr& encoded : types) {
    const TypePtr type = plain_type(encoded);
    if (is_number(type)) {
      ++value_words;
    } else if (is_text(*type) || is_bytes(*type) || block_size(*type)) {
      value_words += 2;
      text_ends.push_back(value_words - 1);
    } else {
      throw Error{ErrorKind::unsupported, "Values of type ", type->ToString(),
                  " can't be compared; cast them to text or leave the column out"};
    }
  }
  null_words = words_for_bits(value_words - 2 * text_ends.size());
  value_words = std::max(value_words, 1u);
}

KeyWords::KeyWords(const KeyLayout& layout, std::span<const ArrayPtr> columns, size_t rows) : count_(rows) {
  if (rows == 0) return;
  bool has_null_numbers = false;
  for (const ArrayPtr& column : columns) {
    borrowed_.push_back(with_canonical_floats(widened(with_plain_nulls(column))));
    has_null_numbers |= is_number(borrowed_.back()->type()) && borrowed_.back()->null_count() > 0;
  }
  width_ = layout.value_words + (has_null_numbers ? layout.null_words : 0);
  words_.resize(rows * width_);
  if (has_null_numbers || columns.empty()) std::ranges::fill(words_, 0);

  ColumnWords out{words_.data(), width_};
  size_t numbers = 0;
  for (const ArrayPtr& column : borrowed_) {
    if (is_number(column->type())) {
      write_numbers(*column, out, words_.data() + layout.value_words, numbers++);
      out.first += 1;
      continue;
    }
    auto views =
        is_text(*column->type()) || is_bytes(*column->type()) ? write_texts(*column, out) : write_blocks(*column, out);
    if (!views.empty()) long_texts_.push_back(std::move(views));
    out.first += 2;
  }
  if (long_texts_.empty()) borrowed_.clear();
  turn_first_words_into_hashes(layout, keys(), words_.data());
}

}  // namespace quorvane
