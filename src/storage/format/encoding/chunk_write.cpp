#include "storage/format/encoding/chunk_write.h"

#include <algorithm>
#include <vector>

#include "base/bits.h"
#include "base/hash.h"
#include "base/numbers.h"
#include "base/pool_vector.h"
#include "storage/format/encoding/bit_packing.h"

namespace quorvane {
namespace {

constexpr uint64_t kFewestRowsForRuns = 16;
constexpr unsigned kWidestPacking = 47;
constexpr uint64_t kFewestRowsForTextDictionary = 1000;
constexpr uint64_t kFewestRowsForFloatDictionary = 32768;
constexpr uint64_t kSampledFloats = 4096;
constexpr uint64_t kMostFloatEntries = 65536;

/// Tells whether a payload is below 70 % of the plain one, which has a count and `value_bytes`.
bool pays(uint64_t payload, uint64_t value_bytes) { return payload < 7 * (8 + value_bytes) / 10; }

void write_head(ByteCursor& out, ColumnEncoding tag, uint64_t rows) {
  out.write<ColumnEncoding>(tag);
  out.write<uint64_t>(rows);
}

template <class Visit>
void for_each_null(const Chunk& chunk, Visit visit) {
  if (!chunk.has_nulls()) return;
  PoolVector<uint64_t> nulls(words_for_bits(chunk.rows()));
  chunk.read_nulls({0, chunk.rows()}, nulls.data());
  for_each_set_bit(nulls.data(), chunk.rows(), visit);
}

template <class T>
PoolVector<T> numbers_of(const Chunk& chunk, T for_null) {
  PoolVector<T> numbers(chunk.rows());
  chunk.read({0, chunk.rows()}, numbers.data());
  for_each_null(chunk, [&](size_t row) { numbers[row] = for_null; });
  return numbers;
}

template <class T>
void write_plain_numbers(std::span<const T> numbers, ByteCursor& out) {
  write_head(out, ColumnEncoding::plain, numbers.size());
  out.bytes({reinterpret_cast<const char*>(numbers.data()), numbers.size_bytes()});
}

template <class Value, class ValueAt>
void write_runs(ColumnEncoding tag, uint32_t rows, uint64_t runs, ValueAt value_at, ByteCursor& out) {
  write_head(out, tag, rows);
  out.write<uint64_t>(runs);
  for (uint32_t first = 0, end = 0; first < rows; first = end) {
    while (end < rows && value_at(end) == value_at(first)) ++end;
    out.write<Value>(value_at(first));
    out.write<uint32_t>(end - first);
  }
}

void write_booleans(const Chunk& chunk, ByteCursor& out) {
  const uint32_t rows = chunk.rows();
  PoolVector<uint64_t> bits(words_for_bits(rows));
  chunk.read_booleans({0, rows}, bits.data());
  for_each_null(chunk, [&](size_t row) { clear_bit(bits.data(), row); });
  auto value_at = [&](uint32_t row) { return get_bit(bits.data(), row); };
  uint64_t runs = 1;
  for (uint32_t row = 1; row < rows; ++row) runs += value_at(row) != value_at(row - 1);

  if (pays(16 + runs * kBooleanRunSize, divide_up(rows, 8))) {
    return write_runs<uint8_t>(ColumnEncoding::boolean_runs, rows, runs, value_at, out);
  }
  write_head(out, ColumnEncoding::plain, rows);
  out.bytes({reinterpret_cast<const char*>(bits.data()), divide_up(rows, 8)});
}

QUORVANE_HOT_LOOP uint64_t count_runs(std::span<const int64_t> values) {
  uint64_t runs = 1;
  for (size_t i = 1; i < values.size(); ++i) runs += values[i] != values[i - 1];
  return runs;
}

void write_integers(const Chunk& chunk, const ZoneMap& zone, ByteCursor& out) {
  // A NULL takes a value within the bounds, so that it costs a column of timestamps no bits.
  const PoolVector<int64_t> values = numbers_of(chunk, std::clamp<int64_t>(0, zone.min, zone.max));
  const uint32_t rows = chunk.rows();
  if (rows < kFewestRowsForRuns) return write_plain_numbers<int64_t>(values, out);

  const uint64_t runs = count_runs(values);
  const uint64_t runs_size = 16 + runs * kIntegerRunSize;
  const unsigned width = std::bit_width(static_cast<uint64_t>(zone.max) - zone.min);
  const uint64_t packed_bytes = divide_up(uint64_t{rows} * width, 8);
  const uint64_t packed_size = width > 0 && width <= kWidestPacking ? 17 + packed_bytes : UINT64_MAX;
  if (!pays(std::min(runs_size, packed_size), values.size() * 8)) return write_plain_numbers<int64_t>(values, out);
  if (runs_size <= packed_size) {
    return write_runs<int64_t>(
        ColumnEncoding::integer_runs, rows, runs, [&](uint32_t row) { return values[row]; }, out);
  }
  write_head(out, ColumnEncoding::packed_integers, rows);
  out.write<uint8_t>(static_cast<uint8_t>(width));
  out.write<int64_t>(zone.min);
  pack_bits(values, zone.min, width, out.skip(packed_bytes));
}

QUORVANE_ALWAYS_INLINE bool same_key(uint64_t a, uint64_t b) { return a == b; }

/// Compares short texts as two overlapping words, since a call of memcmp would cost more than hashing them.
QUORVANE_ALWAYS_INLINE bool same_key(std::string_view a, std::string_view b) {
  auto same_ends = [&]<class Word>(Word) {
    return load<Word>(a.begin()) == load<Word>(b.begin()) &&
           load<Word>(a.end() - sizeof(Word)) == load<Word>(b.end() - sizeof(Word));
  };
  if (a.size() != b.size() || a.size() < 4 || a.size() > 16) return a == b;
  return a.size() < 8 ? same_ends(uint32_t{}) : same_ends(uint64_t{});
}

/// A hash table that assigns dictionary codes from 1 on, in the order in which keys first appear.
template <class Key, uint64_t (*hash)(Key)>
class Numbering {
 public:
  QUORVANE_ALWAYS_INLINE uint32_t number(Key key) {
    size_t slot = find_slot(key);
    return slots_[slot] ? slots_[slot] : add(key, slot);
  }

  const std::vector<Key>& keys() const { return keys_; }

 private:
  QUORVANE_ALWAYS_INLINE size_t find_slot(Key key) const {
    size_t slot = hash(key) >> shift_;
    while (slots_[slot] && !same_key(keys_[slots_[slot] - 1], key)) slot = (slot + 1) & (slots_.size() - 1);
    return slot;
  }

  uint32_t add(Key key, size_t slot) {
    keys_.push_back(key);
    slots_[slot] = static_cast<uint32_t>(keys_.size());
    if (keys_.size() * 4 > slots_.size()) {
      slots_.assign(slots_.size() * 4, 0);
      shift_ -= 2;
      for (uint32_t i = 0; i < keys_.size(); ++i) slots_[find_slot(keys_[i])] = i + 1;
    }
    return static_cast<uint32_t>(keys_.size());
  }

  std::vector<Key> keys_;
  std::vector<uint32_t> slots_ = std::vector<uint32_t>(size_t{1} << 12);
  int shift_ = 64 - 12;
};

QUORVANE_HOT_LOOP void write_codes(std::span<const uint32_t> codes, size_t width, char* out) {
  if (width == 1) {
    for (size_t i = 0; i < codes.size(); ++i) store(out + i, static_cast<uint8_t>(codes[i]));
  } else if (width == 2) {
    for (size_t i = 0; i < codes.size(); ++i) store(out + 2 * i, static_cast<uint16_t>(codes[i]));
  } else {
    std::memcpy(out, codes.data(), codes.size_bytes());
  }
}

/// Writes nothing and returns false if the values are too many for a dictionary to pay.
bool write_float_dictionary(std::span<const double> values, ByteCursor& out) {
  Numbering<uint64_t, hash_word> numbering;
  const std::vector<uint64_t>& entries = numbering.keys();
  PoolVector<uint32_t> codes(values.size());
  for (size_t row = 0; row < values.size(); ++row) {
    codes[row] = numbering.number(std::bit_cast<uint64_t>(values[row])) - 1;
    if (codes[row] >= (row < kSampledFloats ? kSampledFloats / 2 : kMostFloatEntries)) return false;
  }
  const uint8_t width = entries.size() <= 256 ? 1 : 2;
  if (!pays(13 + 8 * entries.size() + codes.size() * width, values.size_bytes())) return false;

  write_head(out, ColumnEncoding::float_dictionary, values.size());
  out.write<uint32_t>(static_cast<uint32_t>(entries.size()));
  out.write<uint8_t>(width);
  write_codes(codes, width, out.skip(codes.size() * width));
  for (uint64_t entry : entries) out.write<uint64_t>(entry);
  return true;
}

void write_floats(const Chunk& chunk, ByteCursor& out) {
  const PoolVector<double> values = numbers_of(chunk, 0.0);
  if (values.size() >= kFewestRowsForFloatDictionary && write_float_dictionary(values, out)) return;
  write_plain_numbers<double>(values, out);
}

void write_texts(const Chunk& chunk, ByteCursor& out) {
  const RowSelection rows{0, chunk.rows()};
  const uint64_t size = chunk.text_size(rows);
  write_head(out, ColumnEncoding::plain, rows.count);
  out.write<uint32_t>(0);
  char* ends = out.skip(rows.count * sizeof(uint32_t));
  out.write<uint64_t>(size);
  chunk.read_texts(rows, {out.skip(size), size}, uint32_t{0}, ends);
}

struct TextDictionary {
  PoolVector<uint32_t> codes;
  std::vector<std::string_view> entries;
  uint64_t entry_bytes = 0;
};

TextDictionary dictionary_of(const Chunk& chunk) {
  const uint32_t rows = chunk.rows();
  Numbering<std::string_view, hash_bytes> numbering;
  PoolVector<uint32_t> codes(rows);
  if (chunk.encoding() == ChunkForm::dictionary && chunk.code_count() <= 4 * rows) {
    std::vector<uint32_t> renumbered(chunk.code_count());
    chunk.read_codes({0, rows}, codes.data());
    for_each_null(chunk, [&](size_t row) { codes[row] = 0; });
    for (uint32_t& code : codes) {
      if (renumbered[code] == 0 && code != 0) renumbered[code] = numbering.number(chunk.entry(code));
      code = renumbered[code];
    }
  } else {
    for (uint32_t row = 0; row < rows; ++row) codes[row] = chunk.is_null(row) ? 0 : numbering.number(chunk.text(row));
  }
  TextDictionary dictionary{std::move(codes), numbering.keys()};
  for (std::string_view entry : dictionary.entries) dictionary.entry_bytes += entry.size();
  return dictionary;
}

void write_text_dictionary(const Chunk& chunk, ByteCursor& out) {
  const auto [codes, entries, entry_bytes] = dictionary_of(chunk);
  const uint8_t width = entries.size() <= UINT8_MAX ? 1 : entries.size() <= UINT16_MAX ? 2 : 4;
  write_head(out, width == 4 ? ColumnEncoding::plain : ColumnEncoding::text_dictionary, codes.size());
  out.write<uint64_t>(entries.size() + 1);
  if (width != 4) out.write<uint8_t>(width);
  write_codes(codes, width, out.skip(codes.size() * width));

  uint32_t end = 0;
  out.write<uint32_t>(end);
  for (std::string_view entry : entries) out.write<uint32_t>(end += static_cast<uint32_t>(entry.size()));
  out.write<uint64_t>(entry_bytes);
  for (std::string_view entry : entries) out.bytes(entry);
}

void write_vectors(const Chunk& chunk, const Column& column, ByteCursor& out) {
  write_head(out, ColumnEncoding::plain, column.dimension == 0 ? 0 : chunk.rows());
  out.write<uint32_t>(column.dimension);
  if (column.dimension == 0) return;

  const VectorCodec codec = traits(column.type).codec;
  const uint64_t width = vector_row_byte_width(codec, column.dimension);
  char* vectors = out.skip(chunk.rows() * width);
  chunk.layout().values.copy(vectors, chunk.rows() * width);
  if (!chunk.has_nulls()) return;
  std::string zeros(width, '\0');
  encode_vector(codec, std::vector<float>(column.dimension), zeros.data());
  for_each_null(chunk, [&](size_t row) { zeros.copy(vectors + row * width, width); });
}

}  // namespace

bool dictionary_pays(const Chunk& texts) {
  const uint64_t rows = texts.rows();
  if (rows < kFewestRowsForTextDictionary) return false;
  TextDictionary dictionary = dictionary_of(texts);
  uint64_t plain_size = 4 * (rows + 1) + texts.text_size({0, texts.rows()});
  return 4 * rows + 4 * (dictionary.entries.size() + 1) + dictionary.entry_bytes + 8 < 9 * plain_size / 10;
}

uint64_t max_chunk_size(const Column& column, uint64_t rows, uint64_t text_bytes) {
  constexpr uint64_t kLargestHead = 32;
  uint64_t row_bytes = column.dimension > 0 ? vector_row_byte_width(traits(column.type).codec, column.dimension) : 8;
  return kLargestHead + rows * row_bytes + text_bytes + kSpareBytes;
}

void write_column_encoded(const Chunk& values, const Column& column, const std::optional<ZoneMap>& zone,
                          ByteCursor& out) {
  switch (traits(column.type).physical) {
    case PhysicalType::boolean:
      return write_booleans(values, out);
    case PhysicalType::int64:
      if (column.type != ColumnType::null) return write_integers(values, *zone, out);
      return write_plain_numbers<int64_t>(numbers_of(values, int64_t{0}), out);
    case PhysicalType::float64:
      return write_floats(values, out);
    case PhysicalType::bytes:
      return column.type == ColumnType::string_dict ? write_text_dictionary(values, out) : write_texts(values, out);
    case PhysicalType::vector:
      return write_vectors(values, column, out);
  }
}

}  // namespace quorvane
