// Tells which sources of a SELECT an expression reads, directly or through computed slots.
#pragma once

#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "query/binder/bound_select.h"

namespace quorvane {

/// Positions in the list of sources, ascending and each once.
using SourceSet = std::vector<size_t>;

/// The slot table must outlive the map.
class SourceMap {
 public:
  SourceMap(const std::vector<BoundSource>&, const SlotTable&);

  /// Takes the columns of each source.
  SourceMap(std::span<const Slots>, const SlotTable&);

  /// Returns the source that has the slot as a column.
  std::optional<size_t> source_of(Slot) const;

  /// Returns the slots and all that they are computed from, down to the columns of the sources.
  Slots reach(Slots) const;

  SourceSet sources_read(Slots) const;
  SourceSet sources_read(const BoundExpr& expr) const { return sources_read(columns_read(expr)); }

  /// If the condition is an equality between `source` alone and other sources, which makes it a join key, returns the
  /// operand of the others and then that of `source`.
  std::optional<std::pair<BoundPtr, BoundPtr>> key_operands(const BoundExpr& condition, size_t source) const;

 private:
  const SlotTable& slots_;
  std::vector<std::pair<Slot, size_t>> sources_;  // Sorted.
};

}  // namespace quorvane
