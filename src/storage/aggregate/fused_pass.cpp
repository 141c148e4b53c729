#include "storage/aggregate/fused_pass.h"

#include <algorithm>
#include <bit>

#include "base/list_bits.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "storage/aggregate/group_accumulators.h"
#include "storage/aggregate/group_filter.h"
#include "storage/aggregate/totals.h"

namespace quorvane {
namespace {

/// Limits slots times aggregates, and so the memory of the accumulators.
constexpr uint64_t kMostTallies = 10 * kMostGroupSlots;

constexpr size_t kGroupsPerTask = 1024;

/// Clearing and merging accumulators costs by the slot, so a stripe should have many rows for each. A few stripes
/// are worth that cost sooner, since they keep the workers busy. The machine has no say, or float sums would differ.
size_t count_stripes(std::span<const Selection> morsels, uint64_t slots) {
  const uint64_t rows = count_rows(morsels), rows_per_slot = rows / slots;
  const uint64_t stripes =
      std::max(std::min<uint64_t>(rows_per_slot / 4, 8), std::min<uint64_t>(rows_per_slot / 64, 64));
  return std::min({std::bit_floor(std::max<uint64_t>(stripes, 1)), divide_up(rows, kMorselRows), morsels.size()});
}

/// Returns the morsel's number within its segment if all its rows have passed, so that its totals apply.
std::optional<size_t> whole_morsel(const Selection& passing) {
  const int64_t rows = std::min<int64_t>(kMorselRows, passing.view->segment->rows() - passing.first);
  const bool is_whole = passing.first % kMorselRows == 0 && passing.count == rows;
  return is_whole ? std::optional<size_t>(passing.first / kMorselRows) : std::nullopt;
}

std::optional<Tally> tally_from_totals(const AggregateSpec& spec, SegmentReader& reader, size_t morsel, int64_t rows) {
  const auto* stored = std::get_if<StoredColumn>(&spec.input);
  if (!stored || spec.condition || reader.view().is_patched(stored->column)) return std::nullopt;
  if (spec.needs.reads_values()) return segment_totals(reader, stored->column)[morsel];
  return Tally{.count = rows - segment_null_counts(reader, stored->column)[morsel]};
}

/// Counts the rows of a whole morsel that pass IS NULL or IS NOT NULL.
std::optional<int64_t> matches_from_totals(const AggregateSpec& spec, SegmentReader& reader, size_t morsel,
                                           int64_t rows) {
  if (!spec.condition || spec.condition->tests.size() != 1 || !spec.condition->parts.empty()) return std::nullopt;
  const ColumnPredicate& test = spec.condition->tests.front();
  if (!std::holds_alternative<AnyValue>(test.accepted) || reader.view().is_patched(test.column)) return std::nullopt;
  const int64_t nulls = segment_null_counts(reader, test.column)[morsel];
  return (test.null_passes ? nulls : 0) + (test.negated ? 0 : rows - nulls);
}

Tally repeated(int64_t value, int64_t times) {
  return times == 0 ? Tally{} : Tally{.integers = {__int128{value} * times, value, value}, .count = times};
}

Tally tally_blocks(const AggregateInput& input, SegmentReader& reader, const PassingRows& passing) {
  const AggregateInput::Reader values(input, reader);
  const TallyNeeds& needs = input.spec().needs;
  MorselTally morsel(needs, needs.is_float && needs.sum && values.has_nulls(passing));
  ValueBlock block;
  for (int64_t first = 0; first < passing.rows.count; first += ValueBlock::kMostRows) {
    values.read(passing, first, block);
    morsel.add(block);
  }
  return morsel.tally();
}

/// Returns the rows that pass a filter. The result may point into `buffer`.
RowSelection keep_passing(const SegmentFilter& filter, const RowSelection& rows, PoolVector<uint16_t>& buffer) {
  buffer.resize(rows.count + kListSlack);
  uint16_t* out = buffer.data();
  for (int64_t first = 0; first < rows.count; first += kFilterBlockRows) {
    const RowSelection block = block_at(rows, first);
    BlockBits bits;
    filter.passes(block, bits);
    if (block.selected)
      for_each_set_bit(bits.data(), block.count, [&](size_t i) { *out++ = block.selected[i]; });
    else
      out = list_set_bits(bits.data(), block.count, first, out);
  }
  return {rows.first, out - buffer.data(), buffer.data()};
}

class FusedPass {
 public:
  FusedPass(const Scan& scan, const FusedQuery& query, GroupSlots slots, std::vector<DistinctBitsets> distinct)
      : scan_(scan),
        query_(query),
        slots_(std::move(slots)),
        inputs_(query.aggregates.begin(), query.aggregates.end()),
        distinct_(std::move(distinct)) {
    if (query.group_filter && !scan.morsels().empty())
      group_filter_.emplace(*query.group_filter, query.keys.front().column, slots_.key(0), scan.context());
  }

  FusedGroups run() && {
    FusedGroups groups = query_.keys.empty() ? run_without_keys() : run_with_keys();
    for (DistinctBitsets& bits : distinct_) bits.close();
    groups.distinct = std::move(distinct_);
    return groups;
  }

 private:
  FusedGroups run_without_keys() {
    const std::span<const Selection> morsels = scan_.morsels();
    std::vector<Tally> of_morsels(morsels.size() * inputs_.size());
    parallel_for_rows(scan_.context(), count_rows(morsels), morsels.size(), [&](size_t i) {
      tally_morsel(morsels[i], std::span(of_morsels).subspan(i * inputs_.size(), inputs_.size()));
    });
    FusedGroups groups{.slots = {0}, .keys = {}, .tallies = {inputs_.size(), {Tally{}}}, .distinct = {}};
    for (size_t i = 0; i < of_morsels.size(); ++i) groups.tallies[i % inputs_.size()][0].merge(of_morsels[i]);
    return groups;
  }

  void tally_morsel(const Selection& morsel, std::span<Tally> tallies) {
    SegmentReader reader = scan_.reader(morsel);
    const Selection selection = scan_.passing(morsel, reader);
    if (selection.count == 0) return;
    const PassingRows passing(selection.rows(), query_.compute, reader);
    const std::optional<size_t> whole = whole_morsel(selection);
    for (size_t i = 0; i < inputs_.size(); ++i) tallies[i] = tally(inputs_[i], reader, passing, whole);

    static constexpr uint32_t kSlots[kFilterBlockRows] = {};
    const std::vector<CodeReader> distinct_codes = distinct_readers(reader);
    for (int64_t first = 0; !distinct_.empty() && first < passing.rows.count; first += kFilterBlockRows)
      mark_distinct(distinct_codes, block_at(passing.rows, first), kSlots);
  }

  static Tally tally(const AggregateInput& input, SegmentReader& reader, const PassingRows& passing,
                     std::optional<size_t> whole) {
    const AggregateSpec& spec = input.spec();
    const int64_t rows = passing.rows.count;
    if (const auto* constant = std::get_if<int64_t>(&spec.input)) {
      std::optional<int64_t> matches = whole ? matches_from_totals(spec, reader, *whole, rows) : std::nullopt;
      if (!matches) matches = AggregateInput::Reader(input, reader).count_matches(passing.rows);
      Tally tally = repeated(*constant, *matches);
      if (spec.is_zero_otherwise) tally.merge(repeated(0, rows - *matches));
      return tally;
    }
    const std::optional<Tally> cached = whole ? tally_from_totals(spec, reader, *whole, rows) : std::nullopt;
    return cached ? *cached : tally_blocks(input, reader, passing);
  }

  FusedGroups run_with_keys() {
    const std::span<const Selection> morsels = scan_.morsels();
    const size_t count = count_stripes(morsels, slots_.size());
    const std::vector<GroupAccumulators> stripes = map_ordered(scan_.context(), count, [&](size_t i) {
      GroupAccumulators accumulators(query_.aggregates, slots_.size());
      std::vector<ValueBlock> blocks(inputs_.size());
      for (const Selection& morsel : stripe_of(morsels, i, count)) accumulate_morsel(morsel, blocks, accumulators);
      return accumulators;
    });
    return merge(stripes);
  }

  void accumulate_morsel(const Selection& morsel, std::span<ValueBlock> blocks, GroupAccumulators& accumulators) {
    scan_.context().check_cancelled();
    SegmentReader reader = scan_.reader(morsel);
    const SegmentFilter group_filter = group_filter_ ? group_filter_->on(reader) : SegmentFilter{};
    if (group_filter.match == ZoneMatch::none) return;
    const CodeReader read_slots = slots_.on(reader);
    const std::vector<CodeReader> distinct_codes = distinct_readers(reader);
    std::vector<AggregateInput::Reader> values;
    for (const AggregateInput& input : inputs_) values.emplace_back(input, reader);

    PoolVector<uint16_t> selected;
    scan_.for_each_passing(morsel, reader, [&](RowSelection rows) {
      if (group_filter_) rows = keep_passing(group_filter, rows, selected);
      if (rows.count == 0) return true;
      const PassingRows passing(rows, query_.compute, reader);
      for (int64_t first = 0; first < rows.count; first += kFilterBlockRows) {
        const RowSelection block = block_at(rows, first);
        uint32_t slots[kFilterBlockRows];
        read_slots(block, slots);
        for (size_t i = 0; i < values.size(); ++i) values[i].read(passing, first, blocks[i]);
        accumulators.add(std::span(slots, block.count), blocks);
        mark_distinct(distinct_codes, block, slots);
      }
      return true;
    });
  }

  std::vector<CodeReader> distinct_readers(SegmentReader& reader) const {
    std::vector<CodeReader> readers;
    for (const DistinctBitsets& bits : distinct_) readers.push_back(bits.coder().on(reader));
    return readers;
  }

  void mark_distinct(std::span<const CodeReader> readers, const RowSelection& block, const uint32_t* slots) {
    for (size_t i = 0; i < readers.size(); ++i) {
      uint32_t codes[kFilterBlockRows];
      readers[i](block, codes);
      distinct_[i].mark(slots, std::span(codes, block.count));
    }
  }

  FusedGroups merge(std::span<const GroupAccumulators> stripes) const {
    FusedGroups groups;
    std::vector<uint8_t> is_listed(slots_.size());
    for (size_t i = 0; i < stripes.size() && groups.slots.size() < slots_.size(); ++i)
      stripes[i].for_each_used_slot([&](uint32_t slot) {
        if (!std::exchange(is_listed[slot], true)) groups.slots.push_back(slot);
      });
    groups.keys = slots_.decode(groups.slots);

    const size_t count = groups.slots.size(), ranges = divide_up(count, kGroupsPerTask);
    groups.tallies.resize(inputs_.size());
    for (std::vector<Tally>& tallies : groups.tallies) tallies.resize(count);
    parallel_for_rows(scan_.context(), count * stripes.size(), ranges * inputs_.size(), [&](size_t task) {
      const size_t spec = task / ranges, first = task % ranges * kGroupsPerTask;
      const size_t size = std::min(kGroupsPerTask, count - first);
      for (const GroupAccumulators& stripe : stripes)
        stripe.merge_into(spec, std::span(groups.slots).subspan(first, size),
                          std::span(groups.tallies[spec]).subspan(first, size));
    });
    return groups;
  }

  const Scan& scan_;
  const FusedQuery& query_;
  const GroupSlots slots_;
  const std::vector<AggregateInput> inputs_;
  std::vector<DistinctBitsets> distinct_;
  std::optional<GroupFilter> group_filter_;
};

}  // namespace

std::optional<FusedGroups> fused_filter_group_aggregate(const Scan& scan, const FusedQuery& query) {
  const Snapshot& table = scan.snapshot();
  std::optional<GroupSlots> slots = GroupSlots::make(table, query.keys, kMostGroupSlots, scan.context());
  if (!slots || slots->size() * query.aggregates.size() > kMostTallies) return std::nullopt;
  std::vector<DistinctBitsets> distinct;
  for (const GroupKey& key : query.distinct) {
    std::optional<DistinctBitsets> bits = DistinctBitsets::make(table, key, slots->size(), scan.context());
    if (!bits) return std::nullopt;
    distinct.push_back(std::move(*bits));
  }
  return FusedPass(scan, query, std::move(*slots), std::move(distinct)).run();
}

}  // namespace quorvane
