#include "storage/aggregate/value_numbering.h"

#include <arrow/type.h>

#include <algorithm>
#include <bit>

#include "base/hash.h"
#include "data/array_writer.h"
#include "storage/format/value_block.h"

namespace quorvane {
namespace {

constexpr size_t kTableSize = 4 * kMostCodedValues;

/// Long texts would make a second copy of their column.
constexpr size_t kMostBytes = 4 << 20;

}  // namespace

ValueNumbering::ValueNumbering(std::span<const std::string> values) : table_(kTableSize, kNullCode) {
  for (const std::string& value : values) add(value);
}

std::optional<uint16_t> ValueNumbering::add(std::string_view value) {
  size_t place = hash_bytes(value) >> (64 - std::countr_zero(kTableSize));
  for (; table_[place] != kNullCode; place = (place + 1) % kTableSize)
    if (values_[table_[place] - 1] == value) return table_[place];
  if (values_.size() == kMostCodedValues || bytes_ + value.size() > kMostBytes) return std::nullopt;
  bytes_ += values_.emplace_back(value).size();
  return table_[place] = values_.size();
}

std::optional<std::vector<uint16_t>> ValueNumbering::add(const Chunk& chunk) {
  const PhysicalType physical = chunk.layout().physical;
  std::vector<uint16_t> codes(chunk.rows(), kNullCode);
  ValueBlock numbers;
  for (int64_t row = 0; row < chunk.rows(); ++row) {
    const int64_t in_block = row % ValueBlock::kMostRows;
    if (in_block == 0 && physical != PhysicalType::bytes)
      numbers.read(chunk, {row, std::min(ValueBlock::kMostRows, chunk.rows() - row)});
    if (chunk.is_null(row)) continue;

    char number[8];
    if (physical == PhysicalType::float64)
      store(number, canonical_key(numbers.values<double>()[in_block]));
    else if (physical != PhysicalType::bytes)
      store(number, numbers.values<int64_t>()[in_block]);
    const auto code = add(physical == PhysicalType::bytes ? chunk.text(row) : std::string_view(number, sizeof number));
    if (!code) return std::nullopt;
    codes[row] = *code;
  }
  return codes;
}

ArrayPtr decode_values(std::span<const std::string> values, PhysicalType physical, std::span<const uint32_t> codes) {
  if (physical == PhysicalType::bytes) {
    TextWriter texts(codes.size());
    for (uint32_t code : codes) {
      if (code == kNullCode)
        texts.add_null();
      else
        texts.add(values[code - 1]);
    }
    return texts.finish();
  }
  FixedWriter<uint64_t> numbers(physical == PhysicalType::float64 ? arrow::float64() : arrow::int64(), codes.size());
  for (size_t i = 0; i < codes.size(); ++i) {
    if (codes[i] == kNullCode)
      numbers.set_null(i);
    else
      numbers[i] = load<uint64_t>(values[codes[i] - 1].data());
  }
  return numbers.finish();
}

size_t bytes_of_values(std::span<const std::string> values) {
  size_t bytes = values.size_bytes();
  for (const std::string& value : values) bytes += value.size();
  return bytes;
}

}  // namespace quorvane
