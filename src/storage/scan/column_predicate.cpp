// Evaluates one ColumnPredicate on one segment: first the values that it accepts, then negation, NULLs and patches.
#include <arrow/array.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <unordered_set>

#include "base/integer_set.h"
#include "base/numbers.h"
#include "base/platform.h"
#include "storage/scan/prepared_filter.h"
#include "storage/scan/segment_reader.h"

namespace quorvane {
namespace {

template <class T>
using Block = std::array<T, kFilterBlockRows>;

/// Sets the bits of a block's rows whose values are accepted. Only the bits of the `open` rows need be right.
using Accept = std::function<void(const RowSelection& block, const BlockBits& open, BlockBits& accepted)>;

/// Writes test(values[i]) to bit i. Each lane of a vector register collects bits in a word as wide as its value, so
/// nothing has to be narrowed.
template <class T, class Test>
QUORVANE_ALWAYS_INLINE void mark(const T* values, size_t count, uint64_t* bits, Test test) {
  using Word = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
  constexpr Word kWordBits = 8 * sizeof(Word);
  for (; count >= 64; count -= 64, ++bits) {
    uint64_t marks = 0;
    for (size_t shift = 0; shift < 64; shift += kWordBits, values += kWordBits) {
      Word word = 0;
      for (Word i = 0; i < kWordBits; ++i) word |= Word{test(values[i])} << i;
      marks |= uint64_t{word} << shift;
    }
    *bits = marks;
  }
  write_bits(bits, count, [&](size_t i) { return test(values[i]); });
}

/// Relies on wrapping around, so that one comparison tests both bounds.
QUORVANE_HOT_LOOP void mark_within(const uint32_t* values, size_t count, uint32_t low, uint32_t high, uint64_t* bits) {
  mark(values, count, bits, [=](uint32_t value) { return value - low <= high - low; });
}

QUORVANE_HOT_LOOP void mark_within(const int64_t* values, size_t count, uint64_t low, uint64_t high, uint64_t* bits) {
  mark(values, count, bits, [=](uint64_t value) { return value - low <= high - low; });
}

QUORVANE_HOT_LOOP void mark_within(const double* values, size_t count, double low, double high, uint64_t* bits) {
  mark(values, count, bits, [=](double value) -> bool { return (value >= low) & (value <= high); });
}

/// A set of accepted numbers: the closed interval from `low` to `high` or, if some are listed, only those.
template <class T>
struct Numbers {
  using Limits = std::numeric_limits<T>;
  static constexpr T kHighest = Limits::has_infinity ? Limits::infinity() : Limits::max();
  static constexpr T kLowest = Limits::has_infinity ? -kHighest : Limits::min();

  explicit Numbers(const Range<T>& range) {
    if (range.low) low = closed(*range.low, kHighest);
    if (range.high) high = closed(*range.high, kLowest);
    if (range.low && range.low->open && range.low->value == kHighest) high = kLowest;
    if (range.high && range.high->open && range.high->value == kLowest) low = kHighest;
  }

  explicit Numbers(const OneOf<T>& list) : low(kHighest), high(kLowest) {
    std::ranges::copy_if(list.values, std::back_inserter(listed), [](T value) { return value == value; });
    std::ranges::sort(listed);
    if (!listed.empty()) std::tie(low, high) = std::pair(listed.front(), listed.back());
    if (!(low < high)) listed.clear();
    std::vector<int64_t> keys;
    for (T value : listed) keys.push_back(key_of(value));
    if (!keys.empty()) set.emplace(keys);
  }

  static int64_t key_of(T number) { return std::bit_cast<int64_t>(number + T{0}); }  // The sum turns -0.0 into 0.0.

  /// Returns the first number that lies inside, seen from the bound towards `inward`.
  static T closed(const Bound<T>& bound, T inward) {
    if (!bound.open || bound.value == inward) return bound.value;
    if constexpr (std::is_integral_v<T>)
      return bound.value + (inward > 0 ? 1 : -1);
    else
      return std::nextafter(bound.value, inward);
  }

  bool is_empty() const { return !(low <= high); }
  /// Tells how many of the numbers from `min` to `max` are accepted.
  ZoneMatch check_zone_map(T min, T max) const {
    if (max < low || min > high) return ZoneMatch::none;
    if (listed.empty()) return low <= min && max <= high ? ZoneMatch::all : ZoneMatch::some;
    return *std::ranges::lower_bound(listed, min) > max ? ZoneMatch::none : ZoneMatch::some;
  }

  T low = kLowest;
  T high = kHighest;
  std::vector<T> listed;          // In ascending order.
  std::optional<IntegerSet> set;  // The keys of the listed numbers.
};

template <class F>
concept TextPredicate = std::predicate<F, std::string_view>;

/// A range of texts. Most comparisons avoid the call of memcmp, which costs more than reading the text.
class TextsWithin {
 public:
  explicit TextsWithin(const Range<std::string>& range)
      : low_(range.low),
        high_(range.high),
        is_one_text_(low_ && high_ && !low_->open && !high_->open && low_->value == high_->value) {}

  bool operator()(std::string_view text) const {
    if (is_one_text_) return equal(text, low_->value);
    return (!low_ || compare(text, low_->value) >= low_->open) &&
           (!high_ || compare(high_->value, text) >= high_->open);
  }

 private:
  /// Compares the ends first, since texts of one column tend to begin alike.
  static bool equal(std::string_view a, std::string_view b) {
    return a.size() == b.size() && (a.size() < 4 || load<uint32_t>(a.end() - 4) == load<uint32_t>(b.end() - 4)) &&
           a == b;
  }

  static int compare(std::string_view a, std::string_view b) {
    if (a.size() < 8 || b.size() < 8 || load<uint64_t>(a.data()) == load<uint64_t>(b.data())) return a.compare(b);
    return __builtin_bswap64(load<uint64_t>(a.data())) < __builtin_bswap64(load<uint64_t>(b.data())) ? -1 : 1;
  }

  std::optional<Bound<std::string>> low_, high_;
  bool is_one_text_;
};

/// Cached on the segment, since zone maps say nothing about NaN.
struct HoldsNan {
  bool value;
};

/// Cached on the segment, so that a compressed group need not be decompressed again to tell.
struct HoldsNull {
  bool value;
};

bool holds_nan(SegmentReader& reader, int column) {
  auto compute = [&] {
    const ChunkPtr chunk = reader.chunk(column);
    int64_t found = 0;
    for (int64_t first = 0; first < chunk->rows(); first += kFilterBlockRows) {
      Block<double> values;
      const int64_t count = std::min(kFilterBlockRows, chunk->rows() - first);
      chunk->read({first, count}, values.data());
      for (int64_t i = 0; i < count; ++i) found |= values[i] != values[i];
    }
    return HoldsNan{found != 0};
  };
  return reader.view().segment->derived<HoldsNan>(column, compute).value;
}

bool holds_null(SegmentReader& reader, int column) {
  auto compute = [&] { return HoldsNull{reader.chunk(column)->has_nulls()}; };
  return column != kIdColumn && reader.view().segment->derived<HoldsNull>(column, compute).value;
}

// For each kind of accepted values, `check_zone_map` tests a whole segment, and `accept_on` makes the loop for a chunk.

ZoneMatch check_zone_map(AnyValue, SegmentReader&, int) { return ZoneMatch::all; }
ZoneMatch check_zone_map(const TextPredicate auto&, SegmentReader&, int) { return ZoneMatch::some; }

ZoneMatch check_zone_map(const Numbers<int64_t>& numbers, SegmentReader& reader, int column) {
  if (numbers.is_empty()) return ZoneMatch::none;
  const ZoneMap* zone = reader.view().segment->zone(column);
  return zone && !zone->is_float ? numbers.check_zone_map(zone->min, zone->max) : ZoneMatch::some;
}

ZoneMatch check_zone_map(const Numbers<double>& numbers, SegmentReader& reader, int column) {
  if (numbers.is_empty()) return ZoneMatch::none;
  const ZoneMap* zone = reader.view().segment->zone(column);
  const ZoneMatch match =
      zone && zone->is_float ? numbers.check_zone_map(zone->float_min(), zone->float_max()) : ZoneMatch::some;
  return match == ZoneMatch::all && holds_nan(reader, column) ? ZoneMatch::some : match;
}

Accept accept_all_or_none(bool all) {
  return
      [all](const RowSelection&, const BlockBits& open, BlockBits& accepted) { accepted = all ? open : BlockBits{}; };
}

Accept accept_on(AnyValue, const Chunk&) { return accept_all_or_none(true); }

template <class T>
Accept accept_decoded(const Numbers<T>& numbers, const Chunk& chunk) {
  return [&](const RowSelection& block, const BlockBits&, BlockBits& accepted) {
    Block<T> values;
    chunk.read(block, values.data());
    if (numbers.listed.empty())
      return mark_within(values.data(), block.count, numbers.low, numbers.high, accepted.data());
    Block<int64_t> keys;
    std::transform(values.begin(), values.begin() + block.count, keys.begin(), numbers.key_of);
    numbers.set->test({keys.data(), size_t(block.count)}, accepted.data());
  };
}

Accept accept_booleans(bool accepts_false, bool accepts_true, const Chunk& chunk) {
  return [=, &chunk](const RowSelection& block, const BlockBits&, BlockBits& accepted) {
    chunk.read_booleans(block, accepted.data());
    for (uint64_t& word : accepted) word = (accepts_true ? word : 0) | (accepts_false ? ~word : 0);
  };
}

/// Subtracts the frame of reference from the bounds instead of adding it to the values, and compares 32 bits, not 64.
Accept accept_differences(const Numbers<int64_t>& numbers, const Chunk& chunk) {
  const __int128 low = std::max<__int128>(__int128{numbers.low} - chunk.layout().base, 0);
  const __int128 high = std::min<__int128>(__int128{numbers.high} - chunk.layout().base, UINT32_MAX);
  if (low > high) return accept_all_or_none(false);
  return [=, &chunk](const RowSelection& block, const BlockBits&, BlockBits& accepted) {
    Block<uint32_t> differences;
    chunk.read_differences(block, differences.data());
    mark_within(differences.data(), block.count, uint32_t(low), uint32_t(high), accepted.data());
  };
}

Accept accept_on(const Numbers<int64_t>& numbers, const Chunk& chunk) {
  const ChunkLayout& layout = chunk.layout();
  if (numbers.is_empty()) return accept_all_or_none(false);
  if (layout.physical == PhysicalType::boolean)
    return accept_booleans(numbers.check_zone_map(0, 0) != ZoneMatch::none,
                           numbers.check_zone_map(1, 1) != ZoneMatch::none, chunk);
  if (layout.encoding == ChunkForm::bit_packed && layout.width <= 32 && numbers.listed.empty())
    return accept_differences(numbers, chunk);
  return accept_decoded(numbers, chunk);
}

Accept accept_on(const Numbers<double>& numbers, const Chunk& chunk) { return accept_decoded(numbers, chunk); }

/// Tests each dictionary entry once; after that only codes are read.
Accept accept_codes(FunctionRef<bool(std::string_view)> accepts, const Chunk& chunk) {
  std::vector<uint8_t> matches(chunk.code_count());
  uint32_t first = UINT32_MAX, last = 0, count = 0;
  for (uint32_t code = 1; code < matches.size(); ++code) {
    if (!(matches[code] = accepts(chunk.entry(code)))) continue;
    first = std::min(first, code);
    last = code;
    ++count;
  }
  if (count == 0) return accept_all_or_none(false);
  return [=, &chunk, matches = std::move(matches)](const RowSelection& block, const BlockBits&, BlockBits& accepted) {
    Block<uint32_t> codes;
    chunk.read_codes(block, codes.data());
    if (last - first + 1 == count) return mark_within(codes.data(), block.count, first, last, accepted.data());
    write_bits(accepted.data(), block.count, [&](size_t i) { return matches[codes[i]]; });
  };
}

Accept accept_on(const TextPredicate auto& accepts, const Chunk& chunk) {
  if (chunk.encoding() == ChunkForm::dictionary) return accept_codes(accepts, chunk);
  return [&](const RowSelection& block, const BlockBits& open, BlockBits& accepted) {
    for_each_set_bit(open.data(), block.count, [&](size_t i) {
      if (accepts(chunk.text(block[i]))) set_bit(accepted.data(), i);
    });
  };
}

// `prepared` brings the kinds of Accepted to the forms in which they are tested.

AnyValue prepared(AnyValue any) { return any; }
auto prepared(const TextMatch& match) { return match.matches; }
TextsWithin prepared(const Range<std::string>& range) { return TextsWithin(range); }

template <template <class> class Form, class T>
Numbers<T> prepared(const Form<T>& numbers) {
  return Numbers<T>(numbers);
}

auto prepared(const OneOf<std::string>& list) {
  auto texts = std::make_shared<const std::vector<std::string>>(list.values);
  return [texts, set = std::unordered_set<std::string_view>(texts->begin(), texts->end())](std::string_view text) {
    return set.contains(text);
  };
}

template <class Values>
class PredicateOn {
 public:
  PredicateOn(const ColumnPredicate& test, Values values)
      : column_(test.column), negated_(test.negated), null_passes_(test.null_passes), values_(std::move(values)) {}

  SegmentFilter operator()(SegmentReader& reader) const {
    SegmentFilter stored = on_stored_values(reader);
    const ColumnPatch* cells = column_ == kIdColumn ? nullptr : reader.view().column_patch(column_);
    return cells ? under_patches(stored, *cells) : stored;
  }

 private:
  SegmentFilter on_stored_values(SegmentReader& reader) const {
    const ZoneMatch match = check_zone_map(values_, reader, column_);
    if (match != ZoneMatch::some) {
      const bool values_pass = (match == ZoneMatch::all) != negated_;
      if (values_pass == null_passes_ || !holds_null(reader, column_))
        return {values_pass ? ZoneMatch::all : ZoneMatch::none};
    }
    return on_chunk(reader.chunk(column_), match);
  }

  SegmentFilter on_chunk(ChunkPtr chunk, ZoneMatch match) const {
    if (chunk->encoding() == ChunkForm::absent) return {null_passes_ ? ZoneMatch::all : ZoneMatch::none};
    Accept accept = match == ZoneMatch::some ? accept_on(values_, *chunk) : accept_all_or_none(match == ZoneMatch::all);
    return {ZoneMatch::some, [this, chunk, accept = std::move(accept)](const RowSelection& block, BlockBits& bits) {
              BlockBits passing{};
              accept(block, bits, passing);
              if (negated_) std::ranges::transform(passing, passing.begin(), std::bit_not());
              if (chunk->has_nulls()) apply_null_rule(*chunk, block, passing);
              std::ranges::transform(bits, passing, bits.begin(), std::bit_and());
            }};
  }

  void apply_null_rule(const Chunk& chunk, const RowSelection& block, BlockBits& passing) const {
    BlockBits nulls{};
    chunk.read_nulls(block, nulls.data());
    for (size_t i = 0; i < nulls.size(); ++i)
      passing[i] = null_passes_ ? passing[i] | nulls[i] : passing[i] & ~nulls[i];
  }

  /// Tests the patches as a chunk of their own, and lets their results replace those of the stored values.
  SegmentFilter under_patches(const SegmentFilter& stored, const ColumnPatch& cells) const {
    const int64_t count = cells.rows.size();
    const SegmentFilter patched = on_chunk(std::make_shared<const Chunk>(cells.values), ZoneMatch::some);
    std::vector<BlockBits> passing(divide_up(count, kFilterBlockRows));
    for (int64_t first = 0; first < count; first += kFilterBlockRows)
      patched.passes({first, std::min(kFilterBlockRows, count - first)}, passing[first / kFilterBlockRows]);

    auto narrow = [stored, passing = std::move(passing), &cells](const RowSelection& block, BlockBits& bits) {
      const BlockBits open = bits;
      if (stored.match == ZoneMatch::some) stored.narrow(block, bits);
      if (stored.match == ZoneMatch::none) bits = {};
      for_each_patch(cells, block, [&](int64_t i, uint32_t cell) {
        const bool passes = get_bit(passing[cell / kFilterBlockRows].data(), cell % kFilterBlockRows);
        clear_bit(bits.data(), i);
        if (passes && get_bit(open.data(), i)) set_bit(bits.data(), i);
      });
    };
    return {ZoneMatch::some, std::move(narrow)};
  }

  int column_;
  bool negated_;
  bool null_passes_;
  Values values_;
};

}  // namespace

PreparedPredicate prepare_predicate(const ColumnPredicate& test) {
  return std::visit([&](const auto& accepted) -> PreparedPredicate { return PredicateOn(test, prepared(accepted)); },
                    test.accepted);
}

}  // namespace quorvane
