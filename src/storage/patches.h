// The staged cells of one segment: new values for rows that are stored with old ones. Patches never change; adding
// cells gives new Patches that share all that came before, so it costs the cells added. Any thread may read them.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "base/arrow.h"
#include "data/value.h"

namespace quorvane {

/// Holds new values for some rows of one column. Some of the rows may have been deleted since.
struct StagedCells {
  std::vector<uint32_t> rows;  // They ascend and don't repeat.
  ArrayPtr values;             // They have the column's plain Arrow type, one for each row.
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

 private:
  struct ColumnLayers;

  std::vector<std::shared_ptr<const ColumnLayers>> columns_;
};

}  // namespace quorvane
