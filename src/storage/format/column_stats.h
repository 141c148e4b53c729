// Count, sum and bounds of the numeric columns of a table file, in "{table file}.stats":
//
//   "VRELSTAT", u32 count
//   for each column:  u16 length and name, u64 values, f64 sum, f64 min, f64 max, u8 1 if they are integers
//   u64 footer offset and u64 inode of the table file that all this is about
//
// They describe the row groups, not the changes that lie in files beside them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "base/arrow.h"
#include "base/file.h"
#include "storage/format/table_image.h"

namespace quorvane {

/// The statistics of one column, without its NULLs. NaN enters the sum but not the bounds; an integer sum wraps around.
struct NumericColumnStats {
  std::string name;
  uint64_t count = 0;
  double sum = 0;
  double min = 0;
  double max = 0;
  bool is_integer = false;
};

/// Accumulates the statistics of one column, array by array in the order of its rows.
class ColumnStatsAccumulator {
 public:
  explicit ColumnStatsAccumulator(const Column&);

  /// Ignores a column that isn't numeric.
  void add(const ArrayPtr& values);
  const NumericColumnStats& stats() const { return stats_; }

 private:
  NumericColumnStats stats_;
  bool is_numeric_;
  uint64_t integer_sum_ = 0;
};

Path column_stats_path(const Path& table);

/// Writes an entry for each column that has a value, and no file if none has.
void write_column_stats_file(const TableImage&, std::span<const ColumnStatsAccumulator>);

/// Returns no entries if the file is missing, damaged, or about another state of the table.
std::vector<NumericColumnStats> read_column_stats_file(const TableImage&);

}  // namespace quorvane
