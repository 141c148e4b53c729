// The two ways to write a table file: `publish` changes it in place, `write_table` makes a new one. However either
// ends, by an error or by a kill, the file has its old rows or its new ones. The caller holds the table's lock.
//
// Rows come as batches: `_id` first, then the columns of the schema, by position. Each has the type that it is read in
// (text in any encoding, vectors of the column's dimension) or its `stored_type`; one that is all NULL may have any
// type, and missing last ones are NULL. The writers sort a batch whose ids don't ascend, cut it into groups, quantize
// its vectors and move its large blobs to the blob store. They also decide whether a text column is String or
// StringDict, whatever the schema says.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/arrow.h"
#include "base/file.h"
#include "base/function_ref.h"
#include "storage/format/table_image.h"

namespace quorvane {

/// Appends rows, or replaces a group by any number of rows.
struct GroupEdit {
  std::optional<size_t> replaces;  // A position among the groups of the image that the change starts from.
  BatchPtr rows;                   // May be null.
};

/// Replaces a group by one with other values in some columns. The bytes of the rest are copied as they are.
struct ColumnEdit {
  size_t group;
  std::vector<int> columns;  // In ascending order.
  BatchPtr rows;             // `_id` and just these columns, for all rows of the group.
};

/// Tells whether a ColumnEdit can give these columns of a group new values, which take so many bytes more at most.
bool can_edit_columns(const TableImage&, size_t group, std::span<const int> columns, uint64_t added_bytes);

struct FileChange {
  std::vector<GroupEdit> groups = {};
  /// Replaces the schema if given. Columns may be renamed, constrained, or added at the end.
  SchemaPtr schema = nullptr;
  /// Replaces the header's flags if given. If nothing else is, only the header is written.
  std::optional<uint32_t> flags = {};
};

/// Writes groups and a footer behind all that the file holds, then the header. `now` is the file's present state.
/// Sync::yes syncs blobs, groups and footer before the header is written; syncing the header is left to the caller.
ImagePtr publish(const ImagePtr& now, const FileChange&, Sync, CallContext&);

/// Does the same for a change too large to hold in memory: its groups are written as they come, and no reader sees them
/// before `publish`. If that is never called, they remain as dead bytes. After an error the object is unusable.
class StreamingChange {
 public:
  StreamingChange(ImagePtr now, Sync, CallContext&);
  ~StreamingChange();

  void add(const FileChange&);
  /// Calls `edit` for each number below `count`, in parallel.
  void edit_columns(size_t count, FunctionRef<ColumnEdit(size_t)> edit);
  /// Ends the change except for its header, so that `publish` needs no more space on the disk.
  void write_footer();
  ImagePtr publish();

  /// Returns the table as it would be, and writes neither footer nor header: its footer offset is 0. The writer can
  /// read it, and go on with this change or start another from it.
  ImagePtr unpublished();

 private:
  class State;
  std::unique_ptr<State> state_;
};

/// Returns the next batch, or null at the end.
using BatchSource = std::function<BatchPtr()>;

struct WriteOptions {
  uint32_t flags = 0;
  /// The creation time of a table that is rewritten; a new table takes the current time.
  std::optional<uint64_t> created_secs = {};
  /// Fails with the kind already_exists rather than replace a file.
  bool exclusive = false;
  /// Syncs the new file before it takes its name, and the directory after.
  Sync sync = Sync::no;
};

/// Writes a whole table beside `path`, holding about one group for each worker, and then gives it that name.
/// Without a source the table is empty.
ImagePtr write_table(const Path&, const TableSchema&, const BatchSource&, const WriteOptions&, CallContext&);

}  // namespace quorvane
