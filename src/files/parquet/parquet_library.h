// The interface of libquorvane_parquet.so, which holds all code that calls Apache Parquet.
//
// The libparquet of the pyarrow wheel exports its own copies of simdjson and OpenSSL. Linked into `_core`, they would
// get mixed with the system's. So it is linked only into that small library, which is loaded on first use with a symbol
// scope of its own. `_core` exports nothing, so only Arrow's types cross this interface, and no exceptions.
#pragma once

#include <arrow/io/interfaces.h>
#include <arrow/result.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/arrow.h"
#include "base/function_ref.h"

namespace quorvane {

/// Decodes one column of one row group. Different columns may be read by different threads at the same time.
class ParquetColumn {
 public:
  virtual ~ParquetColumn() = default;

  /// Returns the next values, validated but for their UTF-8, or null at the end. Text may come as a dictionary.
  virtual arrow::Result<ArrayPtr> next() = 0;
};

/// An open Parquet file. It is thread-safe.
class ParquetFile {
 public:
  struct Bounds {
    std::shared_ptr<arrow::Scalar> min, max;
  };

  virtual ~ParquetFile() = default;

  virtual ArrowSchemaPtr schema() const = 0;
  /// Returns the rows of each row group, as the footer claims them.
  virtual const std::vector<int64_t>& group_rows() const = 0;

  /// Restricts nested fields to the leaves below these dotted paths, and returns the fields that have such a leaf.
  virtual std::vector<int> select_paths(const std::vector<std::string>&) = 0;

  /// Returns the statistics of a field that isn't nested, or nulls.
  virtual Bounds bounds(int group, int field) const = 0;

  using Columns = std::vector<std::unique_ptr<ParquetColumn>>;
  virtual arrow::Result<Columns> open_columns(int group, const std::vector<int>& fields, int64_t batch_rows) const = 0;
};

class ParquetWriter {
 public:
  virtual ~ParquetWriter() = default;

  virtual arrow::Status write_row_group(const arrow::RecordBatch&) = 0;
  virtual arrow::Status close() = 0;
};

class ParquetLibrary {
 public:
  /// Runs tasks 0 … count - 1, in parallel if it likes.
  using ParallelFor = std::function<void(size_t count, FunctionRef<void(size_t)> task)>;

  virtual arrow::Result<std::unique_ptr<ParquetFile>> open(std::shared_ptr<arrow::io::RandomAccessFile>) const = 0;
  virtual arrow::Result<std::unique_ptr<ParquetWriter>> create(std::shared_ptr<arrow::io::OutputStream>,
                                                               const arrow::Schema&, ParallelFor) const = 0;
};

/// Loads the library from the folder of this module, or throws.
const ParquetLibrary& parquet_library();

}  // namespace quorvane

/// The only symbol that the library exports.
extern "C" __attribute__((visibility("default"))) const quorvane::ParquetLibrary* quorvane_parquet_library();
