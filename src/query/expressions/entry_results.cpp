#include "query/expressions/entry_results.h"

#include <arrow/array.h>

#include <algorithm>
#include <atomic>
#include <numeric>

#include "base/lazy.h"
#include "base/parallel.h"
#include "data/take_rows.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/kernel.h"

namespace quorvane {

/// The results for all dictionary entries, followed by the result for NULL.
struct EntryResults::Results {
  ArrayPtr values;                    // Null if evaluation failed for some entry.
  std::vector<uint8_t> is_true;       // The values of a condition as bytes, which are quicker to look up than bits.
  std::optional<uint32_t> only_true;  // The only true entry, as is usual for `=`. Comparing keys is quicker still.

  std::vector<uint32_t> places_of(const arrow::Array& column) const {
    return dictionary_keys(column, values->length() - 1);
  }
};

struct EntryResults::Dictionary {
  std::shared_ptr<arrow::ArrayData> entries;  // Holding the entries keeps their addresses from being reused.
  std::atomic<int64_t> rows_seen = 0;
  Lazy<Results> results;
};

ArrayPtr EntryResults::values(const Block& block) const {
  ArrayPtr column = block.scope.values(column_, block.rows);
  if (auto results = results_for(*column, block.context))
    return refer_to_rows(results->values, results->places_of(*column));
  return expression_.values_or_one(
      {BatchScope({column}, column_), {0, block.rows.count}, block.context, nullptr, true});
}

void EntryResults::mask(const Block& block, uint64_t* bits) const {
  ArrayPtr column = block.scope.values(column_, block.rows);
  auto results = results_for(*column, block.context);
  if (!results)
    return expression_.mask({BatchScope({column}, column_), {0, block.rows.count}, block.context, nullptr, true}, bits);

  auto look_up = [&](const uint32_t* places) {
    if (std::optional<uint32_t> only = results->only_true)
      return pack_bits(column->length(), bits, [places, only = *only](int64_t i) { return places[i] == only; });
    pack_bits(column->length(), bits,
              [places, is_true = results->is_true.data()](int64_t i) { return is_true[places[i]]; });
  };
  bool keys_are_places = column->type()->byte_width() == sizeof(uint32_t) && !column->data()->MayHaveNulls();
  look_up(keys_are_places ? column->data()->GetValues<uint32_t>(1) : results->places_of(*column).data());
}

std::shared_ptr<const EntryResults::Results> EntryResults::results_for(const arrow::Array& column,
                                                                       CallContext& context) const {
  if (column.type_id() != arrow::Type::DICTIONARY) return nullptr;
  std::shared_ptr<Dictionary> dictionary = recall(column.data()->dictionary);

  // Evaluating row by row until as many rows as entries were seen costs at most twice the better of the two ways.
  if ((dictionary->rows_seen += column.length()) < dictionary->entries->length) return nullptr;
  const Results& results =
      dictionary->results.get([&] { return compute(*arrow::MakeArray(dictionary->entries), context); });
  return results.values ? std::shared_ptr<const Results>(dictionary, &results) : nullptr;
}

std::shared_ptr<EntryResults::Dictionary> EntryResults::recall(const std::shared_ptr<arrow::ArrayData>& entries) const {
  std::lock_guard lock(mutex_);
  auto found = std::ranges::find_if(recent_, [&](const auto& known) {
    const arrow::ArrayData& held = *known->entries;
    return held.buffers == entries->buffers && held.offset == entries->offset && held.length == entries->length;
  });
  if (found == recent_.end()) {
    if (recent_.size() > 2 * worker_count()) recent_.erase(recent_.begin());
    return recent_.emplace_back(std::make_shared<Dictionary>(entries));
  }
  std::rotate(found, found + 1, recent_.end());
  return recent_.back();
}

EntryResults::Results EntryResults::compute(const arrow::Array& entries, CallContext& context) const {
  std::vector<uint32_t> rows(entries.length() + 1, kNoRow);
  std::iota(rows.begin(), rows.end() - 1, 0);
  Results results;
  try {
    BatchScope scope({take_rows(entries, rows)}, column_);
    results.values = evaluate(expression_, {scope, {0, std::ssize(rows)}, context, nullptr, true});
  } catch (const Error& error) {
    if (error.kind() == ErrorKind::interrupted) throw;
    return results;  // The failing entry may not occur in any row that is evaluated.
  }
  if (expression_.kind() == Kind::boolean)
    for (std::optional<bool> value : static_cast<const arrow::BooleanArray&>(*results.values))
      results.is_true.push_back(value.value_or(false));
  if (std::ranges::count(results.is_true, true) == 1)
    results.only_true = std::ranges::find(results.is_true, true) - results.is_true.begin();
  return results;
}

}  // namespace quorvane
