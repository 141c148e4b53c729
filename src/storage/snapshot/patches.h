// The staged cells of one segment: new values for rows that are stored with old ones. Patches never change; adding
// cells gives new Patches that share all that came before, so it costs the cells added. Any thread may read them.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/arrow.h"
#include "data/value.h"

namespace quorvane {

/// Holds new values for some rows of one column. Some of the rows may have been deleted since.
struct StagedCells {
  std::vector<uint32_t> rows;  // They ascend and don't repeat.
  ArrayPtr values;             // They have the column's plain Arrow type, one for each row.
  ArrayPtr codes = nullptr;    // Holds the stored form of quantized vectors, which `values` shows decoded.
};

class Patches;
using PatchesPtr = std::shared_ptr<const Patches>;

class Patches {
 public:
  /// Returns `earlier`, which may be null, with the cells laid over it.
  static PatchesPtr add(const PatchesPtr& earlier, int column, StagedCells);

  bool touches(int column) const;

  /// Returns all staged cells of a column, or null if it has none. The first call for a column may have to merge them.
  const StagedCells* cells(int column) const;

  /// Returns one staged cell, and merges nothing.
  std::optional<Value> cell(int column, uint32_t row) const;

  /// Returns the rows that may have other staged cells in `other`, which may be null, in any order.
  std::vector<uint32_t> rows_not_shared_with(const Patches* other) const;

  /// Counts the staged cells; one that was staged again may count twice.
  uint64_t size() const { return size_; }

 private:
  struct ColumnLayers;

  std::vector<std::shared_ptr<const ColumnLayers>> columns_;
  uint64_t size_ = 0;
};

}  // namespace quorvane
