// Rows on their way from one operator to the next, in morsel-driven pipelines.
//
// A stream is cut into morsels, usually one for each segment of the table that it starts from. Nothing is computed
// until a consumer asks for a morsel, and any worker may ask for any morsel, so a pipeline of scan, filter, join probe
// and projection holds only what its consumer keeps. Rows are ordered by morsel, then by batch within a morsel.
//
// Operators know columns by position and nothing of SQL: the builder of a pipeline evaluates keys and arguments into
// columns first.
#pragma once

#include <functional>

#include "base/arrow.h"
#include "base/function_ref.h"

namespace quorvane {

/// Takes the next batch of a morsel and returns whether more are wanted.
using Emit = FunctionRef<bool(const BatchPtr&)>;

struct Stream {
  /// The plain types. In a batch, a text column may have any encoding that TextColumn reads, and a different one in the
  /// next batch.
  ArrowSchemaPtr schema;
  size_t morsels = 0;
  /// Emits the batches of one morsel: none, one or many. Runs in a pool task.
  std::function<void(size_t morsel, Emit)> produce;
};

}  // namespace quorvane
