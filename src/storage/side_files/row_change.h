// One change to one row, as the side files record it: columns are named, and values are not coerced yet.
#pragma once

#include <string_view>
#include <vector>

#include "data/row_id.h"
#include "data/value.h"

namespace quorvane {

struct NamedCell {
  std::string_view column;  // Points into the bytes that were read.
  Value value;
};

struct RowChange {
  enum class Kind { insert, update, remove };

  Kind kind;
  RowId id;
  std::vector<NamedCell> cells = {};
};

}  // namespace quorvane
