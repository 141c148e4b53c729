// A Parquet file that is open for reading: its row groups, their statistics, and their columns as Arrow decodes them.
#pragma once

#include <optional>

#include "data/value.h"
#include "files/input/input_file.h"
#include "files/parquet/parquet_library.h"
#include "files/parquet/parquet_table.h"

namespace quorvane {

/// It is thread-safe.
class ParquetSource {
 public:
  ParquetSource(const std::string& path, ParquetMessages);

  const std::string& path() const { return path_; }
  const arrow::Schema& schema() const { return *schema_; }
  size_t groups() const { return first_rows_.size() - 1; }
  /// Counts the rows before a group; `groups()` gives all rows.
  int64_t first_row(size_t group) const { return first_rows_[group]; }

  /// See ParquetFile::select_paths.
  std::vector<int> select_paths(const std::vector<std::string>& paths) { return file_->select_paths(paths); }

  /// Returns the minimum and maximum of the values that aren't NaN. Only those of numbers and dates are trusted.
  std::optional<std::pair<Value, Value>> bounds(size_t group, int field) const;

  /// Converts the values of the i-th field, whose first has this number within the file.
  using Convert = FunctionRef<ArrayPtr(size_t i, const ArrayPtr&, int64_t first_row)>;
  /// Takes one array for each field, all of one length, and returns whether more are wanted.
  using Visit = FunctionRef<bool(std::vector<ArrayPtr>)>;

  /// Decodes and converts at least one field of a row group, batch by batch and the fields in parallel.
  void read(size_t group, const std::vector<int>& fields, int64_t batch_rows, Convert, Visit, CallContext&) const;

 private:
  std::string path_;
  ParquetMessages messages_;
  std::unique_ptr<ParquetFile> file_;
  ArrowSchemaPtr schema_;
  std::vector<int64_t> first_rows_{0};
};

}  // namespace quorvane
