#include "query/executor/operators/key_words.h"

#include <arrow/array.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <random>

#include "base/bits.h"
#include "base/error.h"
#include "data/text_column.h"
#include "query/executor/operators/columns.h"

namespace quorvane {

const uint64_t kHashSeed = [] {
  std::random_device random;
  return uint64_t{random()} << 32 | random();
}();

namespace {

constexpr size_t kTextBytes = 16;

/// Stands in the place of a NULL number. Any value would do; a rare one doesn't share its hash with real keys.
constexpr uint64_t kNullNumber = 0xA0761D6478BD642F;

using TextWords = std::array<uint64_t, 2>;

constexpr auto kShortTextMasks = [] {
  std::array<TextWords, kTextBytes> masks{};
  for (size_t length = 0; length < kTextBytes; ++length)
    for (size_t byte = 0; byte < length; ++byte) masks[length][byte / 8] |= uint64_t{0xFF} << (byte % 8 * 8);
  return masks;
}();

bool is_number(const TypePtr& type) { return arrow::is_numeric(widened_type(type)->id()); }

/// Returns the size of a cell that is a block of bytes of fixed length, else 0.
int64_t block_size(const arrow::DataType& type) {
  if (type.id() != arrow::Type::FIXED_SIZE_LIST) return std::max(type.byte_width(), 0);
  const auto& list = static_cast<const arrow::FixedSizeListType&>(type);
  return arrow::is_numeric(list.value_type()->id()) ? list.list_size() * list.value_type()->byte_width() : 0;
}

uint64_t load_word(const char* bytes) {
  uint64_t word;
  std::memcpy(&word, bytes, sizeof word);
  return word;
}

TextWords long_text_words(std::string_view text) {
  uint64_t hash = kHashSeed;
  for (size_t at = 0; at + 8 < text.size(); at += 8) hash = hash_step(hash, load_word(&text[at]));
  hash = hash_end(hash_step(hash, load_word(&text[text.size() - 8])));
  TextWords words{hash >> 32 << 32 | static_cast<uint32_t>(text.size())};
  move_long_text(words.data(), text.data());
  return words;
}

/// May read the bytes between the text and `readable_end`.
QUORVANE_ALWAYS_INLINE TextWords text_words(std::string_view text, const char* readable_end) {
  if (text.size() >= kTextBytes) return long_text_words(text);
  TextWords words{};
  if (readable_end - text.data() >= std::ptrdiff_t{kTextBytes}) [[likely]] {
    words = {load_word(text.data()), load_word(text.data() + 8)};
  } else {
    char padded[kTextBytes] = {};
    text.copy(padded, text.size());
    words = {load_word(padded), load_word(padded + 8)};
  }
  const TextWords& mask = kShortTextMasks[text.size()];
  return {words[0] & mask[0], (words[1] & mask[1]) | (text.size() + 1) << 56};
}

/// Writes the words of one column into rows of `width` words.
struct ColumnWriter {
  uint64_t* out;
  size_t width;
  size_t rows;

  /// Returns whether any text was long.
  template <class WordsOf>
  bool write_texts(const arrow::Array& column, WordsOf words_of) const {
    const auto [to, step, count] = *this;
    const uint8_t* validity = column.null_count() ? column.null_bitmap_data() : nullptr;
    const int64_t offset = column.offset();
    uint64_t marks = 0;
    for (size_t row = 0; row < count; ++row) {
      TextWords words = !validity || arrow::bit_util::GetBit(validity, offset + row) ? words_of(row) : TextWords{};
      to[row * step] = words[0];
      to[row * step + 1] = words[1];
      marks |= words[1];
    }
    return marks >= kLongTextMark;
  }

  bool texts(const arrow::Array& column) const {
    const TextColumn text(column);
    const char* end = text.all_entries().end();
    if (!text.is_dictionary()) return write_texts(column, [=](size_t row) { return text_words(text.entry(row), end); });
    if (text.entry_count() > text.size())
      return write_texts(column, [=](size_t row) { return text_words(text[row], end); });

    PoolVector<TextWords> entries(text.entry_count());
    for (size_t i = 0; i < entries.size(); ++i) entries[i] = text_words(text.entry(i), end);
    return write_texts(column, [text, words = entries.data()](size_t row) { return words[text.key(row)]; });
  }

  bool blocks(const arrow::Array& column) const {
    const size_t size = block_size(*column.type());
    const arrow::ArrayData& data = *column.data();
    const arrow::ArrayData& flat = data.child_data.empty() ? data : *data.child_data[0];
    const int64_t skipped = data.child_data.empty() ? 0 : flat.offset * flat.type->byte_width();
    const char* bytes = flat.GetValues<char>(1, skipped + data.offset * size);
    return write_texts(column, [=](size_t row) { return text_words({bytes + row * size, size}, bytes + row * size); });
  }

  void numbers(const arrow::Array& column) const {
    const auto [to, step, count] = *this;
    const auto* values = column.data()->GetValues<uint64_t>(1);
    for (size_t row = 0; row < count; ++row) to[row * step] = values[row];
  }

  void nulls(const arrow::Array& column, uint64_t* null_words, size_t bit) const {
    for (size_t row = 0; row < rows; ++row) {
      if (column.IsValid(row)) continue;
      out[row * width] = kNullNumber;
      set_bit(null_words + row * width, bit);
    }
  }
};

}  // namespace

KeyLayout::KeyLayout(std::span<const TypePtr> types) {
  for (const TypePtr& encoded : types) {
    TypePtr type = plain_type(encoded);
    if (is_number(type)) {
      ++value_words;
    } else if (is_text(*type) || is_bytes(*type) || block_size(*type)) {
      texts.push_back(value_words);
      value_words += 2;
    } else {
      throw Error{ErrorKind::unsupported, "Values of type ", type->ToString(),
                  " can't be compared; cast them to text or leave the column out"};
    }
  }
  null_words = words_for_bits(value_words - 2 * texts.size());
}

KeyWords::KeyWords(const KeyLayout& layout, std::span<const ArrayPtr> columns, size_t rows) {
  bool has_null_numbers = false;
  for (const ArrayPtr& column : columns) {
    borrowed_.push_back(widened(with_plain_nulls(column)));
    has_null_numbers |= is_number(borrowed_.back()->type()) && borrowed_.back()->null_count() > 0;
  }
  keys_.count = rows;
  keys_.width = layout.value_words + (has_null_numbers ? layout.null_words : 0);
  if (keys_.width == 1) {
    keys_.words = borrowed_[0]->data()->GetValues<uint64_t>(1);
    return;
  }

  if (has_null_numbers)
    words_.assign(rows * keys_.width, 0);
  else
    words_.resize(rows * keys_.width);
  keys_.words = words_.data();
  if (words_.empty()) return;

  ColumnWriter writer{words_.data(), keys_.width, rows};
  size_t numbers = 0;
  for (const ArrayPtr& column : borrowed_) {
    if (is_number(column->type())) {
      writer.numbers(*column);
      if (column->null_count()) writer.nulls(*column, words_.data() + layout.value_words, numbers);
      ++numbers;
      ++writer.out;
    } else {
      bool is_varying = is_text(*column->type()) || is_bytes(*column->type());
      keys_.has_long_texts |= is_varying ? writer.texts(*column) : writer.blocks(*column);
      writer.out += 2;
    }
  }
}

void KeyWords::reorder(std::span<const uint32_t> rows) {
  PoolVector<uint64_t> ordered(rows.size() * keys_.width);
  with_fixed_width(keys_.width, [&]<size_t Width> {
    const size_t width = Width ? Width : keys_.width;
    const uint64_t* from = keys_.words;
    uint64_t* to = ordered.data();
    for (size_t i = 0; i < rows.size(); ++i)
      for (size_t word = 0; word < width; ++word) to[i * width + word] = from[rows[i] * width + word];
  });
  words_ = std::move(ordered);
  keys_.words = words_.data();
  keys_.count = rows.size();
  if (!keys_.has_long_texts) borrowed_.clear();
}

void hash_keys(const KeyLayout& layout, const KeySpan& keys, uint64_t* hashes) {
  with_fixed_width(keys.has_long_texts ? 0 : layout.value_words, [&]<size_t Words> {
    const uint64_t seed = kHashSeed;
    const KeySpan local = keys;
    for (size_t i = 0; i < local.count; ++i) {
      const uint64_t* key = local[i];
      uint64_t hash = seed;
      if constexpr (Words > 0) {
        for (size_t word = 0; word < Words; ++word) hash = hash_step(hash, key[word]);
      } else {
        size_t word = 0;
        for (uint32_t text : layout.texts) {
          while (word <= text) hash = hash_step(hash, key[word++]);
          word += is_long_text(key + text);  // An address says nothing about the text.
        }
        while (word < layout.value_words) hash = hash_step(hash, key[word++]);
      }
      hashes[i] = hash_end(hash);
    }
  });
}

}  // namespace quorvane
