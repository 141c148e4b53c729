#include "storage/side_files/column_drop_journal.h"

namespace quorvane {

std::optional<std::vector<size_t>> ColumnDropJournal::positions(uint64_t first, uint64_t end) const {
  if (end - first > ring_.size()) return std::nullopt;
  std::vector<size_t> found;
  for (uint64_t drop = first; drop < end; ++drop) found.push_back(ring_[drop % ring_.size()]);
  return begun_ - first <= ring_.size() ? std::optional(found) : std::nullopt;
}

void ColumnDropJournal::begin(std::span<const size_t> positions, size_t columns_before) {
  columns_before_ = columns_before;
  begun_ = finished_ + positions.size();
  for (uint64_t drop = finished_; size_t position : positions) ring_[drop++ % ring_.size()] = position;
}

void ColumnDropJournal::settle(size_t columns) {
  const Progress now = progress();
  if (now.begun != now.finished) begun_ = finished_ = now.drops_in(columns);
}

}  // namespace quorvane
