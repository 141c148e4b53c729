// Opens a chunk. Whatever its source, it is normalised to the few forms that the decoding loops rely on.
#include "storage/format/encoding/chunk.h"

#include <arrow/array.h>
#include <arrow/buffer.h>
#include <arrow/util/bit_util.h>
#include <arrow/util/bitmap_ops.h>

#include <algorithm>

#include "base/bits.h"
#include "base/error.h"
#include "base/numbers.h"
#include "base/platform.h"
#include "data/take_rows.h"
#include "data/text_column.h"
#include "storage/format/encoding/bit_packing.h"

namespace quorvane {
namespace {

uint8_t* as_bits(char* bytes) { return reinterpret_cast<uint8_t*>(bytes); }

int64_t count_set_bits(const char* bits, int64_t count) {
  return bits ? arrow::internal::CountSetBits(reinterpret_cast<const uint8_t*>(bits), 0, count) : 0;
}

/// Returns the items `first` … `first + count - 1` of an array's buffer, each of `width` bytes.
std::string_view items_of(const arrow::ArrayData& array, int64_t first, int64_t count, int64_t width) {
  return {array.buffers[1]->data_as<char>() + (array.offset + first) * width, static_cast<size_t>(count * width)};
}

QUORVANE_HOT_LOOP bool offsets_ascend(const char* offsets, uint64_t count) {
  uint32_t descents = 0;
  for (uint64_t i = 0; i < count; ++i)
    descents |= load<uint32_t>(offsets + 4 * i) > load<uint32_t>(offsets + 4 * i + 4);
  return descents == 0;
}

QUORVANE_HOT_LOOP bool has_only_ascii(std::string_view text) {
  uint8_t all_bits = 0;
  for (char byte : text) all_bits |= byte;
  return all_bits < 0x80;
}

template <class Code>
QUORVANE_ALWAYS_INLINE std::pair<uint32_t, uint32_t> code_range(const char* codes, uint32_t count) {
  Code lowest = -1, highest = 0;
  for (size_t i = 0; i < count; ++i) {
    Code code = load<Code>(codes + i * sizeof(Code));
    lowest = std::min(lowest, code);
    highest = std::max(highest, code);
  }
  return {lowest, highest};
}

QUORVANE_HOT_LOOP std::pair<uint32_t, uint32_t> code_range(const ChunkLayout& chunk, uint32_t count) {
  if (chunk.width == 1) return code_range<uint8_t>(chunk.values.data(), count);
  if (chunk.width == 2) return code_range<uint16_t>(chunk.values.data(), count);
  return code_range<uint32_t>(chunk.values.data(), count);
}

/// Tells whether a row that is not NULL has the code 0.
QUORVANE_HOT_LOOP bool has_stray_null_code(const Chunk& chunk, uint32_t count) {
  uint32_t codes[1024];
  uint64_t nulls[1024 / 64];
  uint32_t strays = 0;
  for (int64_t first = 0; first < count; first += 1024) {
    RowSelection rows{first, std::min<int64_t>(1024, count - first)};
    chunk.read_codes(rows, codes);
    chunk.read_nulls(rows, nulls);
    for (int64_t i = 0; i < rows.count; ++i) strays += codes[i] == 0;
    for_each_set_bit(nulls, rows.count, [&](size_t i) { strays -= codes[i] == 0; });
  }
  return strays != 0;
}

}  // namespace

char* Chunk::own(uint64_t bytes) {
  char* memory = owned_.emplace_back(allocate_buffer(bytes + kSpareBytes))->mutable_data_as<char>();
  return static_cast<char*>(std::memset(memory, 0, bytes + kSpareBytes));
}

void Chunk::mark_null(uint32_t first, uint32_t end) {
  if (!own_nulls_) {
    own_nulls_ = own(divide_up(rows_, 8));
    if (nulls_) std::memcpy(own_nulls_, nulls_, divide_up(rows_, 8));
    nulls_ = own_nulls_;
  }
  arrow::bit_util::SetBitsTo(as_bits(own_nulls_), first, end - first, true);
}

void Chunk::normalize_nulls() {
  int64_t count = count_set_bits(nulls_, rows_);
  if (count == rows_) layout_.encoding = ChunkForm::absent;
  if (count == rows_ || count == 0) nulls_ = nullptr;
}

Chunk::Chunk(ArrayPtr array) : rows_(static_cast<uint32_t>(array->length())), array_(std::move(array)) {
  if (array_->null_count() == rows_) return;
  if (array_->null_count() > 0) {
    nulls_ = own_nulls_ = own(divide_up(rows_, 8));
    arrow::internal::InvertBitmap(array_->null_bitmap_data(), array_->offset(), rows_, as_bits(own_nulls_), 0);
  }
  layout_.encoding = ChunkForm::plain;
  layout_.count = rows_;
  wrap_values(*array_);
  layout_.physical = traits(type_).physical;
  normalize_nulls();
}

Chunk::Chunk(ArrayPtr array, const Column& column) : Chunk(std::move(array)) {
  if (array_->type_id() != arrow::Type::FIXED_SIZE_BINARY) return;
  type_ = column.type;
  layout_.dimension = column.dimension;
}

void Chunk::wrap_values(const arrow::Array& array) {
  const arrow::ArrayData& data = *array.data();
  type_ = column_type_of(*array.type()).value_or(ColumnType::null);
  switch (array.type_id()) {
    case arrow::Type::INT64:
    case arrow::Type::TIMESTAMP:
    case arrow::Type::DOUBLE:
      layout_.values = items_of(data, 0, rows_, 8);
      return;
    case arrow::Type::DATE32: {
      auto* days = reinterpret_cast<int64_t*>(own(rows_ * sizeof(int64_t)));
      std::copy_n(data.GetValues<int32_t>(1), rows_, days);
      layout_.values = {reinterpret_cast<char*>(days), rows_ * sizeof(int64_t)};
      return;
    }
    case arrow::Type::BOOL: {
      char* bits = own(divide_up(rows_, 8));
      arrow::internal::CopyBitmap(data.buffers[1]->data(), data.offset, rows_, as_bits(bits), 0);
      layout_.values = {bits, divide_up(rows_, 8)};
      return;
    }
    case arrow::Type::FIXED_SIZE_LIST:
      layout_.dimension = static_cast<const arrow::FixedSizeListType&>(*data.type).list_size();
      layout_.width = layout_.dimension * sizeof(float);
      layout_.values = items_of(*data.child_data[0], data.offset * layout_.dimension, rows_ * layout_.width / 4, 4);
      return;
    case arrow::Type::FIXED_SIZE_BINARY:
      type_ = ColumnType::float32_vector;  // Without a dimension the rows can only be copied.
      layout_.width = data.type->byte_width();
      layout_.values = items_of(data, 0, rows_, layout_.width);
      return;
    case arrow::Type::STRUCT:
      type_ = ColumnType::blob;
      return wrap_texts(*static_cast<const arrow::StructArray&>(array).field(0));
    default:
      if (is_bytes(*data.type)) type_ = ColumnType::binary;  // Blobs too: these are values, not descriptors.
      if (is_text(*data.type) || is_bytes(*data.type)) return wrap_texts(array);
      throw Error{ErrorKind::invalid_input, "No column is stored as ", data.type->ToString()};
  }
}

void Chunk::wrap_texts(const arrow::Array& array) {
  TextColumn texts(array);
  const arrow::ArrayData& entries = texts.is_dictionary() ? *array.data()->dictionary : *array.data();
  large_offsets_ = arrow::is_large_binary_like(entries.type->id());
  layout_.offsets = items_of(entries, 0, entries.length + 1, large_offsets_ ? 8 : 4);
  layout_.entries = {texts.bytes(), offset(entries.length)};
  if (!texts.is_dictionary()) return;

  char* codes = own(rows_ * sizeof(uint32_t));
  for (char* out = codes; uint32_t key : dictionary_keys(array)) store(std::exchange(out, out + sizeof key), key + 1);
  for (uint32_t row = 0; texts.may_have_nulls() && row < rows_; ++row) {
    if (!texts.is_null(row)) continue;
    store(codes + row * sizeof(uint32_t), uint32_t{0});
    if (!is_null(row)) mark_null(row, row + 1);
  }
  layout_.encoding = ChunkForm::dictionary;
  layout_.width = sizeof(uint32_t);
  layout_.values = {codes, rows_ * sizeof(uint32_t)};
}

Chunk::Chunk(StoredChunk stored)
    : rows_(stored.rows),
      type_(stored.type),
      layout_(stored.layout),
      nulls_(stored.nulls),
      is_decompressed_(stored.is_decompressed),
      body_(std::move(stored.body)),
      blobs_(std::move(stored.blobs)) {
  auto count = static_cast<uint32_t>(std::min<uint64_t>(layout_.count, rows_));
  bool has_texts = layout_.physical == PhysicalType::bytes;
  if (has_texts && layout_.offsets.empty()) count = 0;

  if (encoding() == ChunkForm::runs) check_runs();
  if (has_texts && count > 0) check_texts(encoding() == ChunkForm::plain ? count : layout_.offsets.size() / 4 - 1);
  if (encoding() == ChunkForm::dictionary && count > 0) check_codes(count);
  if (count < rows_) add_missing_rows(count);
  normalize_nulls();
}

void Chunk::check_runs() {
  bool booleans = type_ == ColumnType::boolean;
  size_t run_size = booleans ? kBooleanRunSize : kIntegerRunSize;
  char* bits = booleans ? own(divide_up(rows_, 8)) : nullptr;
  if (!booleans) run_ends_.reserve(layout_.values.size() / run_size);

  uint64_t end = 0;
  for (const char* run = layout_.values.begin(); run != layout_.values.end(); run += run_size) {
    uint64_t first = std::min<uint64_t>(end, rows_);
    end += load<uint32_t>(run + run_size - sizeof(uint32_t));
    auto end_in_group = static_cast<uint32_t>(std::min<uint64_t>(end, rows_));
    if (!booleans) run_ends_.push_back(end_in_group);
    if (booleans && *run == 1) arrow::bit_util::SetBitsTo(as_bits(bits), first, end_in_group - first, true);
  }
  if (end != layout_.count) {
    throw Error{ErrorKind::invalid_data, "RLE: the runs hold ", end, " rows instead of ", layout_.count};
  }
  if (!booleans) return;
  layout_.encoding = ChunkForm::plain;
  layout_.values = {bits, divide_up(rows_, 8)};
}

void Chunk::check_texts(uint64_t count) {
  if (!offsets_ascend(layout_.offsets.data(), count) || offset(count) > layout_.entries.size()) {
    throw Error{ErrorKind::invalid_data, "String offsets are out of order or beyond their data"};
  }
  std::string_view all = layout_.entries.substr(offset(0), offset(count) - offset(0));
  is_ascii_ = is_text(type_) && has_only_ascii(all);
  if (!is_text(type_) || is_ascii_) return;
  bool whole_characters = is_utf8(all);
  for (uint64_t i = 0; i < count && offset(i) < offset(count); ++i) {
    whole_characters &= starts_character(layout_.entries[offset(i)]);
  }
  if (whole_characters) return;

  char* offsets = own((count + 1) * 4);
  char* bytes = own(all.size());
  uint32_t size = 0;
  for (uint64_t i = 0; i < count; ++i) {
    if (is_utf8(text_number(i))) size += static_cast<uint32_t>(text_number(i).copy(bytes + size, all.size()));
    store(offsets + (i + 1) * 4, size);
  }
  layout_.offsets = {offsets, (count + 1) * 4};
  layout_.entries = {bytes, size};
}

void Chunk::check_codes(uint32_t count) {
  auto [lowest, highest] = code_range(layout_, count);
  if (layout_.physical == PhysicalType::float64) {
    if (highest >= layout_.entries.size() / sizeof(double)) decode_numbers(count);
    return;
  }
  if (highest < code_count() && (lowest > 0 || !has_stray_null_code(*this, count))) return;

  char* codes = own(count * sizeof(uint32_t));
  for (uint32_t row = 0; row < count; ++row) {
    if (code(row) == 0 || code(row) >= code_count()) {
      mark_null(row, row + 1);
    } else {
      store(codes + row * sizeof(uint32_t), code(row));
    }
  }
  layout_.width = sizeof(uint32_t);
  layout_.values = {codes, count * sizeof(uint32_t)};
}

void Chunk::decode_numbers(uint32_t count) {
  char* numbers = own(uint64_t{rows_} * 8);
  if (layout_.physical == PhysicalType::float64) {
    read({0, count}, reinterpret_cast<double*>(numbers));
  } else {
    read({0, count}, reinterpret_cast<int64_t*>(numbers));
  }
  layout_.encoding = ChunkForm::plain;
  layout_.values = {numbers, uint64_t{rows_} * 8};
}

void Chunk::add_missing_rows(uint32_t count) {
  // Some writers store no vectors for the NULL rows that come before their first vector.
  uint32_t missing = rows_ - count;
  bool at_front = is_vector(type_) && count_set_bits(nulls_, missing) == missing;
  if (!at_front) mark_null(count, rows_);
  if (count == 0) return;

  auto widened = [&](std::string_view items, uint64_t size, uint64_t from) {
    char* copy = own(size);
    items.copy(copy + from, size - from);
    return std::string_view(copy, size);
  };
  if (layout_.physical == PhysicalType::int64 || layout_.physical == PhysicalType::float64) {
    decode_numbers(count);
  } else if (layout_.physical == PhysicalType::boolean) {
    layout_.values = widened(layout_.values, divide_up(rows_, 8), 0);
  } else if (is_vector(type_) || encoding() == ChunkForm::dictionary) {
    layout_.values = widened(layout_.values, rows_ * layout_.width, at_front ? missing * layout_.width : 0);
  } else {
    auto* offsets = reinterpret_cast<uint32_t*>(own((rows_ + uint64_t{1}) * 4));
    for (uint64_t i = 0; i <= rows_; ++i) offsets[i] = static_cast<uint32_t>(offset(std::min<uint64_t>(i, count)));
    layout_.offsets = {reinterpret_cast<char*>(offsets), (rows_ + uint64_t{1}) * 4};
  }
}

}  // namespace quorvane
