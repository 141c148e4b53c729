// Locates many ids in a row. Neighbouring ids mostly lie in one segment whose ids have no gaps, where a subtraction
// finds them.
#pragma once

#include <optional>

#include "storage/format/segment.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

/// Borrows the snapshot, which must not change meanwhile.
class RowFinder {
 public:
  explicit RowFinder(const Snapshot& table) : table_(table) {}

  /// Returns the same as `Snapshot::locate`.
  std::optional<RowPlace> locate(RowId id) {
    uint64_t row = number_of(id) - first_id_;
    if (row >= rows_ || (deleted_ && get_bit(deleted_, row))) [[unlikely]] {
      std::optional<RowPlace> place = table_.locate(id);
      if (!place) return std::nullopt;
      move_to(place->segment);
      row = place->row;
    }
    return RowPlace{segment_, static_cast<uint32_t>(row)};
  }

 private:
  void move_to(uint32_t number) {
    const Segment& segment = *table_.segments[number].segment;
    segment_ = number;
    deleted_ = table_.segments[number].deleted();
    first_id_ = number_of(segment.id(0));
    rows_ = segment.has_consecutive_ids() ? segment.rows() : 0;
  }

  const Snapshot& table_;
  uint32_t segment_ = 0;
  const uint64_t* deleted_ = nullptr;
  uint64_t first_id_ = 0;
  uint64_t rows_ = 0;  // 0 if the segment's ids are not consecutive.
};

}  // namespace quorvane
