// The two ends of a chain of operators: a batch becomes a stream, a stream becomes a batch.
#pragma once

#include <vector>

#include "base/call_context.h"
#include "data/row_selection.h"
#include "query/operators/stream.h"

namespace quorvane {

/// Cuts a batch into pieces of at most kMorselRows rows, without copying.
Stream stream_of(BatchPtr);

/// Makes each batch a piece.
Stream stream_of(const ArrowSchemaPtr&, std::vector<BatchPtr>);

/// Runs the stream and returns its batches in order, as they were emitted, without the first
/// `offset` rows and without those behind the next `limit`. Under a limit, pieces run in waves of
/// 1, 2, 4, … until there are enough rows.
std::vector<BatchPtr> collect_batches(const Stream&, CallContext&, uint64_t offset = 0, uint64_t limit = kNoLimit);

/// Returns the same rows as one batch. It holds no dictionary; text and bytes take their Large
/// forms from 2 GiB on.
BatchPtr collect(const Stream&, CallContext&, uint64_t offset = 0, uint64_t limit = kNoLimit);

}  // namespace quorvane
