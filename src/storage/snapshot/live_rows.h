// The live rows of segments, with their staged cells, in the form in which they go into another segment: nothing is
// lost on the way, so quantized vectors stay codes.
#pragma once

#include <span>
#include <vector>

#include "base/call_context.h"
#include "base/file.h"
#include "storage/snapshot/schema_change.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

class BlobStore;

/// Says where blobs go that are to be copied as descriptors.
struct BlobDestination {
  const BlobStore& store;
  Sync sync;
};

/// Returns `_id` and the columns of the schema, for the live rows of all views in order. Text may come in any encoding.
/// Blobs come as their values or, given a destination, as descriptors.
BatchPtr live_rows(std::span<const SegmentView>, const TableSchema&, CallContext&, const BlobDestination* = nullptr);

/// Does the same for the columns that a change makes of those of the views.
BatchPtr live_rows(std::span<const SegmentView>, const SchemaChange&, CallContext&, const BlobDestination* = nullptr);

/// Returns one column of the live rows of a view, in the type that it is read in.
ArrayPtr live_values(const SegmentView&, int column, const TableSchema&, CallContext&);

RowIds live_ids(const SegmentView&);

/// Returns the columns under the names that they have in the schema, as a change inserts them.
BatchPtr rows_of_table(const TableSchema&, int64_t rows, std::vector<ArrayPtr> columns);

/// Returns the batch that segments and table files are made of: the ids, then the columns.
BatchPtr rows_with_ids(std::span<const RowId>, std::vector<ArrayPtr> columns);

}  // namespace quorvane
