// Reads the live rows of segments, with their patches applied, for copying into another segment. The copy is lossless,
// so quantized vectors stay codes.
#pragma once

#include <span>
#include <vector>

#include "base/call_context.h"
#include "base/file.h"
#include "storage/snapshot/schema_change.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

class BlobStore;

/// Where large blobs are stored when rows are copied with blob descriptors instead of blob values.
struct BlobDestination {
  const BlobStore& store;
  Sync sync;
};

/// Returns `_id` and the columns of the schema, for the live rows of all views in order. Text may come in any encoding.
/// Blobs come as their values or, given a destination, as descriptors.
BatchPtr live_rows(std::span<const SegmentView>, const TableSchema&, CallContext&, const BlobDestination* = nullptr);

/// The same, with the columns that a schema change derives from those of the views.
BatchPtr live_rows(std::span<const SegmentView>, const SchemaChange&, CallContext&, const BlobDestination* = nullptr);

/// Returns one column of the live rows of a view, in the type that it is read in.
ArrayPtr live_values(const SegmentView&, int column, const TableSchema&, CallContext&);

RowIds live_ids(const SegmentView&, CallContext&);

/// Returns the columns as a batch with the schema's names, as `ChangeSet::inserts` needs it.
BatchPtr rows_of_table(const TableSchema&, int64_t rows, std::vector<ArrayPtr> columns);

/// Returns the batch that segments and table files are made of: the ids, then the columns.
BatchPtr rows_with_ids(std::span<const RowId>, std::vector<ArrayPtr> columns);

}  // namespace quorvane
