// A data file seen as a table: a schema, and morsels that any worker can read into Arrow batches.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "base/error.h"
#include "base/function_ref.h"
#include "storage/scan/filter.h"

namespace quorvane {

/// Limits what a file can make the binder and the readers do for each row.
inline constexpr size_t kMostFileColumns = 65'535;

/// What one pass over a file reads.
struct FileScan {
  std::vector<int> columns = {};
  /// The caller drops the rows that fail this filter, so a reader may leave them out.
  Filter hint = {};
  /// The text columns of a CSV file in which an empty field is NULL instead of ''.
  std::vector<int> empty_is_null = {};
};

/// Thrown by a scan that meets a value which doesn't fit the types that were inferred from the first rows.
class TypeMismatch : public Error {
 public:
  /// Users see the message only if the types were exact, and the file has changed since.
  explicit TypeMismatch(std::string_view path)
      : Error{ErrorKind::invalid_data, "File '", path, "' changed while it was read"} {}
};

class FileTable {
 public:
  /// Takes the next batch and returns whether more are wanted.
  using Emit = FunctionRef<bool(const BatchPtr&)>;
  /// Emits the batches of one morsel. Any thread may call it, for any morsel, any number of times.
  using MorselReader = std::function<void(size_t morsel, Emit)>;

  virtual ~FileTable() = default;

  /// The types are those that tables have. In a batch, text may come as a dictionary.
  const ArrowSchemaPtr& schema() const { return schema_; }
  virtual size_t morsels() const = 0;

  /// Starts a pass over the file. The table and the context must outlive the reader.
  virtual MorselReader scan(FileScan, CallContext&) const = 0;

  /// Returns false if the types were inferred from the first rows, and some scan has not confirmed them for all.
  virtual bool has_verified_types() const { return true; }

  /// Examines the whole file unless the types are exact already, and tells whether the schema has changed. No scan may
  /// be running, and earlier ones must not be resumed.
  virtual bool make_types_exact(CallContext&) { return false; }

 protected:
  ArrowSchemaPtr schema_of(const std::vector<int>& columns) const;

  ArrowSchemaPtr schema_;
};

using FileTablePtr = std::shared_ptr<FileTable>;

/// Counts rows of a file without building columns.
using RowCounter = std::function<uint64_t(CallContext&)>;

/// Returns a table of one row and one Int64 column, which holds what the counter finds when the table is read.
FileTablePtr count_as_table(RowCounter);

[[noreturn]] void refuse_too_many_columns(std::string_view path);
[[noreturn]] void refuse_invalid_utf8(std::string_view path, uint64_t row, std::string_view column);

}  // namespace quorvane
