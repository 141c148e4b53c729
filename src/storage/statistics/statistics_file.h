// The file "{table file}.cbo_stats", in which ANALYZE leaves what it found. Numbers are little-endian; a text or a list
// is a u64 count and its elements; an optional value is the byte 0, or 1 and the value.
//
//   u32 1, u64 0, u64 0, u64 rows
//   list of columns:  text name, u64 distinct values, u64 NULLs, text lowest, text highest,
//                     optional f64 lowest, optional f64 highest,
//                     list of buckets (f64 lower, f64 upper, u64 rows),
//                     list of the most common values (text, u64 rows)
//   u64 millisecond of collection, u64 size of the table's files
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quorvane {

struct HistogramBucket {
  double lower, upper;
  uint64_t count;
};

struct ColumnStats {
  uint64_t ndv = 0;  // The number of distinct values, exact or estimated from a sample.
  uint64_t null_count = 0;
  std::string min_value, max_value;  // Compared as text, so 10 comes before 9.
  std::optional<double> min_numeric, max_numeric;
  std::vector<HistogramBucket> histogram;
  std::vector<std::pair<std::string, uint64_t>> most_common;
};

struct TableStats {
  uint64_t row_count = 0;
  std::map<std::string, ColumnStats> columns;
  uint64_t collected_at = 0;  // Milliseconds since 1970.
  uint64_t data_size = 0;     // 0 if unknown.
};

std::string serialize_table_stats(const TableStats&);

/// Returns nothing for damaged bytes and for another version.
std::optional<TableStats> parse_table_stats(std::string_view);

}  // namespace quorvane
