#include "storage/statistics/statistics_file.h"

#include "base/bytes.h"
#include "base/error.h"

namespace quorvane {
namespace {

constexpr uint32_t kVersion = 1;
constexpr size_t kReservedBytes = 16;

void write_column(ByteWriter& writer, const ColumnStats& column) {
  writer.write<uint64_t>(column.ndv);
  writer.write<uint64_t>(column.null_count);
  writer.sized_bytes<uint64_t>(column.min_value);
  writer.sized_bytes<uint64_t>(column.max_value);
  for (std::optional<double> extreme : {column.min_numeric, column.max_numeric}) {
    writer.write<uint8_t>(extreme.has_value());
    if (extreme) writer.write<double>(*extreme);
  }
  writer.write<uint64_t>(column.histogram.size());
  for (const HistogramBucket& bucket : column.histogram) writer.write<HistogramBucket>(bucket);
  writer.write<uint64_t>(column.most_common.size());
  for (const auto& [text, rows] : column.most_common) {
    writer.sized_bytes<uint64_t>(text);
    writer.write<uint64_t>(rows);
  }
}

ColumnStats read_column(ByteReader& reader) {
  ColumnStats column;
  column.ndv = reader.read<uint64_t>();
  column.null_count = reader.read<uint64_t>();
  column.min_value = reader.text<uint64_t>();
  column.max_value = reader.text<uint64_t>();
  for (std::optional<double>* extreme : {&column.min_numeric, &column.max_numeric})
    if (reader.flag()) *extreme = reader.read<double>();
  for (auto count = reader.read<uint64_t>(); count > 0; --count)
    column.histogram.push_back(reader.read<HistogramBucket>());
  for (auto count = reader.read<uint64_t>(); count > 0; --count) {
    std::string_view text = reader.text<uint64_t>();
    column.most_common.emplace_back(text, reader.read<uint64_t>());
  }
  return column;
}

}  // namespace

std::string serialize_table_stats(const TableStats& stats) {
  ByteWriter writer;
  writer.write<uint32_t>(kVersion);
  writer.zeros(kReservedBytes);
  writer.write<uint64_t>(stats.row_count);
  writer.write<uint64_t>(stats.columns.size());
  for (const auto& [name, column] : stats.columns) {
    writer.sized_bytes<uint64_t>(name);
    write_column(writer, column);
  }
  writer.write<uint64_t>(stats.collected_at);
  writer.write<uint64_t>(stats.data_size);
  return writer.finish();
}

std::optional<TableStats> parse_table_stats(std::string_view bytes) try {
  ByteReader reader(bytes, "statistics truncated");
  if (reader.read<uint32_t>() != kVersion) return std::nullopt;
  reader.bytes(kReservedBytes);
  TableStats stats;
  stats.row_count = reader.read<uint64_t>();
  for (auto count = reader.read<uint64_t>(); count > 0; --count) {
    std::string name(reader.text<uint64_t>());
    stats.columns[name] = read_column(reader);
  }
  stats.collected_at = reader.read<uint64_t>();
  stats.data_size = reader.read<uint64_t>();
  return stats;
} catch (const Error&) {
  return std::nullopt;
}

}  // namespace quorvane
