#include "storage/aggregate/group_accumulators.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

namespace quorvane {
namespace {

// One loop takes at most so many sums, whose addresses then stay in registers.
constexpr size_t kMostFloats = 4;
constexpr size_t kMostIntegers = 2;

constexpr size_t kFewSlots = 64;
constexpr int kCopyBits = 3;

QUORVANE_HOT_LOOP void choose_copies(std::span<const uint32_t> slots, uint32_t* __restrict out) {
  for (uint32_t i = 0, count = slots.size(); i < count; ++i) out[i] = slots[i] << kCopyBits | i % (1 << kCopyBits);
}

/// Calls run.template operator()<N>() for the N that equals `count`, which is at most Most.
template <size_t Most>
void with_constant(size_t count, auto run) {
  if constexpr (Most > 0)
    if (count < Most) return with_constant<Most - 1>(count, run);
  run.template operator()<Most>();
}

}  // namespace

GroupAccumulators::GroupAccumulators(std::span<const AggregateSpec> specs, size_t slots)
    : specs_(specs),
      copy_bits_(slots <= kFewSlots ? kCopyBits : 0),
      slots_(slots << copy_bits_),
      per_spec_(specs.size()),
      used_slots_(slots_) {
  for (size_t i = 0; i < specs.size(); ++i)
    if (specs[i].needs.sum) (specs[i].needs.is_float ? float_sums_ : integer_sums_).push_back(i);
  width_ = 1;
  for (size_t spec : float_sums_) per_spec_[spec].sum_cell = width_++;
  for (size_t spec : integer_sums_) per_spec_[spec].sum_cell = width_++;
  cells_.assign(slots_ * width_, 0);
}

/// Inlined among its other forms, the loop would run out of registers.
template <bool CountsRows, size_t Floats, size_t Integers>
[[gnu::noinline]] void GroupAccumulators::add_sums(std::span<const uint32_t> slots, std::span<const ValueBlock> values,
                                                   size_t first_float, size_t first_integer) {
  std::array<const char*, Floats> floats;
  std::array<const char*, Integers> integers;
  for (size_t k = 0; k < Floats; ++k) floats[k] = values[float_sums_[first_float + k]].values<double>().bytes;
  for (size_t k = 0; k < Integers; ++k) integers[k] = values[integer_sums_[first_integer + k]].values<int64_t>().bytes;

  uint64_t* const all_cells = cells_.data();
  const size_t width = width_, float_cell = 1 + first_float, integer_cell = 1 + float_sums_.size() + first_integer;
  uint32_t* next_used = used_slots_.data() + used_count_;
  const size_t rows = slots.size();
#pragma GCC unroll 4
  for (size_t i = 0; i < rows; ++i) {
    uint64_t* cells = all_cells + slots[i] * width;
    if constexpr (CountsRows)
      if (cells[0]++ == 0) [[unlikely]]
        *next_used++ = slots[i];
    for (size_t k = 0; k < Floats; ++k) {
      uint64_t& cell = cells[(CountsRows ? 1 : float_cell) + k];
      cell = std::bit_cast<uint64_t>(std::bit_cast<double>(cell) + Unaligned<double>(floats[k])[i]);
    }
    for (size_t k = 0; k < Integers; ++k) {
      uint64_t& cell = cells[integer_cell + k];
      const int64_t value = Unaligned<int64_t>(integers[k])[i];
      int64_t sum;
      if (__builtin_add_overflow(static_cast<int64_t>(cell), value, &sum)) [[unlikely]]
        add_carry(&cell, value);
      cell = sum;
    }
  }
  used_count_ = next_used - used_slots_.data();
}

void GroupAccumulators::add_carry(const uint64_t* cell, int64_t value) {
  carries_.resize(cells_.size());
  carries_[cell - cells_.data()] += value < 0 ? -1 : 1;
}

template <class T>
void GroupAccumulators::add_extremes(std::vector<Extremes<T>>& all, const uint32_t* slots, const ValueBlock& block) {
  all.resize(slots_);
  block.for_each_value([slots, all = all.data(), values = block.values<T>()](size_t i) {
    Extremes<T>& extremes = all[slots[i]];
    extremes = {ExtremeRule<T, false>::better(values[i], extremes.min),
                ExtremeRule<T, true>::better(values[i], extremes.max)};
  });
}

void GroupAccumulators::add(std::span<const uint32_t> slots, std::span<const ValueBlock> values) {
  if (copy_bits_ == 0) return add_to_copies(slots, values);
  uint32_t copies[ValueBlock::kMostRows];
  choose_copies(slots, copies);
  add_to_copies(std::span(copies, slots.size()), values);
}

void GroupAccumulators::add_to_copies(std::span<const uint32_t> slots, std::span<const ValueBlock> values) {
  size_t floats = 0, integers = 0;
  do {
    const bool is_first_loop = floats + integers == 0;
    with_constant<kMostFloats>(float_sums_.size() - floats, [&]<size_t Floats> {
      with_constant<kMostIntegers>(integer_sums_.size() - integers, [&]<size_t Integers> {
        if (is_first_loop)
          add_sums<true, Floats, Integers>(slots, values, floats, integers);
        else
          add_sums<false, Floats, Integers>(slots, values, floats, integers);
        floats += Floats;
        integers += Integers;
      });
    });
  } while (1 + floats + integers < width_);

  for (size_t spec = 0; spec < specs_.size(); ++spec) {
    PerSpec& own = per_spec_[spec];
    const ValueBlock& block = values[spec];
    if (block.has_nulls()) {
      own.null_counts.resize(slots_);
      for_each_set_bit(block.nulls().data(), block.size(),
                       [slots, counts = own.null_counts.data()](size_t i) { ++counts[slots[i]]; });
    }
    const TallyNeeds& needs = specs_[spec].needs;
    if (needs.extremes && needs.is_float) add_extremes(own.float_extremes, slots.data(), block);
    if (needs.extremes && !needs.is_float) add_extremes(own.integer_extremes, slots.data(), block);
  }
}

void GroupAccumulators::merge_into(size_t spec, std::span<const uint32_t> slots, std::span<Tally> tallies) const {
  for (size_t i = 0; i < slots.size(); ++i)
    for (size_t copy = slots[i] << copy_bits_; copy < (slots[i] + 1) << copy_bits_; ++copy)
      merge_copy(spec, copy, tallies[i]);
}

void GroupAccumulators::merge_copy(size_t spec, size_t slot, Tally& tally) const {
  const PerSpec& own = per_spec_[spec];
  tally.count += cells_[slot * width_] - (own.null_counts.empty() ? 0 : own.null_counts[slot]);
  if (!own.float_extremes.empty()) tally.floats.merge({0, own.float_extremes[slot].min, own.float_extremes[slot].max});
  if (!own.integer_extremes.empty())
    tally.integers.merge({0, own.integer_extremes[slot].min, own.integer_extremes[slot].max});
  if (own.sum_cell == 0) return;
  const size_t cell = slot * width_ + own.sum_cell;
  if (specs_[spec].needs.is_float)
    tally.floats.sum += std::bit_cast<double>(cells_[cell]);
  else
    tally.integers.sum += static_cast<int64_t>(cells_[cell]) + (carries_.empty() ? 0 : __int128{carries_[cell]} << 64);
}

}  // namespace quorvane
