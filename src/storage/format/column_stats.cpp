#include "storage/format/column_stats.h"

#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "base/error.h"

namespace quorvane {
namespace {

constexpr std::string_view kMagic = "VRELSTAT";

}  // namespace

bool has_column_stats(ColumnType type) { return has_zone_map(type) && !is_text(type) && type != ColumnType::null; }

NumericColumnStats NumericColumnStats::of(const Column& column, const Tally& tally) {
  const auto count = static_cast<uint64_t>(tally.count);
  if (is_float(column.type)) return {column.name, count, tally.floats.sum, tally.floats.min, tally.floats.max, false};
  const auto& [sum, min, max] = tally.integers;
  return {column.name, count, double(static_cast<int64_t>(sum)), double(min), double(max), true};
}

std::optional<Tally> NumericColumnStats::exact_tally(ColumnType type) const {
  if (count == 0 || count > INT64_MAX / 2 || is_integer == is_float(type)) return std::nullopt;
  if (!is_integer) return Tally{.floats = {sum, min, max}, .count = int64_t(count)};
  auto is_exact = [](double number) { return std::abs(number) < 0x1p53; };
  const bool cannot_have_wrapped = count * std::max(std::abs(min), std::abs(max)) < 0x1p63;
  if (!is_exact(sum) || !is_exact(min) || !is_exact(max) || !cannot_have_wrapped) return std::nullopt;
  return Tally{.integers = {int64_t(sum), int64_t(min), int64_t(max)}, .count = int64_t(count)};
}

Path column_stats_path(const Path& table) { return concat(table.native(), ".stats"); }

void write_column_stats_file(const TableImage& image, std::span<const NumericColumnStats> entries) try {
  ByteWriter out;
  out.bytes(kMagic);
  out.write<uint32_t>(0);
  uint32_t count = 0;
  for (const Column& column : image.footer.schema->columns) {
    const auto stats = std::ranges::find(entries, column.name, &NumericColumnStats::name);
    if (stats == entries.end() || stats->count == 0) continue;
    out.sized_bytes<uint16_t>(stats->name);
    out.write<uint64_t>(stats->count);
    for (double number : {stats->sum, stats->min, stats->max}) out.write<double>(number);
    out.write<uint8_t>(stats->is_integer);
    out.patch<uint32_t>(kMagic.size(), ++count);
  }
  out.write<uint64_t>(image.header.footer_offset);
  out.write<uint64_t>(image.stamp.inode);
  const std::optional<FileStamp> table_file = count > 0 ? file_stamp(image.path) : std::nullopt;
  if (table_file && table_file->same_file(image.stamp))
    replace_file(column_stats_path(image.path), out.view(), Sync::no);
} catch (const Error&) {
  // The table is whole without its statistics.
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
