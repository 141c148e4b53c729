// Count, sum and bounds of the numeric columns of a table file, in "{table file}.stats":
//
//   "VRELSTAT", u32 count
//   for each column:  u16 length and name, u64 values, f64 sum, f64 min, f64 max, u8 1 if they are integers
//   u64 footer offset and u64 inode of the table file that all this is about
//
// They describe the row groups, not the changes that lie in files beside them.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/file.h"
#include "compute/aggregate_rules.h"
#include "storage/format/table_image.h"

namespace quorvane {

/// Tells whether the type is one of numbers, dates or timestamps.
bool has_column_stats(ColumnType);

/// The Tally of one column as the file holds it: an integer sum has wrapped around, and all is rounded to doubles.
struct NumericColumnStats {
  static NumericColumnStats of(const Column&, const Tally&);

  /// Returns the tally, unless wrapping or rounding may have changed it or it doesn't suit the type.
  std::optional<Tally> exact_tally(ColumnType) const;

  std::string name;
  uint64_t count = 0;
  double sum = 0;
  double min = 0;
  double max = 0;
  bool is_integer = false;
};

Path column_stats_path(const Path& table);

/// Replaces the file by one with the entries that have values, in the order of the columns. It writes nothing if there
/// is no such entry or the table's file has been replaced. It needs no lock, and ignores a failure.
void write_column_stats_file(const TableImage&, std::span<const NumericColumnStats>);

/// Returns no entries if the file is missing, damaged, or about another state of the table.
std::vector<NumericColumnStats> read_column_stats_file(const TableImage&);

}  // namespace quorvane
