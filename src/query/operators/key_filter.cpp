#include "query/operators/key_filter.h"

#include <arrow/array.h>

#include <algorithm>

#include "base/hash.h"
#include "data/text_column.h"
#include "query/expressions/kernel.h"
#include "query/operators/columns.h"

namespace quorvane {
namespace {

/// A bitmap of 4 MB still lies in the cache.
constexpr uint64_t kWidestBitmap = 1 << 25;

/// Returns a number for each row that is equal for equal keys: an integer key itself, or else a hash.
PoolVector<int64_t> fingerprints(std::span<const ArrayPtr> columns) {
  PoolVector<int64_t> numbers(columns.front()->length());
  for (const ArrayPtr& column : columns) {
    auto mix = [&, is_first = &column == columns.data()](auto value_of) {
      for (size_t row = 0; row < numbers.size(); ++row)
        numbers[row] = is_first ? value_of(row) : hash_word(numbers[row]) + value_of(row);
    };
    if (is_text(*column->type())) {
      const TextColumn texts(*column);
      mix([&](size_t row) -> uint64_t { return texts.is_null(row) ? 0 : hash_bytes(texts[row]); });
    } else {
      const ArrayPtr wide = widened(column);
      mix([values = wide->data()->GetValues<uint64_t>(1)](size_t row) { return values[row]; });
    }
  }
  return numbers;
}

}  // namespace

bool has_key_filter(const arrow::DataType& type) {
  const Kind kind = kind_of(type);
  return kind == Kind::integer || kind == Kind::text || is_temporal(kind);
}

JoinKeyFilter::JoinKeyFilter(std::span<const ArrayPtr> keys, uint64_t filtered_rows)
    : is_text_(is_text(*keys.front()->type())) {
  PoolVector<int64_t> members = fingerprints(keys);
  if (std::ranges::any_of(keys, &arrow::Array::null_count)) {
    size_t count = 0;
    for (size_t row = 0; row < members.size(); ++row)
      if (std::ranges::none_of(keys, [&](const ArrayPtr& key) { return key->IsNull(row); }))
        members[count++] = members[row];
    members.resize(count);
  }
  set_ =
      std::make_shared<const IntegerSet>(IntegerSet::approximate(members, std::min(kWidestBitmap, 64 * filtered_rows)));
}

Accepted JoinKeyFilter::accepted() const {
  if (!is_text_) return set_;
  return TextMatch{[set = set_](std::string_view text) { return set->contains(hash_bytes(text)); }};
}

BoundPtr JoinKeyFilter::condition(std::vector<BoundPtr> columns) const {
  return make_call(arrow::boolean(), std::move(columns), [set = set_](const Arguments& arguments) {
    BoolWriter passes(arguments.rows);
    set->test(fingerprints(arguments.arrays), passes.words());
    return passes.finish();
  });
}

}  // namespace quorvane
