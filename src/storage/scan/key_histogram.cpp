#include "storage/scan/key_histogram.h"

#include <arrow/array.h>

#include <atomic>

#include "base/parallel.h"

namespace quorvane {
namespace {

constexpr uint64_t kWidestSpan = 4096;
constexpr size_t kMostSparseValues = 1024;

/// Counts values in a hash table of fixed size, with linear probing.
class ValueCounts {
 public:
  /// Returns false once there are too many values.
  bool add(std::span<const int64_t> values) {
    slots_.resize(kSlots);
    for (int64_t value : values) {
      size_t slot = value * 0x9E3779B97F4A7C15 >> (64 - kSlotBits);
      while (slots_[slot].value != value && slots_[slot].count > 0) slot = (slot + 1) % kSlots;
      if (slots_[slot].count++ > 0) continue;
      slots_[slot].value = value;
      if (++size_ > kWidestSpan) return false;
    }
    return true;
  }

  void add_to(std::map<int64_t, uint64_t>& histogram) const {
    for (const auto& [value, count] : slots_)
      if (count > 0) histogram[value] += count;
  }

 private:
  static constexpr int kSlotBits = 13;
  static constexpr size_t kSlots = 1 << kSlotBits;

  struct Slot {
    int64_t value;
    uint64_t count;
  };

  std::vector<Slot> slots_;
  size_t size_ = 0;
};

}  // namespace

std::optional<std::map<int64_t, uint64_t>> key_histogram(const Scan& scan, int column) {
  if (type_of_column(*scan.snapshot().schema, column)->id() != arrow::Type::INT64) return std::nullopt;
  std::vector<ValueCounts> of_worker(worker_count());
  std::atomic<bool> gave_up = false;
  parallel_for(scan.context(), scan.morsels().size(), [&](size_t i) {
    if (gave_up) return;
    SegmentReader reader = scan.reader(scan.morsels()[i]);
    scan.for_each_passing(scan.morsels()[i], reader, [&](const RowSelection& rows) {
      const ArrayPtr values = reader.values(column, rows);
      const std::span integers(values->data()->GetValues<int64_t>(1), rows.count);
      if (values->null_count() > 0 || !of_worker[current_worker()].add(integers)) gave_up = true;
      return !gave_up;
    });
  });
  if (gave_up) return std::nullopt;

  std::map<int64_t, uint64_t> histogram;
  for (const ValueCounts& counts : of_worker) counts.add_to(histogram);
  if (histogram.size() <= kMostSparseValues) return histogram;
  const uint64_t distance = static_cast<uint64_t>(histogram.rbegin()->first) - histogram.begin()->first;
  return distance < kWidestSpan ? std::optional(std::move(histogram)) : std::nullopt;
}

}  // namespace quorvane
