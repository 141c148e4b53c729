#include "storage/scan/mark_values.h"

#include <algorithm>

#include "base/lane_bits.h"
#include "base/platform.h"
#include "base/prefetch.h"

namespace quorvane {
namespace {

/// Writes test(values[i]) to bit i.
template <class T, class Test>
QUORVANE_ALWAYS_INLINE void mark(const void* first, size_t count, uint64_t* bits, Test test) {
  const char* values = static_cast<const char*>(first);
  auto prefetch = [=](size_t i) __attribute__((always_inline)) {
    // Only 64-bit values are read from the file in place.
    if constexpr (sizeof(T) == 8) prefetch_lines_ahead(values + i * sizeof(T), 64 * sizeof(T));
  };
  write_lane_bits<T>(
      bits, count, [=](size_t i) { return test(load<T>(values + i * sizeof(T))); }, prefetch);
}

}  // namespace

QUORVANE_HOT_LOOP void mark_within(const void* values, size_t count, uint32_t low, uint32_t high, uint64_t* bits) {
  mark<uint32_t>(values, count, bits, [=](uint32_t value) { return value - low <= high - low; });
}

QUORVANE_HOT_LOOP void mark_within(const void* values, size_t count, uint64_t low, uint64_t high, uint64_t* bits) {
  mark<uint64_t>(values, count, bits, [=](uint64_t value) { return value - low <= high - low; });
}

QUORVANE_HOT_LOOP void mark_within(const void* values, size_t count, double low, double high, uint64_t* bits) {
  mark<double>(values, count, bits, [=](double value) -> bool { return (value >= low) & (value <= high); });
}

ChunkTest test_codes(const Chunk& chunk, std::vector<uint8_t> is_accepted, uint32_t first_code) {
  const size_t count = std::ranges::count(is_accepted, 1);
  if (count == 0) return {ZoneMatch::none};
  if (first_code + count == is_accepted.size()) return {ZoneMatch::all};

  const auto first = static_cast<uint32_t>(std::ranges::find(is_accepted, 1) - is_accepted.begin());
  const auto last = static_cast<uint32_t>(first + count - 1);
  const bool are_adjacent = std::count(&is_accepted[first], &is_accepted[last] + 1, 0) == 0;
  auto mark_codes = [=, &chunk, is_accepted = std::move(is_accepted)](const RowSelection& block, const BlockBits&,
                                                                      BlockBits& accepted) {
    BlockValues<uint32_t> codes;
    chunk.read_codes(block, codes.data());
    if (are_adjacent) return mark_within(codes.data(), block.count, first, last, accepted.data());
    write_bits(accepted.data(), block.count, [&](size_t i) { return is_accepted[codes[i]]; });
  };
  return {.mark = std::move(mark_codes)};
}

}  // namespace quorvane
