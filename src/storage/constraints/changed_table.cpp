#include "storage/constraints/changed_table.h"

#include <arrow/record_batch.h>

#include <algorithm>

#include "base/error.h"
#include "base/sorted.h"
#include "data/concatenate.h"
#include "storage/scan/read.h"
#include "storage/scan/segment_reader.h"

namespace quorvane {

const SnapshotPtr& ChangedTable::after() const {
  if (after_) return after_;
  ChangeSet with_ids = change_;
  with_ids.insert_ids = inserted_ids();
  return after_ = before_->with(with_ids, context_);
}

int64_t ChangedTable::inserted_rows() const { return change_.inserts ? change_.inserts->num_rows() : 0; }

RowIds ChangedTable::inserted_ids() const {
  return change_.insert_ids.empty() ? ids_after(before_->highest_id(), inserted_rows()) : change_.insert_ids;
}

BatchPtr ChangedTable::inserted(std::span<const int> columns) const {
  if (inserted_rows() == 0) return nullptr;
  if (std::ranges::none_of(columns, [&](int column) { return is_quantized(schema().columns[column].type); }))
    return take(change_.inserts->SelectColumns({columns.begin(), columns.end()}));
  // What a quantized column stores is not quite what it was given.
  RowIds ids = inserted_ids();
  return read(*after(), {{columns.begin(), columns.end()}, std::span<const RowId>(ids)}, context_);
}

RowIds ChangedTable::updated_ids(std::span<const int> columns) const {
  RowIds ids;
  for (const Updates& updates : change_.updates)
    if (std::ranges::count(columns, updates.column)) ids.insert(ids.end(), updates.ids.begin(), updates.ids.end());
  return sorted_without_repeats(std::move(ids));
}

BatchPtr ChangedTable::updated(std::span<const int> columns) const {
  RowIds ids = updated_ids(columns);
  if (ids.empty()) return nullptr;
  return read(*after(), {{columns.begin(), columns.end()}, std::span<const RowId>(ids)}, context_);
}

RowIds ChangedTable::leaving_ids(std::span<const int> columns) const {
  RowIds ids = updated_ids(columns);
  ids.insert(ids.end(), change_.deletes.begin(), change_.deletes.end());
  return sorted_without_repeats(std::move(ids));
}

BatchPtr ChangedTable::arriving(std::span<const int> columns) const {
  std::array parts{inserted(columns), updated(columns)};
  if (!parts[0] || !parts[1]) return parts[0] ? parts[0] : parts[1];
  return concatenate(schema_of_columns(schema(), columns), parts, context_);
}

}  // namespace quorvane
