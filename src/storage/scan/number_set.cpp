// Ranges and lists of integers and floats, tested on each encoding without decoding more than it takes.
#include <algorithm>
#include <cmath>
#include <ranges>

#include "base/integer_set.h"
#include "base/numbers.h"
#include "storage/scan/hashed_keys.h"
#include "storage/scan/jit_filter.h"
#include "storage/scan/mark_values.h"
#include "storage/scan/value_set.h"

namespace quorvane {
namespace {

/// The closed interval from `low_` to `high_` or, if some numbers are listed, only those.
template <class T>
class NumberSet : public ValueSet {
 public:
  explicit NumberSet(const Range<T>& range) {
    if (range.low) low_ = closed(*range.low, kHighest);
    if (range.high) high_ = closed(*range.high, kLowest);
    if (range.low && range.low->open && range.low->value == kHighest) high_ = kLowest;
    if (range.high && range.high->open && range.high->value == kLowest) low_ = kHighest;
  }

  explicit NumberSet(const OneOf<T>& list) : low_(kHighest), high_(kLowest) {
    std::ranges::copy_if(list.values, std::back_inserter(listed_), [](T value) { return value == value; });
    std::ranges::sort(listed_);
    if (!listed_.empty()) std::tie(low_, high_) = std::pair(listed_.front(), listed_.back());
    if (!(low_ < high_)) listed_.clear();
    std::vector<int64_t> keys;
    for (T value : listed_) keys.push_back(key_of(value));
    if (!keys.empty()) keys_.emplace(keys);
  }

  ZoneMatch check_zone_map(const Segment& segment, int column) const override {
    if (is_empty()) return ZoneMatch::none;
    const ZoneMap* zone = segment.zone(column);
    if (!zone || zone->is_float != std::is_floating_point_v<T>) return ZoneMatch::some;
    return match(std::bit_cast<T>(zone->min), std::bit_cast<T>(zone->max));
  }

  bool is_interval() const override { return listed_.empty(); }

  RowRange bisect(const Chunk& chunk) const override {
    auto value_at = [&](int64_t row) {
      T value;
      chunk.read({row, 1}, &value);
      return value;
    };
    const auto rows = std::views::iota(int64_t{0}, int64_t{chunk.rows()});
    const auto found = std::ranges::lower_bound(rows, low_, {}, value_at);
    // A key has one row or none, and needs no second bisection.
    if (rows.end() - found > 1 && value_at(*found + 1) > high_) return {*found, *found + (value_at(*found) <= high_)};
    return {*found, *std::ranges::upper_bound(found, rows.end(), high_, {}, value_at)};
  }

 protected:
  using Limits = std::numeric_limits<T>;
  static constexpr T kHighest = Limits::has_infinity ? Limits::infinity() : Limits::max();
  static constexpr T kLowest = Limits::has_infinity ? -kHighest : Limits::min();

  bool is_empty() const { return !(low_ <= high_); }

  /// Tells how many of the numbers from `min` to `max` are accepted.
  ZoneMatch match(T min, T max) const {
    if (max < low_ || min > high_) return ZoneMatch::none;
    if (listed_.empty()) return low_ <= min && max <= high_ ? ZoneMatch::all : ZoneMatch::some;
    return *std::ranges::lower_bound(listed_, min) > max ? ZoneMatch::none : ZoneMatch::some;
  }

  /// Marks the accepted ones among at most a block of numbers, which need not be aligned.
  void mark(const char* values, size_t count, uint64_t* bits) const {
    using Compared = std::conditional_t<std::is_integral_v<T>, uint64_t, double>;
    if (listed_.empty()) return mark_within(values, count, Compared(low_), Compared(high_), bits);
    BlockValues<int64_t> keys;
    for (size_t i = 0; i < count; ++i) keys[i] = key_of(load<T>(values + i * sizeof(T)));
    keys_->test({keys.data(), count}, bits);
  }

  /// Returns the test that calls mark_values(values, count, bits) on plain numbers in place, and on all others decoded.
  static ChunkTest test_values(const Chunk& chunk, auto mark_values) {
    return {.mark = [&chunk, mark_values](const RowSelection& block, const BlockBits&, BlockBits& accepted) {
      if (chunk.encoding() == ChunkForm::plain && !block.selected)
        return mark_values(chunk.layout().values.data() + block.first * sizeof(T), block.count, accepted.data());
      BlockValues<T> values;
      chunk.read(block, values.data());
      mark_values(reinterpret_cast<const char*>(values.data()), block.count, accepted.data());
    }};
  }

  T low_ = kLowest;
  T high_ = kHighest;
  std::vector<T> listed_;  // In ascending order.

 private:
  static int64_t key_of(T number) { return std::bit_cast<int64_t>(number + T{0}); }  // The sum turns -0.0 into 0.0.

  /// Returns the first number that lies inside, seen from the bound towards `inward`.
  static T closed(const Bound<T>& bound, T inward) {
    if (!bound.open || bound.value == inward) return bound.value;
    if constexpr (std::is_integral_v<T>) {
      return bound.value + (inward > 0 ? 1 : -1);
    } else {
      return std::nextafter(bound.value, inward);
    }
  }

  std::optional<IntegerSet> keys_;  // The keys of the listed numbers.
};

class IntegerValues final : public NumberSet<int64_t> {
 public:
  explicit IntegerValues(const Range<int64_t>& range) : NumberSet(range) {
    using enum Inequality;
    if (range.high && !range.low) compiled_.emplace(range.high->open ? less : less_or_equal, range.high->value);
    if (range.low && !range.high) compiled_.emplace(range.low->open ? greater : greater_or_equal, range.low->value);
    hash_keys();
  }

  explicit IntegerValues(const OneOf<int64_t>& list) : NumberSet(list) { hash_keys(); }

  std::span<const uint64_t> key_hashes() const override { return hashes_; }

  ChunkTest test_on(const Chunk& chunk, int64_t rows) const override {
    const ChunkLayout& layout = chunk.layout();
    if (is_empty()) return {ZoneMatch::none};
    if (layout.physical == PhysicalType::boolean) return test_booleans(chunk);
    if (layout.encoding == ChunkForm::bit_packed && layout.width <= 32 && is_interval()) return test_differences(chunk);
    if (const JitFilter* function = compiled_ ? compiled_->function_for(rows) : nullptr)
      return test_values(chunk, std::bind_front(&JitFilter::run, function));
    return test_values(chunk, [this](const char* values, size_t count, uint64_t* bits) { mark(values, count, bits); });
  }

 private:
  void hash_keys() {
    if (low_ == high_) hashes_ = {hash_of_key(low_)};
    if (listed_.size() <= kMostKeys)
      for (int64_t value : listed_) hashes_.push_back(hash_of_key(value));
  }

  ChunkTest test_booleans(const Chunk& chunk) const {
    const bool accepts_false = match(0, 0) != ZoneMatch::none, accepts_true = match(1, 1) != ZoneMatch::none;
    return {.mark = [=, &chunk](const RowSelection& block, const BlockBits&, BlockBits& accepted) {
      chunk.read_booleans(block, accepted.data());
      for (uint64_t& word : accepted) word = (accepts_true ? word : 0) | (accepts_false ? ~word : 0);
    }};
  }

  /// Subtracts the frame of reference from the bounds instead of adding it to the values, and compares 32 bits, not 64.
  ChunkTest test_differences(const Chunk& chunk) const {
    const __int128 low = std::max<__int128>(__int128{low_} - chunk.layout().base, 0);
    const __int128 high = std::min<__int128>(__int128{high_} - chunk.layout().base, UINT32_MAX);
    if (low > high) return {ZoneMatch::none};
    return {.mark = [low = uint32_t(low), high = uint32_t(high), &chunk](const RowSelection& block, const BlockBits&,
                                                                         BlockBits& accepted) {
      BlockValues<uint32_t> differences;
      chunk.read_differences(block, differences.data());
      mark_within(differences.data(), block.count, low, high, accepted.data());
    }};
  }

  std::vector<uint64_t> hashes_;
  std::optional<TieredFilter> compiled_;  // Only a range with one bound has it.
};

class FloatValues final : public NumberSet<double> {
 public:
  using NumberSet::NumberSet;

  bool rejects_nan() const override { return true; }

  ChunkTest test_on(const Chunk& chunk, int64_t rows) const override {
    if (is_empty()) return {ZoneMatch::none};
    const int64_t entries = chunk.layout().entries.size() / sizeof(double);
    if (chunk.encoding() == ChunkForm::dictionary && entries <= rows) return test_entries(chunk, entries);
    return test_values(chunk, [this](const char* values, size_t count, uint64_t* bits) { mark(values, count, bits); });
  }

 private:
  ChunkTest test_entries(const Chunk& chunk, int64_t entries) const {
    std::vector<uint8_t> is_accepted(entries);
    for (int64_t first = 0; first < entries; first += kFilterBlockRows) {
      BlockBits bits;
      const int64_t count = std::min(kFilterBlockRows, entries - first);
      mark(chunk.layout().entries.data() + first * sizeof(double), count, bits.data());
      for_each_set_bit(bits.data(), count, [&](size_t i) { is_accepted[first + i] = 1; });
    }
    return test_codes(chunk, std::move(is_accepted), 0);
  }
};

class SharedIntegerValues final : public ValueSet {
 public:
  explicit SharedIntegerValues(SharedIntegers set) : set_(std::move(set)) {}

  ZoneMatch check_zone_map(const Segment& segment, int column) const override {
    const ZoneMap* zone = segment.zone(column);
    const bool overlaps = zone ? set_->overlaps(zone->min, zone->max) : set_->size() > 0;
    return overlaps ? ZoneMatch::some : ZoneMatch::none;
  }

  ChunkTest test_on(const Chunk& chunk, int64_t) const override {
    const bool is_narrow = chunk.encoding() == ChunkForm::bit_packed && chunk.layout().width < 32;
    return {
        .mark = [is_narrow, &set = *set_, &chunk](const RowSelection& block, const BlockBits&, BlockBits& accepted) {
          if (is_narrow) {
            BlockValues<uint32_t> differences;
            chunk.read_differences(block, differences.data());
            return set.test(chunk.layout().base, {differences.data(), size_t(block.count)}, accepted.data());
          }
          BlockValues<int64_t> values;
          chunk.read(block, values.data());
          set.test({values.data(), size_t(block.count)}, accepted.data());
        }};
  }

 private:
  SharedIntegers set_;
};

}  // namespace

ValueSetPtr make_value_set(const Range<int64_t>& range) { return std::make_unique<IntegerValues>(range); }
ValueSetPtr make_value_set(const OneOf<int64_t>& list) { return std::make_unique<IntegerValues>(list); }
ValueSetPtr make_value_set(const SharedIntegers& set) { return std::make_unique<SharedIntegerValues>(set); }
ValueSetPtr make_value_set(const Range<double>& range) { return std::make_unique<FloatValues>(range); }
ValueSetPtr make_value_set(const OneOf<double>& list) { return std::make_unique<FloatValues>(list); }

}  // namespace quorvane
