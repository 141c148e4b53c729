#include "query/expressions/entry_results.h"

#include <arrow/array.h>

#include <algorithm>

#include "base/lazy.h"
#include "base/parallel.h"
#include "data/take_rows.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/kernel.h"

namespace quorvane {
namespace {

/// The limit for several columns. It admits two dictionaries of 64 entries, with their NULLs.
constexpr int64_t kMostCombinations = 8192;

/// A column's code is the key of its entry or, for NULL, the number of entries.
int64_t count_codes(const arrow::Array& column) { return column.data()->dictionary->length + 1; }

int64_t count_combinations(std::span<const ArrayPtr> columns) {
  int64_t count = 1;
  for (const ArrayPtr& column : columns) count *= count_codes(*column);
  return count;
}

/// Returns the combination that each row has, as the mixed-radix number of its codes.
std::vector<uint32_t> combinations_of(std::span<const ArrayPtr> columns) {
  std::vector<uint32_t> numbers = dictionary_keys(*columns[0], count_codes(*columns[0]) - 1);
  for (const ArrayPtr& column : columns.subspan(1)) {
    const uint32_t radix = count_codes(*column);
    const std::vector<uint32_t> codes = dictionary_keys(*column, radix - 1);
    for (size_t row = 0; row < numbers.size(); ++row) numbers[row] = numbers[row] * radix + codes[row];
  }
  return numbers;
}

/// Returns the texts that the first of the columns has in each of `count` combinations.
ArrayPtr texts_in_combinations(std::span<const ArrayPtr> columns, int64_t count) {
  const uint32_t radix = count_codes(*columns[0]), stride = count_combinations(columns.subspan(1));
  std::vector<uint32_t> entries(count);
  for (uint32_t number = 0; number < count; ++number) {
    const uint32_t code = number / stride % radix;
    entries[number] = code + 1 < radix ? code : kNoRow;
  }
  return take_rows(*arrow::MakeArray(columns[0]->data()->dictionary), entries);
}

}  // namespace

/// The results for all combinations, by their numbers.
struct EntryResults::Results {
  ArrayPtr values;                    // Null if evaluation failed for some combination.
  std::vector<uint8_t> is_true;       // The values of a condition as bytes, which are quicker to look up than bits.
  std::optional<uint32_t> only_true;  // The only true one, as is usual for `=`. Comparing keys is quicker still.
};

/// One dictionary for each column.
struct EntryResults::Domain {
  arrow::ArrayDataVector dictionaries;  // Holding the entries keeps their addresses from being reused.
  std::atomic<int64_t> rows_seen = 0;
  Lazy<Results> results;

  bool is_that_of(const Arrays& columns) const {
    return std::ranges::equal(dictionaries, columns, [](const auto& held, const ArrayPtr& column) {
      const arrow::ArrayData& entries = *column->data()->dictionary;
      return held->buffers == entries.buffers && held->offset == entries.offset && held->length == entries.length;
    });
  }
};

EntryResults::EntryResults(const BoundExpr& expression, std::vector<int> columns)
    : expression_(expression), columns_(std::move(columns)) {
  // AND and OR combine the bits of their operands more cheaply than codes can be combined.
  declines_ = std::ranges::all_of(expression.operands(),
                                  [](const BoundPtr& operand) { return operand->kind() == Kind::boolean; });
}

ArrayPtr EntryResults::values(const Block& block) const {
  const Arrays columns = read_columns(block);
  if (auto results = results_for(columns, block.context))
    return refer_to_rows(results->values, combinations_of(columns));
  if (columns.size() != 1) return nullptr;
  return expression_.values_or_one(
      {BatchScope(columns, columns_[0]), {0, block.rows.count}, block.context, nullptr, true});
}

bool EntryResults::mask(const Block& block, uint64_t* bits) const {
  const Arrays columns = read_columns(block);
  const bool is_one_column = columns.size() == 1;
  auto results = results_for(columns, block.context);
  if (!results) {
    if (is_one_column)
      expression_.mask({BatchScope(columns, columns_[0]), {0, block.rows.count}, block.context, nullptr, true}, bits);
    return is_one_column;
  }

  auto look_up = [&](const uint32_t* numbers) {
    if (std::optional<uint32_t> only = results->only_true)
      return pack_bits(block.rows.count, bits, [numbers, only = *only](int64_t i) { return numbers[i] == only; });
    pack_bits(block.rows.count, bits,
              [numbers, is_true = results->is_true.data()](int64_t i) { return is_true[numbers[i]]; });
  };
  const arrow::ArrayData& keys = *columns[0]->data();
  const bool keys_are_numbers = is_one_column && keys.type->byte_width() == sizeof(uint32_t) && !keys.MayHaveNulls();
  look_up(keys_are_numbers ? keys.GetValues<uint32_t>(1) : combinations_of(columns).data());
  return true;
}

EntryResults::Arrays EntryResults::read_columns(const Block& block) const {
  if (columns_.size() == 1) return {block.scope.values(columns_[0], block.rows)};
  Arrays columns;
  while (!declines_ && columns.size() < columns_.size()) {
    columns.push_back(block.scope.values(columns_[columns.size()], block.rows));
    if (columns.back()->type_id() != arrow::Type::DICTIONARY || count_combinations(columns) > kMostCombinations)
      declines_ = true;
  }
  return declines_ ? Arrays{} : columns;
}

std::shared_ptr<const EntryResults::Results> EntryResults::results_for(const Arrays& columns,
                                                                       CallContext& context) const {
  if (columns.empty() || columns[0]->type_id() != arrow::Type::DICTIONARY) return nullptr;
  std::shared_ptr<Domain> domain = recall(columns);

  // Evaluating row by row until as many rows as combinations were seen costs at most twice the better of the two ways.
  if ((domain->rows_seen += columns[0]->length()) < count_combinations(columns) - 1) return nullptr;
  const Results& results = domain->results.get([&] { return compute(columns, context); });
  return results.values ? std::shared_ptr<const Results>(domain, &results) : nullptr;
}

std::shared_ptr<EntryResults::Domain> EntryResults::recall(const Arrays& columns) const {
  std::lock_guard lock(mutex_);
  auto found = std::ranges::find_if(recent_, [&](const auto& known) { return known->is_that_of(columns); });
  if (found == recent_.end()) {
    if (recent_.size() > 2 * worker_count()) recent_.erase(recent_.begin());
    arrow::ArrayDataVector dictionaries;
    for (const ArrayPtr& column : columns) dictionaries.push_back(column->data()->dictionary);
    return recent_.emplace_back(std::make_shared<Domain>(std::move(dictionaries)));
  }
  std::rotate(found, found + 1, recent_.end());
  return recent_.back();
}

EntryResults::Results EntryResults::compute(const Arrays& columns, CallContext& context) const {
  const int64_t count = count_combinations(columns);
  Results results;
  try {
    Arrays texts(columns_.back() - columns_.front() + 1);
    for (size_t i = 0; i < columns.size(); ++i)
      texts[columns_[i] - columns_.front()] = texts_in_combinations(std::span(columns).subspan(i), count);
    const BatchScope scope(std::move(texts), columns_.front());
    results.values = evaluate(expression_, {scope, {0, count}, context, nullptr, true});
  } catch (const Error& error) {
    if (error.kind() == ErrorKind::interrupted) throw;
    return results;  // The failing combination may not occur in any row that is evaluated.
  }
  if (expression_.kind() == Kind::boolean)
    for (std::optional<bool> value : static_cast<const arrow::BooleanArray&>(*results.values))
      results.is_true.push_back(value.value_or(false));
  if (std::ranges::count(results.is_true, true) == 1)
    results.only_true = std::ranges::find(results.is_true, true) - results.is_true.begin();
  return results;
}

}  // namespace quorvane
