// Rows on their way from one operator to the next.
//
// A stream is cut into pieces, usually one for each segment of the table that it starts from.
// Nothing is computed until a consumer asks for a piece, and any lane may ask for any piece, so a
// chain of scan, filter, join probe and projection runs piece by piece and holds only what its
// consumer keeps. The order of rows is that of the pieces, then of the batches within a piece.
//
// Operators know columns by position and nothing of SQL: whoever builds the chain evaluates keys and
// arguments into columns first.
#pragma once

#include <functional>

#include "base/arrow.h"
#include "base/function_ref.h"

namespace quorvane {

/// Takes the next batch of a piece and returns whether more are wanted.
using Emit = FunctionRef<bool(const BatchPtr&)>;

struct Stream {
  /// Gives the plain types. In a batch, a text column may be encoded in any way that TextColumn
  /// reads, differently from batch to batch.
  ArrowSchemaPtr schema;
  size_t pieces = 0;
  /// Emits the batches of one piece: none, one or many. Runs in a pool task.
  std::function<void(size_t piece, Emit)> produce;
};

}  // namespace quorvane
