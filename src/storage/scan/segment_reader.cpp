#include "storage/scan/segment_reader.h"

#include <arrow/array.h>
#include <arrow/type.h>

#include <algorithm>
#include <array>
#include <numeric>

#include "data/array_writer.h"
#include "data/concatenate.h"
#include "data/take_rows.h"
#include "data/text_column.h"

namespace quorvane {

TypePtr type_of_column(const TableSchema& schema, int column) {
  return column == kIdColumn ? arrow::int64() : schema.columns[column].arrow_type();
}

ArrowSchemaPtr schema_of_columns(const TableSchema& schema, std::span<const int> columns) {
  arrow::FieldVector fields;
  fields.reserve(columns.size());
  for (int column : columns) {
    std::string name = column == kIdColumn ? std::string(kIdColumnName) : schema.columns[column].name;
    fields.push_back(arrow::field(std::move(name), type_of_column(schema, column), column != kIdColumn));
  }
  return arrow::schema(std::move(fields));
}

void for_each_patch(const ColumnPatch& cells, const RowSelection& rows, FunctionRef<void(int64_t, uint32_t)> visit) {
  if (rows.count == 0) return;
  const int64_t last = rows[rows.count - 1];
  int64_t i = 0;
  for (auto cell = std::ranges::lower_bound(cells.rows, rows[0]); cell != cells.rows.end() && *cell <= last; ++cell) {
    if (!rows.selected) i = *cell - rows.first;
    while (rows[i] < *cell) ++i;
    if (rows[i] == *cell) visit(i, cell - cells.rows.begin());
  }
}

ArrayPtr with_patches(const ArrayPtr& stored, const RowSelection& rows, const ColumnPatch& cells,
                      CallContext& context) {
  std::vector<uint32_t> sources, used_cells;
  for_each_patch(cells, rows, [&](int64_t i, uint32_t cell) {
    if (sources.empty()) {
      sources.resize(rows.count);
      std::iota(sources.begin(), sources.end(), 0);
    }
    sources[i] = cells.values->IsNull(cell) ? kNoRow : rows.count + used_cells.size();
    if (sources[i] != kNoRow) used_cells.push_back(cell);
  });
  if (sources.empty()) return stored;
  if (used_cells.empty()) return take_rows(*stored, sources);
  const std::array parts{stored, take_rows(*cells.values, used_cells)};
  return take_rows(*concatenate(cells.values->type(), parts, context), sources);
}

ChunkPtr SegmentReader::chunk(int column) {
  chunks_.resize(schema_.columns.size() + 1);
  ChunkPtr& chunk = chunks_[column - kIdColumn];
  if (!chunk) chunk = view_.segment->chunk(column, pattern_);
  return chunk;
}

ArrayPtr SegmentReader::stored_values(int column, const RowSelection& rows) {
  return chunk(column)->to_arrow(rows, type_of_column(schema_, column), true);
}

ArrayPtr SegmentReader::values(int column, const RowSelection& rows) {
  ArrayPtr stored = stored_values(column, rows);
  const ColumnPatch* cells = column == kIdColumn ? nullptr : view_.column_patch(column);
  return cells ? with_patches(stored, rows, *cells, context_) : stored;
}

ChunkRows SegmentReader::encoded_values(int column, const RowSelection& rows) {
  if (column == kIdColumn || !view_.is_patched(column)) return {chunk(column), rows};
  return {std::make_shared<const Chunk>(values(column, rows)), {0, rows.count}};
}

}  // namespace quorvane
