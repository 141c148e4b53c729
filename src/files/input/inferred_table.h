// Type inference for the formats that don't state their types: CSV and JSON.
//
// Inference is optimistic. Types are first taken from a sample of leading rows, and scans verify them as they parse. If
// a value doesn't fit, the whole file is examined and the caller starts again. The types of a whole file are cached for
// as long as its stamp stays the same. Either way, a caller ends up with the same types.
#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "files/input/file_request.h"
#include "files/input/file_table.h"
#include "files/input/input_file.h"

namespace quorvane {

inline constexpr size_t kSampleRows = 100;

/// The kinds of values that were seen in a column, as a set of bits.
struct SeenValues {
  enum Kind : uint8_t { none = 0, boolean = 1, integer = 2, huge_integer = 4, floating = 8, text = 16 };

  uint8_t kinds = none;

  void add(uint8_t more) { kinds |= more; }

  /// Returns the narrowest type that holds all of them: integers widen to floats, and any other mix is text. An integer
  /// beyond 64 bits keeps its digits as text unless there are floats beside it.
  ColumnType type(ColumnType without_values) const;

  /// Tells whether the type is text now, but might be a float after further values.
  bool may_become_float() const { return (kinds | integer) == (integer | huge_integer); }
};

struct InferredColumn {
  std::string name;
  SeenValues seen = {};
};

using InferredColumns = std::vector<InferredColumn>;

class InferredTable : public FileTable {
 public:
  MorselReader scan(FileScan, CallContext&) const final;
  bool has_verified_types() const final { return is_exact_ || unverified_morsels_ == 0; }
  bool make_types_exact(CallContext&) final;

 protected:
  InferredTable(FileRequest, InputFile, ColumnType without_values);

  /// Sets the schema from the sample. A subclass calls it at the end of its constructor.
  void start_from_sample(InferredColumns, bool is_whole_file, CallContext&);

  /// Returns null if the morsel has no rows. Throws TypeMismatch if a value doesn't fit.
  virtual BatchPtr read(size_t morsel, const FileScan&, CallContext&) const = 0;

  /// Returns the sample's columns with the values of all rows added, and further columns after them.
  virtual InferredColumns examine_all(CallContext&) const = 0;

  const InferredColumns& columns() const { return columns_; }
  ColumnType inferred_type(size_t column) const { return columns_[column].seen.type(without_values_); }

  const FileRequest request_;
  InputFile file_;

 private:
  void set_columns(InferredColumns);
  std::string cache_key() const;

  const ColumnType without_values_;
  InferredColumns columns_;
  bool is_exact_ = false;
  mutable std::atomic<uint64_t> unverified_morsels_ = 0;  // Summed over all scans.
};

}  // namespace quorvane
