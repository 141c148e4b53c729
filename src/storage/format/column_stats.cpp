#include "storage/format/column_stats.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "base/bits.h"
#include "base/bytes.h"
#include "base/error.h"

namespace quorvane {
namespace {

constexpr std::string_view kMagic = "VRELSTAT";

/// Adds the values that aren't NULL to `sum` and returns their number.
template <class T, class Sum>
uint64_t add_up(const Chunk& chunk, Sum& sum) {
  T values[1024];
  uint64_t nulls[1024 / 64];
  uint64_t count = chunk.rows();
  for (int64_t first = 0; first < chunk.rows(); first += 1024) {
    RowSelection rows{first, std::min<int64_t>(1024, chunk.rows() - first)};
    chunk.read(rows, values);
    chunk.read_nulls(rows, nulls);
    for_each_set_bit(nulls, rows.count, [&](size_t i) { values[i] = 0; });
    count -= count_bits(nulls, rows.count);
    sum = std::accumulate(values, values + rows.count, sum);
  }
  return count;
}

constexpr double kInfinity = std::numeric_limits<double>::infinity();

}  // namespace

ColumnStatsAccumulator::ColumnStatsAccumulator(const Column& column)
    : stats_{column.name, 0, 0, kInfinity, -kInfinity, !is_float(column.type)},
      is_numeric_(has_zone_map(column.type) && !is_text(column.type) && column.type != ColumnType::null) {}

void ColumnStatsAccumulator::add(const ArrayPtr& values) {
  if (!is_numeric_) return;
  const Chunk chunk(values);
  const std::optional<ZoneMap> zone = compute_zone_map(chunk);
  if (!zone) return;
  stats_.min = std::min(stats_.min, zone->is_float ? zone->float_min() : static_cast<double>(zone->min));
  stats_.max = std::max(stats_.max, zone->is_float ? zone->float_max() : static_cast<double>(zone->max));
  stats_.count += zone->is_float ? add_up<double>(chunk, stats_.sum) : add_up<int64_t>(chunk, integer_sum_);
  if (!zone->is_float) stats_.sum = static_cast<double>(static_cast<int64_t>(integer_sum_));
}

Path column_stats_path(const Path& table) { return concat(table.native(), ".stats"); }

void write_column_stats_file(const TableImage& image, std::span<const ColumnStatsAccumulator> columns) {
  ByteWriter out;
  out.bytes(kMagic);
  out.write<uint32_t>(0);
  uint32_t count = 0;
  for (const ColumnStatsAccumulator& column : columns) {
    const NumericColumnStats& stats = column.stats();
    if (stats.count == 0) continue;
    out.sized_bytes<uint16_t>(stats.name);
    out.write<uint64_t>(stats.count);
    for (double number : {stats.sum, stats.min, stats.max}) out.write<double>(number);
    out.write<uint8_t>(stats.is_integer);
    out.patch<uint32_t>(kMagic.size(), ++count);
  }
  out.write<uint64_t>(image.header.footer_offset);
  out.write<uint64_t>(image.stamp.inode);
  if (count > 0) replace_file(column_stats_path(image.path), out.view(), Sync::no);
}

std::vector<NumericColumnStats> read_column_stats_file(const TableImage& image) try {
  const std::string bytes = read_file(column_stats_path(image.path)).value_or("");
  ByteReader in(bytes, "Truncated statistics");
  if (in.bytes(kMagic.size()) != kMagic) return {};
  std::vector<NumericColumnStats> entries;
  for (uint32_t count = in.read<uint32_t>(); count > 0; --count) {
    const std::string_view name = in.sized_bytes<uint16_t>();
    if (!is_utf8(name)) return {};
    entries.push_back({std::string(name), in.read<uint64_t>(), in.read<double>(), in.read<double>(), in.read<double>(),
                       in.read<uint8_t>() == 1});
  }
  if (in.read<uint64_t>() != image.header.footer_offset || in.read<uint64_t>() != image.stamp.inode) return {};
  return entries;
} catch (const Error&) {
  return {};
}

}  // namespace quorvane
