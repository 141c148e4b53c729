#include "storage/snapshot/row_buffer.h"

#include "base/assert.h"
#include "data/coerce.h"
#include "storage/snapshot/live_rows.h"

namespace quorvane {

void RowBuffer::add(RowId id, std::span<const Value> row) {
  QV_ASSERT(empty() || (id > ids_.back() && row.size() == cells_.size() / size()));
  cells_.insert(cells_.end(), row.begin(), row.end());
  ids_.push_back(id);
}

bool RowBuffer::contains(int column, const Value& wanted) const {
  const size_t width = empty() ? 0 : cells_.size() / size();
  const bool is_integer = wanted.is_integer();
  for (size_t i = column; i < cells_.size(); i += width) {
    const Value& cell = cells_[i];
    if (cell.kind() == wanted.kind() && (is_integer ? cell.as_int64() == wanted.as_int64() : cell == wanted))
      return true;
  }
  return false;
}

ChangeSet RowBuffer::take(const TableSchema& schema) {
  QV_ASSERT(!empty() && cells_.size() == size() * schema.columns.size());
  std::vector<ArrayPtr> columns;
  for (const Column& column : schema.columns)
    columns.push_back(coerce(std::span(cells_).subspan(columns.size()), column, schema.columns.size()));
  ChangeSet change{.inserts = rows_of_table(schema, size(), std::move(columns)), .insert_ids = ids_};
  ids_.clear();
  cells_.clear();
  return change;
}

}  // namespace quorvane
