// The source and the sink of a pipeline: a batch becomes a stream, a stream becomes a batch.
#pragma once

#include <vector>

#include "base/call_context.h"
#include "data/row_selection.h"
#include "query/operators/stream.h"

namespace quorvane {

/// Cuts a batch into morsels of at most kMorselRows rows, without copying. Few rows make small morsels, so that they
/// keep all workers busy.
Stream stream_of(BatchPtr);

/// Makes each batch a morsel.
Stream stream_of(const ArrowSchemaPtr&, std::vector<BatchPtr>);

/// Runs the stream and returns its batches in order, with OFFSET and LIMIT applied. Under a limit, morsels run in
/// rounds of 1, 2, 4, … until there are enough rows.
std::vector<BatchPtr> collect_batches(const Stream&, CallContext&, uint64_t offset = 0, uint64_t limit = kNoLimit);

/// Returns the same rows as one batch. It holds no dictionary; text and bytes take their Large
/// forms from 2 GiB on.
BatchPtr collect(const Stream&, CallContext&, uint64_t offset = 0, uint64_t limit = kNoLimit);

/// Hands the batches to `consume` in order, under the stream's schema and without dictionaries, until it returns false.
/// It is called on this thread, between rounds of morsels that hold a few megabytes, so it may block for long.
void drain(const Stream&, Emit consume, CallContext&);

}  // namespace quorvane
