// Incremental duplicate elimination, batch by batch. Rows are equal as group keys are.
#pragma once

#include "base/call_context.h"
#include "query/operators/aggregate/group_table.h"

namespace quorvane {

/// One thread uses it at a time.
class SeenRows {
 public:
  explicit SeenRows(const arrow::Schema&);
  SeenRows(const SeenRows&) = delete;

  /// Returns, in their order, the rows that neither an earlier batch nor an earlier row of this one had.
  BatchPtr keep_new(const BatchPtr&, CallContext&);

 private:
  KeyLayout layout_;
  GroupTable table_{layout_};
};

}  // namespace quorvane
