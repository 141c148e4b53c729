#include "query/operators/aggregate/batch_groups.h"

#include <arrow/array.h>

#include <algorithm>

#include "base/platform.h"
#include "query/operators/aggregate/group_table.h"
#include "query/operators/columns.h"

namespace quorvane {
namespace {

constexpr size_t kMostHashedGroups = 8192;
constexpr size_t kSampleRows = 2048;

/// A column whose values are `lowest` plus a code below `codes`. NULL has the last code.
struct CodedColumn {
  ArrayPtr values;
  int64_t lowest = 0;
  uint64_t codes = 0;
};

std::optional<CodedColumn> coded(const ArrayPtr& encoded, uint64_t most_codes) {
  const ArrayPtr column = with_plain_nulls(encoded);
  const bool has_nulls = column->null_count() > 0;
  CodedColumn result;
  if (column->type_id() == arrow::Type::DICTIONARY) {
    const auto& dictionary = static_cast<const arrow::DictionaryArray&>(*column);
    result = {dictionary.indices(), 0, static_cast<uint64_t>(column->data()->dictionary->length) + has_nulls};
  } else if (widened_type(column->type())->id() == arrow::Type::INT64) {
    result.values = widened(column);
    const arrow::Array& numbers = *result.values;
    if (integer_range(numbers, std::min<size_t>(numbers.length(), 16)).span() >= most_codes) return {};
    const IntegerRange range = integer_range(numbers, numbers.length());
    if (range.span() >= most_codes) return {};
    result.lowest = range.lowest;
    result.codes = range.span() + 1 + has_nulls;
  }
  if (!result.values || result.codes > most_codes) return {};
  return result;
}

/// Adds the column's codes to the slots as the next digit of a mixed-radix number. The first digit has `weight` 1.
template <class T>
QUORVANE_HOT_LOOP void add_codes(const T* values, size_t rows, uint32_t lowest, uint32_t weight, uint32_t* slots) {
  if (weight == 1)
    for (size_t i = 0; i < rows; ++i) slots[i] = static_cast<uint32_t>(values[i]) - lowest;
  else
    for (size_t i = 0; i < rows; ++i) slots[i] += (static_cast<uint32_t>(values[i]) - lowest) * weight;
}

template <class T>
void add_codes(const CodedColumn& column, uint32_t weight, std::span<uint32_t> slots) {
  const T* values = column.values->data()->GetValues<T>(1);
  const uint32_t lowest = column.lowest;
  add_codes(values, slots.size(), lowest, weight, slots.data());
  if (column.values->null_count() == 0) return;
  for (size_t i = 0; i < slots.size(); ++i)
    if (column.values->IsNull(i)) slots[i] += (column.codes - 1 - (static_cast<uint32_t>(values[i]) - lowest)) * weight;
}

void add_codes(const CodedColumn& column, uint32_t weight, std::span<uint32_t> slots) {
  switch (column.values->type()->byte_width()) {
    case 1:
      return add_codes<uint8_t>(column, weight, slots);
    case 2:
      return add_codes<uint16_t>(column, weight, slots);
    case 4:
      return add_codes<uint32_t>(column, weight, slots);
    default:
      return add_codes<uint64_t>(column, weight, slots);
  }
}

void find_first_rows(BatchGroups& groups) {
  PoolVector<uint8_t> seen(groups.slots, 0);
  groups.first_rows.resize(groups.slots);
  const std::span<const uint32_t> slots = groups.slot_of_row;
  uint32_t* first_rows = groups.first_rows.data();
  size_t found = 0;
  for (size_t row = 0, all = groups.slots; row < slots.size() && found < all; ++row) {
    first_rows[found] = row;
    found += !std::exchange(seen[slots[row]], 1);
  }
  groups.first_rows.resize(found);
}

}  // namespace

std::optional<BatchGroups> group_by_codes(std::span<const ArrayPtr> columns, size_t rows) {
  if (columns.empty()) return BatchGroups{.slots = 1, .slot_of_row = {}, .first_rows = {0}};
  std::vector<CodedColumn> digits;
  size_t most_codes = rows / 2;
  for (const ArrayPtr& column : columns) {
    std::optional<CodedColumn> digit = coded(column, most_codes);
    if (!digit) return {};
    most_codes /= digit->codes;
    digits.push_back(std::move(*digit));
  }

  BatchGroups groups{.slots = 1, .slot_of_row = PoolVector<uint32_t>(rows), .first_rows = {}};
  for (const CodedColumn& digit : digits) {
    add_codes(digit, groups.slots, groups.slot_of_row);
    groups.slots *= digit.codes;
  }
  find_first_rows(groups);
  return groups;
}

std::optional<BatchGroups> group_by_hashing(const KeyLayout& layout, const KeySpan& keys) {
  const size_t most_groups = std::min(keys.count / 4, kMostHashedGroups);
  if (most_groups == 0) return {};
  BatchGroups groups;
  groups.slot_of_row.resize(keys.count);
  GroupTable table(layout);
  uint8_t is_new[kSampleRows];
  for (size_t first = 0; first < keys.count; first += kSampleRows) {
    const size_t count = std::min(kSampleRows, keys.count - first);
    table.add(keys.slice(first, count), &groups.slot_of_row[first], is_new);
    // With few enough groups of even size, at least an eighth of the first sample would be repeated keys.
    if (table.size() > most_groups || (first == 0 && table.size() > kSampleRows - kSampleRows / 16)) return {};
  }
  groups.slots = table.size();
  find_first_rows(groups);
  return groups;
}

}  // namespace quorvane
