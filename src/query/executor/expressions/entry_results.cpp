#include "query/executor/expressions/entry_results.h"

#include <arrow/array.h>

#include <algorithm>
#include <atomic>
#include <numeric>

#include "base/lazy.h"
#include "base/parallel.h"
#include "data/take_rows.h"
#include "query/executor/expressions/evaluate.h"
#include "query/executor/expressions/kernel.h"

namespace quorvane {

struct EntryResults::Dictionary {
  std::shared_ptr<arrow::ArrayData> entries;  // Holding them keeps their addresses from being used again.
  std::atomic<int64_t> rows_seen = 0;
  Lazy<ArrayPtr> results;
};

ArrayPtr EntryResults::values(const Block& block) const {
  ArrayPtr column = block.scope.values(column_, block.rows);
  if (ArrayPtr results = results_for(*column, block.work))
    return refer_to_rows(results, dictionary_keys(*column, results->length() - 1));
  return expression_.values_or_one({BatchScope({column}, column_), {0, block.rows.count}, block.work, nullptr, true});
}

void EntryResults::mask(const Block& block, uint64_t* bits) const {
  ArrayPtr column = block.scope.values(column_, block.rows);
  ArrayPtr results = results_for(*column, block.work);
  if (!results)
    return expression_.mask({BatchScope({column}, column_), {0, block.rows.count}, block.work, nullptr, true}, bits);

  Bitmap passes(results->length(), false);
  write_true_bits(*results, results->length(), passes.words());
  std::vector<uint32_t> keys = dictionary_keys(*column, results->length() - 1);
  pack_bits(keys.size(), bits,
            [keys = keys.data(), passes = passes.words()](int64_t i) { return get_bit(passes, keys[i]); });
}

ArrayPtr EntryResults::results_for(const arrow::Array& column, Work& work) const {
  if (column.type_id() != arrow::Type::DICTIONARY) return nullptr;
  std::shared_ptr<Dictionary> dictionary = recall(column.data()->dictionary);

  // Waiting for as many rows as there are entries at most doubles the cost of whichever way is the better.
  if ((dictionary->rows_seen += column.length()) < dictionary->entries->length) return nullptr;
  return dictionary->results.get([&] { return compute(arrow::MakeArray(dictionary->entries), work); });
}

std::shared_ptr<EntryResults::Dictionary> EntryResults::recall(const std::shared_ptr<arrow::ArrayData>& entries) const {
  std::lock_guard lock(mutex_);
  auto found = std::ranges::find_if(recent_, [&](const auto& known) {
    const arrow::ArrayData& held = *known->entries;
    return held.buffers == entries->buffers && held.offset == entries->offset && held.length == entries->length;
  });
  if (found == recent_.end()) {
    if (recent_.size() > 2 * lane_count()) recent_.erase(recent_.begin());
    return recent_.emplace_back(std::make_shared<Dictionary>(entries));
  }
  std::rotate(found, found + 1, recent_.end());
  return recent_.back();
}

ArrayPtr EntryResults::compute(const ArrayPtr& entries, Work& work) const {
  std::vector<uint32_t> rows(entries->length() + 1, kNoRow);
  std::iota(rows.begin(), rows.end() - 1, 0);
  try {
    BatchScope scope({take_rows(*entries, rows)}, column_);
    return without_dictionary(evaluate(expression_, {scope, {0, std::ssize(rows)}, work, nullptr, true}));
  } catch (const Error& error) {
    if (error.kind() == ErrorKind::interrupted) throw;
    return nullptr;  // Perhaps no row that is asked for has the entry that failed.
  }
}

}  // namespace quorvane
