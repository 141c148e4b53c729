// The columns of one segment as a snapshot sees them: the stored values with the patches applied.
//
// Columns are positions in the table's schema, or kIdColumn. Rows are the segment's stored rows; leaving out
// the deleted ones is up to the caller.
#pragma once

#include <span>
#include <utility>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "data/row_selection.h"
#include "storage/format/encoding/columns_to_arrow.h"
#include "storage/format/segment.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

/// Returns the type in which a column is read.
TypePtr type_of_column(const TableSchema&, int column);

/// Returns the fields of the columns. `_id` is the only one that is not nullable.
ArrowSchemaPtr schema_of_columns(const TableSchema&, std::span<const int> columns);

/// Calls visit(i, cell) wherever the i-th of the rows has a patch, whose number is `cell`, in ascending order.
void for_each_patch(const ColumnPatch&, const RowSelection&, FunctionRef<void(int64_t i, uint32_t cell)> visit);

/// Returns the stored values of the rows, with the patches applied. Both have the same type.
ArrayPtr with_patches(const ArrayPtr& stored, const RowSelection&, const ColumnPatch&, CallContext&);

/// Opens the chunks of a segment for one thread. While it lives, a compressed group stays decompressed.
class SegmentReader {
 public:
  SegmentReader(const TableSchema& schema, const SegmentView& view, CallContext& context,
                ReadPattern pattern = ReadPattern::scan)
      : schema_(schema), view_(view), context_(context), pattern_(pattern) {}

  const SegmentView& view() const { return view_; }

  /// Returns what is stored, without the patches.
  ChunkPtr chunk(int column);

  /// Returns one value for each row. Text may come as a dictionary, which is the same each time.
  ArrayPtr values(int column, const RowSelection&);

  /// Does the same without the patches.
  ArrayPtr stored_values(int column, const RowSelection&);

  /// Returns the values for `columns_to_arrow`, still encoded unless some are patched.
  ChunkRows encoded_values(int column, const RowSelection&);

 private:
  const TableSchema& schema_;
  const SegmentView& view_;
  CallContext& context_;
  ReadPattern pattern_;
  std::vector<ChunkPtr> chunks_;  // The chunks opened so far, with `_id` first.
};

}  // namespace quorvane
