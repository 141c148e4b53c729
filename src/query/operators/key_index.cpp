#include "query/operators/key_index.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>

#include "base/bits.h"
#include "base/error.h"
#include "base/list_bits.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/row_selection.h"
#include "data/text_column.h"
#include "query/operators/aggregate/partitioned_groups.h"
#include "query/operators/columns.h"

namespace quorvane {
namespace {

/// Integer keys whose span is at most this many times their count address the buckets directly, without a hash.
constexpr uint64_t kAddressesPerRow = 4;

/// Up to this span for each row, or a bitmap that fits the L2 cache, integer keys are ranked instead of hashed.
constexpr uint64_t kRankedValuesPerRow = 256;
constexpr uint64_t kCachedRankedValues = 1 << 20;

/// More buckets than this are linked in slices, side by side, though each slice reads all rows.
constexpr size_t kBucketsPerSlice = 1 << 14;
constexpr size_t kMostSlices = 8;

/// 32 consecutive values of a rank bitmap. The rank of a value, the number of keys below it, is its bucket.
struct RankWord {
  uint32_t is_key;
  uint32_t keys_before;
};

/// Returns the number of type To that equals this one, if there is one.
template <class To, class From>
std::optional<To> exactly(From number) {
  if constexpr (std::is_integral_v<From> && std::is_integral_v<To>) {
    return std::in_range<To>(number) ? std::optional<To>(number) : std::nullopt;
  } else if constexpr (std::is_integral_v<From>) {
    return exactly<From>(static_cast<To>(number)) == number ? std::optional<To>(number) : std::nullopt;
  } else if constexpr (std::is_integral_v<To>) {
    const To whole = saturate<To>(number);
    // The largest integer turns into the double just beyond it.
    const bool fits = whole != std::numeric_limits<To>::max() && static_cast<From>(whole) == number;
    return fits ? std::optional(whole) : std::nullopt;
  } else {
    return number == number ? std::optional(number + 0.0) : std::nullopt;  // Adding turns -0.0 into 0.0.
  }
}

template <class Run>
ArrayPtr with_number_type(const arrow::DataType& wide, Run run) {
  return wide.id() == arrow::Type::INT64    ? run(int64_t{})
         : wide.id() == arrow::Type::UINT64 ? run(uint64_t{})
                                            : run(0.0);
}

/// Converts the column so that its values equal those of `type` if their bits do. A value that can equal none is NULL.
ArrayPtr comparable(const ArrayPtr& encoded, const TypePtr& type) {
  const ArrayPtr plain = with_plain_nulls(encoded);
  if (!arrow::is_numeric(type->id()) || !arrow::is_numeric(plain->type_id()))
    return plain_type(plain->type())->Equals(type) ? plain : make_null_array(type, plain->length());

  const ArrayPtr column = widened(plain);
  if (column->type_id() == type->id() && type->id() != arrow::Type::DOUBLE) return column;
  return with_number_type(*column->type(), [&]<class From>(From) {
    return with_number_type(*type, [&]<class To>(To) {
      const From* numbers = column->data()->GetValues<From>(1);
      FixedWriter<To> result(type, column->length());
      for (int64_t row = 0; row < column->length(); ++row) {
        const std::optional<To> number = column->IsValid(row) ? exactly<To>(numbers[row]) : std::nullopt;
        if (number)
          result[row] = *number;
        else
          result.set_null(row);
      }
      return result.finish();
    });
  });
}

TypePtr comparable_type(const TypePtr& encoded) {
  const TypePtr type = plain_type(encoded);
  return arrow::is_numeric(type->id()) || type->id() == arrow::Type::NA ? widened_type(type) : type;
}

/// Writes kNoRow for every row that is NULL in one of the columns.
void clear_null_keys(std::span<const ArrayPtr> columns, std::span<uint32_t> rows) {
  for (const ArrayPtr& column : columns)
    for (size_t row = 0; column->null_count() > 0 && row < rows.size(); ++row)
      if (column->IsNull(row)) rows[row] = kNoRow;
}

QUORVANE_HOT_LOOP void mark_in_slice(std::span<const uint32_t> buckets, uint32_t lowest, uint32_t count,
                                     uint64_t* bits) {
  write_bits(bits, buckets.size(), [=, buckets = buckets.data()](size_t row) { return buckets[row] - lowest < count; });
}

/// Calls visit(row) for the rows whose bucket is one of `count` from `lowest` on, the last row first.
void for_each_row_in_slice(std::span<const uint32_t> buckets, uint32_t lowest, uint32_t count, CallContext& context,
                           auto visit) {
  constexpr size_t kBlockRows = 2048;
  uint64_t bits[words_for_bits(kBlockRows)];
  uint16_t rows[kBlockRows + kListSlack];
  for (size_t end = buckets.size(), first; end > 0; end = first) {
    context.check_cancelled();
    first = end - std::min(end, kBlockRows);
    mark_in_slice(buckets.subspan(first, end - first), lowest, count, bits);
    if (count_bits(bits, end - first) == 0) continue;
    for (const uint16_t* row = list_set_bits(bits, end - first, 0, rows); row != rows;) visit(first + *--row);
  }
}

QUORVANE_HOT_LOOP bool has_empty_bucket(std::span<const uint32_t> first_rows) {
  uint32_t largest = 0;
  for (uint32_t row : first_rows) largest = std::max(largest, row);
  return largest == kNoRow;
}

/// Returns `integer_range` of the whole column, which it reads in parallel.
IntegerRange range_of_column(const arrow::Array& column, CallContext& context) {
  IntegerRange range;
  for (const IntegerRange& part : map_ordered(context, divide_up(column.length(), kMorselRows), [&](size_t i) {
         const ArrayPtr morsel = column.Slice(i * kMorselRows, kMorselRows);
         return integer_range(*morsel, morsel->length());
       }))
    range = {std::min(range.lowest, part.lowest), std::max(range.highest, part.highest)};
  return range;
}

}  // namespace

/// Maps keys to buckets: small numbers that exactly the equal keys share. A key that can't match gets kNoRow.
class KeyIndex::Lookup {
 public:
  Lookup(const arrow::Schema& schema, std::span<const int> keys) {
    for (const TypePtr& type : types_at(schema, keys)) types_.push_back(comparable_type(type));
  }

  /// Writes the bucket of each build row and returns the number of buckets.
  size_t build(const arrow::RecordBatch& batch, std::span<const int> keys, std::span<uint32_t> buckets,
               CallContext& context) {
    const std::vector<ArrayPtr> columns = key_columns(columns_at(batch, keys));
    if (columns.size() == 1 && choose_addresses(*widened(columns[0]), context)) {
      parallel_for(context, divide_up(buckets.size(), kMorselRows), [&](size_t i) {
        const ArrayPtr morsel = columns[0]->Slice(i * kMorselRows, kMorselRows);
        find_columns({&morsel, 1}, buckets.subspan(i * kMorselRows, morsel->length()));
      });
      return addresses_;
    }
    groups_.emplace(layout_.emplace(types_), buckets.size());
    groups_->add_columns(columns, buckets, context);
    clear_null_keys(columns, buckets);
    return groups_->id_limit();
  }

  void find(std::span<const ArrayPtr> keys, std::span<uint32_t> buckets) const {
    find_columns(key_columns(keys), buckets);
  }

 private:
  std::vector<ArrayPtr> key_columns(std::span<const ArrayPtr> keys) const {
    std::vector<ArrayPtr> columns;
    for (size_t i = 0; i < keys.size(); ++i) columns.push_back(comparable(keys[i], types_[i]));
    return columns;
  }

  bool choose_addresses(const arrow::Array& column, CallContext& context) {
    if (!arrow::is_integer(column.type_id())) return false;
    const IntegerRange range = range_of_column(column, context);
    const uint64_t rows = column.length();
    const uint64_t widest = std::max(rows * kRankedValuesPerRow, std::min(kCachedRankedValues, rows * rows));
    if (range.span() >= std::min<uint64_t>(widest, kNoRow - 1)) return false;
    lowest_ = range.lowest;
    addresses_ = span_ = range.span() + 1;
    if (span_ > rows * kAddressesPerRow) addresses_ = rank_keys(column);
    return true;
  }

  /// Fills the rank bitmap, which has a spare clear bit for the values outside, and returns the number of keys.
  uint32_t rank_keys(const arrow::Array& column) {
    ranks_.assign(span_ / 32 + 1, {0, 0});
    const uint64_t* numbers = column.data()->GetValues<uint64_t>(1);
    const bool has_nulls = column.null_count() > 0;
    for (int64_t row = 0, rows = column.length(); row < rows; ++row) {
      const uint64_t place = numbers[row] - lowest_;
      if (!has_nulls || column.IsValid(row)) ranks_[place / 32].is_key |= 1u << place % 32;
    }
    return count_keys_before(ranks_);
  }

  QUORVANE_HOT_LOOP static uint32_t count_keys_before(std::span<RankWord> words) {
    uint32_t keys = 0;
    for (RankWord& word : words) word.keys_before = std::exchange(keys, keys + std::popcount(word.is_key));
    return keys;
  }

  void find_columns(std::span<const ArrayPtr> columns, std::span<uint32_t> buckets) const {
    if (groups_)
      groups_->find(KeyWords(*layout_, columns, buckets.size()).keys(), buckets.data());
    else if (!ranks_.empty())
      find_ranks(widened(columns[0])->data()->GetValues<uint64_t>(1), buckets);
    else
      find_addresses(widened(columns[0])->data()->GetValues<uint64_t>(1), buckets);
    clear_null_keys(columns, buckets);
  }

  QUORVANE_HOT_LOOP void find_addresses(const uint64_t* numbers, std::span<uint32_t> buckets) const {
    for (size_t i = 0; i < buckets.size(); ++i)
      buckets[i] = numbers[i] - lowest_ < span_ ? numbers[i] - lowest_ : kNoRow;
  }

  /// It has no branch, since whether a value is a key is often a toss-up.
  QUORVANE_HOT_LOOP void find_ranks(const uint64_t* numbers, std::span<uint32_t> buckets) const {
    for (size_t i = 0; i < buckets.size(); ++i) {
      const uint64_t place = std::min(numbers[i] - lowest_, span_);
      const RankWord word = ranks_[place / 32];
      const uint32_t up_to_value = word.is_key << (31 - place % 32), none_unless_key = (up_to_value >> 31) - 1;
      buckets[i] = (word.keys_before + std::popcount(up_to_value) - 1) | none_unless_key;
    }
  }

  std::vector<TypePtr> types_;
  uint64_t lowest_ = 0;
  uint64_t span_ = 0;
  uint64_t addresses_ = 0;
  PoolVector<RankWord> ranks_;
  std::optional<KeyLayout> layout_;
  std::optional<PartitionedGroups> groups_;
};

static_assert(GroupTable::kAbsent == kNoRow);

KeyIndex::KeyIndex(const BatchPtr& batch, std::span<const int> keys, CallContext& context)
    : lookup_(std::make_unique<Lookup>(*batch->schema(), keys)), rows_(batch->num_rows()) {
  if (batch->num_rows() >= kNoRow)
    throw Error{ErrorKind::unsupported, "Too many rows: one side of a join must have fewer than about 4 billion"};
  PoolVector<uint32_t> buckets(batch->num_rows());
  first_.resize(lookup_->build(*batch, keys, buckets, context));

  const size_t slices = std::min<size_t>(divide_up(first_.size(), kBucketsPerSlice), kMostSlices);
  std::once_flag first_repeat;
  parallel_for_rows(context, rows_, slices, [&](size_t slice) {
    const uint32_t lowest = first_.size() * slice / slices, count = first_.size() * (slice + 1) / slices - lowest;
    uint32_t *first = first_.data(), *next = nullptr;
    std::fill_n(first + lowest, count, kNoRow);
    // Going backwards leaves the rows of a key in ascending order.
    for_each_row_in_slice(buckets, lowest, count, context, [&](uint32_t row) {
      const uint32_t later = std::exchange(first[buckets[row]], row);
      if (!next && later != kNoRow) {
        std::call_once(first_repeat, [&] { next_.assign(rows_, kNoRow); });
        next = next_.data();
      }
      if (next) next[row] = later;
    });
  });
}

KeyIndex::~KeyIndex() = default;

PoolVector<uint32_t> KeyIndex::first_matches(const arrow::RecordBatch& probe, std::span<const int> keys) const {
  const std::vector<ArrayPtr> columns = columns_at(probe, keys);
  const auto* entries = keys.size() == 1 ? columns[0]->data()->dictionary.get() : nullptr;
  if (!entries || entries->length > probe.num_rows() / 2) return first_matches(columns, probe.num_rows());

  PoolVector<uint32_t> of_entries =
      first_matches(std::array{arrow::MakeArray(columns[0]->data()->dictionary)}, entries->length);
  of_entries.push_back(kNoRow);
  const std::vector<uint32_t> codes = dictionary_keys(*columns[0], entries->length);
  PoolVector<uint32_t> rows(codes.size());
  for (size_t row = 0; row < rows.size(); ++row) rows[row] = of_entries[codes[row]];
  return rows;
}

PoolVector<uint32_t> KeyIndex::first_matches(std::span<const ArrayPtr> keys, size_t count) const {
  PoolVector<uint32_t> rows(count);
  lookup_->find(keys, rows);
  if (first_.empty()) return rows;
  const uint32_t *first = first_.data(), last = first_.size() - 1;
  for (uint32_t& row : rows) row = first[std::min(row, last)] | -uint32_t{row == kNoRow};  // This has no branch either.
  return rows;
}

PoolVector<uint32_t> KeyIndex::match_counts() const {
  PoolVector<uint32_t> counts(rows_);
  for (size_t row = rows_; row-- > 0;) counts[row] = next_match(row) == kNoRow ? 1 : counts[next_match(row)] + 1;
  return counts;
}

std::optional<PoolVector<uint32_t>> KeyIndex::take_order_of_keys() {
  if (!is_unique() || first_.size() != rows_ || has_empty_bucket(first_)) return std::nullopt;
  return std::exchange(first_, {});
}

}  // namespace quorvane
