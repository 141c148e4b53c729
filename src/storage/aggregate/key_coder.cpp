#include "storage/aggregate/key_coder.h"

#include <arrow/array.h>
#include <arrow/type.h>

#include <algorithm>
#include <numeric>

#include "base/assert.h"
#include "base/numbers.h"
#include "data/array_writer.h"
#include "storage/aggregate/group_codes.h"
#include "storage/aggregate/totals.h"
#include "storage/format/tally.h"
#include "storage/scan/prepared_filter.h"

namespace quorvane {
namespace {

static_assert(kFilterBlockRows == ValueBlock::kMostRows);

/// Returns what the values of a column are underneath, if it can have codes.
std::optional<PhysicalType> coded_type(const TableSchema& schema, int column) {
  if (column != kIdColumn && is_text(schema.columns[column].type)) return PhysicalType::bytes;
  if (!has_totals(schema, column)) return std::nullopt;
  return column != kIdColumn && is_float(schema.columns[column].type) ? PhysicalType::float64 : PhysicalType::int64;
}

QUORVANE_HOT_LOOP void add_offset(uint32_t* codes, size_t count, uint32_t offset) {
  for (size_t i = 0; i < count; ++i) codes[i] += offset;
}

QUORVANE_HOT_LOOP void narrow_with_offset(Unaligned<int64_t> values, size_t count, uint32_t offset,
                                          uint32_t* __restrict out) {
  for (size_t i = 0; i < count; ++i) out[i] = static_cast<uint32_t>(values[i]) + offset;
}

QUORVANE_HOT_LOOP void append_digits(uint32_t* __restrict slots, size_t count, uint32_t radix, const uint32_t* digits) {
  for (size_t i = 0; i < count; ++i) slots[i] = slots[i] * radix + digits[i];
}

QUORVANE_HOT_LOOP void assign_where(const BlockBits& bits, uint32_t code, uint32_t* codes) {
  for (size_t first = 0; first < kFilterBlockRows; first += 32) {
    const uint32_t word = bits[first / 64] >> first % 64;
    for (uint32_t i = 0; i < 32; ++i) codes[first + i] ^= (codes[first + i] ^ code) & -(word >> i & 1);
  }
}

/// Integers of a narrow range: the code is the distance from the smallest.
class RangeCoder final : public KeyCoder {
 public:
  RangeCoder(int column, const KeyBounds& range) : column_(column), value_of_zero_(range.lowest) {
    values_ = range.span;
    has_null_ = range.has_null;
    value_of_zero_ -= has_null_;
  }

  CodeReader on(SegmentReader& reader, const uint32_t* substitutes) const override {
    QV_ASSERT(!substitutes);
    const ColumnPatch* patch = reader.view().column_patch(column_);
    ChunkPtr cells = patch ? std::make_shared<const Chunk>(patch->values) : nullptr;
    return [this, chunk = reader.chunk(column_), patch, cells](const RowSelection& rows, uint32_t* out) {
      read(*chunk, rows, out);
      if (patch) for_each_patch(*patch, rows, [&](int64_t i, uint32_t cell) { read(*cells, {cell, 1}, out + i); });
    };
  }

  ArrayPtr decode(std::span<const uint32_t> codes) const override {
    FixedWriter<uint64_t> values(arrow::int64(), codes.size());
    for (size_t i = 0; i < codes.size(); ++i) values[i] = value_of_zero_ + codes[i];
    for (size_t i = 0; has_null_ && i < codes.size(); ++i)
      if (codes[i] == kNullCode) values.set_null(i);
    return values.finish();
  }

 private:
  void read(const Chunk& chunk, const RowSelection& rows, uint32_t* out) const {
    ValueBlock block;
    if (chunk.encoding() == ChunkForm::bit_packed && chunk.layout().width <= 32) {
      block.read_nulls(chunk, rows);
      chunk.read_differences(rows, out);
      add_offset(out, rows.count, chunk.layout().base - value_of_zero_);
    } else {
      block.read(chunk, rows);
      narrow_with_offset(block.values<int64_t>(), rows.count, -value_of_zero_, out);
    }
    if (block.has_nulls()) for_each_set_bit(block.nulls().data(), rows.count, [&](size_t i) { out[i] = kNullCode; });
  }

  int column_;
  uint64_t value_of_zero_;  // All arithmetic wraps around.
};

/// The base of coders whose codes come from a ValueNumbering. They are shifted down where there is no NULL.
class NumberingCoder : public KeyCoder {
 public:
  ArrayPtr decode(std::span<const uint32_t> codes) const final {
    std::vector<uint32_t> numbers(codes.begin(), codes.end());
    add_offset(numbers.data(), numbers.size(), !has_null_);
    return decode_values(numbered_values(), type_, numbers);
  }

 protected:
  explicit NumberingCoder(PhysicalType type) : type_(type) {}

  virtual std::span<const std::string> numbered_values() const = 0;
  uint32_t code_of(uint16_t number) const { return number - !has_null_; }

 private:
  PhysicalType type_;
};

/// Any key with few values: the codes of each segment are translated into those of the table.
class CachedCoder final : public NumberingCoder {
 public:
  CachedCoder(const Snapshot& table, GroupKey key, PhysicalType type, std::shared_ptr<const GroupKeyCache> stored)
      : NumberingCoder(type), table_(table), key_(std::move(key)), stored_(std::move(stored)) {
    values_ = stored_->values.size();
    has_null_ = stored_->has_nulls();
  }

  /// Numbers the patched cells, which can bring new values. Returns whether there was room for them.
  bool add_patches() {
    std::optional<ValueNumbering> numbering;
    for (size_t segment = 0; segment < table_.segments.size(); ++segment) {
      const ColumnPatch* patch = table_.segments[segment].column_patch(key_.column);
      if (!patch) continue;
      if (!numbering) numbering.emplace(stored_->values);
      const auto* function = std::get_if<ValueFunction>(&key_.transform);
      const Chunk cells(function ? function->apply(patch->values) : patch->values);
      std::optional<std::vector<uint16_t>> numbers = numbering->add(cells);
      if (!numbers) return false;
      patch_numbers_.resize(table_.segments.size());
      patch_numbers_[segment] = std::move(*numbers);
      has_null_ |= cells.has_nulls();
    }
    if (numbering) with_patches_ = std::move(*numbering).values();
    values_ = numbered_values().size();
    return true;
  }

  CodeReader on(SegmentReader& reader, const uint32_t* substitutes) const override {
    const size_t segment = &reader.view() - table_.segments.data();
    auto output_for = [=, this](uint16_t number) {
      return substitutes ? substitutes[code_of(number)] : code_of(number);
    };
    std::vector<uint32_t> translation;
    for (uint16_t number : *stored_->members[segment].table_codes)
      translation.push_back(number != kNullCode || has_null_ ? output_for(number) : 0);
    return [=, this, own = *SegmentCodes::open(reader, key_), translation = std::move(translation),
            patch = reader.view().column_patch(key_.column)](const RowSelection& rows, uint32_t* out) {
      own.read(rows, translation.data(), out);
      if (patch)
        for_each_patch(*patch, rows,
                       [&](int64_t i, uint32_t cell) { out[i] = output_for(patch_numbers_[segment][cell]); });
    };
  }

 private:
  std::span<const std::string> numbered_values() const override {
    return with_patches_ ? *with_patches_ : stored_->values;
  }

  const Snapshot& table_;
  GroupKey key_;
  std::shared_ptr<const GroupKeyCache> stored_;
  std::optional<std::vector<std::string>> with_patches_;
  std::vector<std::vector<uint16_t>> patch_numbers_;  // By segment and cell.
};

/// A CASE with constant results: the bitmaps of its conditions choose among the codes of its labels.
class BucketCoder final : public NumberingCoder {
 public:
  static std::unique_ptr<const KeyCoder> make(const CaseBuckets& buckets) {
    const Chunk labels(buckets.labels);
    ValueNumbering numbering;
    std::optional<std::vector<uint16_t>> numbers = numbering.add(labels);
    if (!numbers) return nullptr;
    auto coder = std::make_unique<BucketCoder>(labels.layout().physical);
    for (const Filter& condition : buckets.conditions) coder->conditions_.emplace_back(condition);
    coder->label_numbers_ = std::move(*numbers);
    coder->labels_ = std::move(numbering).values();
    coder->values_ = coder->labels_.size();
    coder->has_null_ = labels.has_nulls();
    return coder;
  }

  explicit BucketCoder(PhysicalType type) : NumberingCoder(type) {}

  CodeReader on(SegmentReader& reader, const uint32_t* substitutes) const override {
    QV_ASSERT(!substitutes);
    std::vector<SegmentFilter> conditions;
    for (const PreparedFilter& condition : conditions_) conditions.push_back(condition.on(reader));
    return [this, conditions = std::move(conditions)](const RowSelection& rows, uint32_t* out) {
      std::array<uint32_t, kFilterBlockRows> codes;
      codes.fill(code_of(label_numbers_.back()));
      // Going backwards lets the first true condition win.
      for (size_t i = conditions.size(); i-- > 0;) {
        BlockBits passing;
        conditions[i].passes(rows, passing);
        assign_where(passing, code_of(label_numbers_[i]), codes.data());
      }
      std::copy_n(codes.begin(), rows.count, out);
    };
  }

 private:
  std::span<const std::string> numbered_values() const override { return labels_; }

  std::vector<PreparedFilter> conditions_;
  std::vector<uint16_t> label_numbers_;
  std::vector<std::string> labels_;
};

std::unique_ptr<const KeyCoder> make_column_coder(const Snapshot& table, const GroupKey& key, uint64_t most_values,
                                                  CallContext& context) {
  const std::optional<PhysicalType> type = coded_type(*table.schema, key.column);
  if (!type) return nullptr;
  const bool is_plain = std::holds_alternative<PlainValue>(key.transform);
  std::optional<KeyBounds> range = is_plain ? integer_key_range(table, key.column, context) : std::nullopt;
  if (range && range->span > most_values) range.reset();

  // A wide range may hold few values, and their own codes then need fewer slots.
  if (!range || range->span > std::min<uint64_t>(kMostCodedValues, table.live_rows)) {
    if (auto stored = cached_group_codes(table, key, context)) {
      auto coder = std::make_unique<CachedCoder>(table, key, *type, std::move(stored));
      if (coder->add_patches()) return coder;
    }
  }
  return range ? std::make_unique<RangeCoder>(key.column, *range) : nullptr;
}

}  // namespace

std::optional<KeyBounds> integer_key_range(const Snapshot& table, int column, CallContext& context) {
  if (coded_type(*table.schema, column) != PhysicalType::int64) return std::nullopt;
  Tally tally = stored_tally(table, column, context);
  int64_t cells = 0;
  for (const SegmentView& view : table.segments) {
    cells += view.segment->rows();
    const ColumnPatch* patch = view.column_patch(column);
    if (!patch) continue;
    cells += patch->rows.size();
    for (const Tally& morsel : tally_morsels(Chunk(patch->values))) tally.merge(morsel);
  }
  if (tally.count == 0) return KeyBounds{.has_null = cells > 0};
  const uint64_t distance = static_cast<uint64_t>(tally.integers.max) - tally.integers.min;
  return KeyBounds{.lowest = tally.integers.min, .span = saturating_add(distance, 1), .has_null = tally.count < cells};
}

std::unique_ptr<const KeyCoder> KeyCoder::make(const Snapshot& table, const GroupKey& key, uint64_t most_values,
                                               CallContext& context) {
  const auto* buckets = std::get_if<CaseBuckets>(&key.transform);
  auto coder = buckets ? BucketCoder::make(*buckets) : make_column_coder(table, key, most_values, context);
  return coder && coder->values_ <= most_values ? std::move(coder) : nullptr;
}

ArrayPtr KeyCoder::decode_all() const {
  std::vector<uint32_t> codes(values_ + has_null_);
  std::iota(codes.begin(), codes.end(), 0);
  return decode(codes);
}

std::optional<GroupSlots> GroupSlots::make(const Snapshot& table, std::span<const GroupKey> keys, uint64_t most_slots,
                                           CallContext& context) {
  GroupSlots slots;
  for (const GroupKey& key : keys) {
    auto coder = KeyCoder::make(table, key, most_slots / slots.size_, context);
    if (!coder || uint64_t{slots.size_} * coder->size() > most_slots) return std::nullopt;
    slots.size_ *= coder->size();
    slots.keys_.push_back(std::move(coder));
  }
  return slots;
}

CodeReader GroupSlots::on(SegmentReader& reader) const {
  if (keys_.empty()) return [](const RowSelection& rows, uint32_t* slots) { std::fill_n(slots, rows.count, 0); };
  std::vector<CodeReader> readers;
  for (const auto& key : keys_) readers.push_back(key->on(reader));
  return [this, readers = std::move(readers)](const RowSelection& rows, uint32_t* slots) {
    readers[0](rows, slots);
    for (size_t i = 1; i < readers.size(); ++i) {
      uint32_t digits[kFilterBlockRows];
      readers[i](rows, digits);
      append_digits(slots, rows.count, keys_[i]->size(), digits);
    }
  };
}

std::vector<ArrayPtr> GroupSlots::decode(std::span<const uint32_t> slots) const {
  if (keys_.size() == 1) return {keys_[0]->decode(slots)};
  std::vector<ArrayPtr> columns(keys_.size());
  std::vector<uint32_t> rest(slots.begin(), slots.end()), codes(slots.size());
  for (size_t key = keys_.size(); key-- > 0;) {
    const uint32_t radix = keys_[key]->size();
    for (size_t i = 0; i < rest.size(); ++i) codes[i] = std::exchange(rest[i], rest[i] / radix) % radix;
    columns[key] = keys_[key]->decode(codes);
  }
  return columns;
}

}  // namespace quorvane
