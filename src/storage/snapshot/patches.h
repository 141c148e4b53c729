// The patches of one segment: updated values that override the stored ones until compaction. This is a persistent data
// structure: adding cells returns new Patches that share all earlier layers, so it costs only the cells added. Any
// thread may read them.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "data/value.h"

namespace quorvane {

/// New values for some rows of one column. Some of the rows may have been deleted since.
struct ColumnPatch {
  std::vector<uint32_t> rows;  // Strictly ascending.
  ArrayPtr values;             // One for each row, in the column's plain Arrow type.
  ArrayPtr codes = nullptr;    // For quantized vectors, the stored form that `values` shows decoded.
};

class Patches;
using PatchesPtr = std::shared_ptr<const Patches>;

class Patches {
 public:
  /// Returns `earlier`, which may be null, with the cells as its newest layer.
  static PatchesPtr add(const PatchesPtr& earlier, int column, ColumnPatch, CallContext&);

  bool touches(int column) const;

  /// Returns all patched cells of a column, or null if it has none. The first call for a column may have to merge
  /// layers.
  const ColumnPatch* cells(int column) const;

  /// Returns one patched cell, without merging layers.
  std::optional<Value> cell(int column, uint32_t row) const;

  /// Returns, in any order, the rows whose patches may differ in `other`, which may be null.
  std::vector<uint32_t> rows_not_shared_with(const Patches* other) const;

  /// Counts the patched cells. A cell that was patched twice may count twice.
  uint64_t size() const { return size_; }

 private:
  struct ColumnLayers;

  std::vector<std::shared_ptr<const ColumnLayers>> columns_;
  uint64_t size_ = 0;
};

}  // namespace quorvane
