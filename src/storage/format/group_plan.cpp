#include "storage/format/group_plan.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <ranges>

#include "base/assert.h"
#include "base/error.h"
#include "data/row_id.h"
#include "data/row_order.h"
#include "data/take_rows.h"
#include "data/text_column.h"
#include "storage/format/row_group.h"
#include "storage/format/segment.h"
#include "storage/format/stored_values.h"

namespace quorvane {
namespace {

constexpr double kWidestNarrowRow = 100;
constexpr int64_t kSampledTexts = 2048;

void accept_column(const arrow::Array& values, Column& column) {
  const arrow::DataType& type = *values.type();
  const bool holds_vectors =
      type.id() == arrow::Type::FIXED_SIZE_LIST && type.field(0)->type()->id() == arrow::Type::FLOAT;
  const uint32_t dimension = holds_vectors ? static_cast<const arrow::FixedSizeListType&>(type).list_size() : 0;
  if (is_vector(column.type) && column.dimension == 0) column.dimension = dimension;
  if (values.null_count() == values.length()) return;

  const bool is_stored_form = type.Equals(stored_type(column));
  if (is_vector(column.type) ? column.dimension > 0 && (dimension == column.dimension || is_stored_form)
                             : is_stored_form || plain_type(values.type())->Equals(plain_type(column.arrow_type()))) {
    return;
  }
  if (is_vector(column.type) && dimension > 0) {
    throw Error{ErrorKind::invalid_input,
                "vector dimension mismatch in column '",
                column.name,
                "': expected ",
                column.dimension,
                ", got ",
                dimension};
  }
  throw Error{ErrorKind::invalid_input, "Column '",       column.name,    "' of the type ",
              traits(column.type).name, " cannot store ", type.ToString()};
}

double estimated_width(const ArrayPtr& values, const Column& column) {
  switch (traits(column.type).physical) {
    case PhysicalType::boolean:
      return 1;
    case PhysicalType::bytes: {
      const Chunk sample(values->Slice(0, kSampledTexts));
      return 4 + static_cast<double>(sample.text_size({0, sample.rows()})) / sample.rows();
    }
    case PhysicalType::vector:
      return column.dimension > 0 ? vector_row_byte_width(traits(column.type).codec, column.dimension) : 8;
    case PhysicalType::int64:
    case PhysicalType::float64:
      return 8;
  }
  unreachable();
}

bool has_wide_rows(const arrow::RecordBatch& batch, const TableSchema& schema) {
  double width = 0;
  for (int i = 1; i < batch.num_columns(); ++i) width += estimated_width(batch.column(i), schema.columns[i - 1]);
  return width > kWidestNarrowRow;
}

BatchPtr sorted_by_id(BatchPtr batch, CallContext& context) {
  if (std::ranges::is_sorted(ids_of(*batch))) return batch;
  const SortKey by_id[] = {{.column = 0}};
  return take_rows(*batch, order_rows(*batch, by_id, kNoLimit, context).rows, context);
}

/// Moves as many of the batch's first rows into the group as it has room for, and into an empty group at least one.
int64_t fill(PlannedGroup& group, const arrow::RecordBatch& batch, int64_t most_rows, const TableSchema& schema) {
  auto size_with = [&](int64_t rows) { return group.max_size + max_body_size(*batch.Slice(0, rows), schema); };
  int64_t rows = std::clamp<int64_t>(most_rows - group.rows, 0, batch.num_rows());
  uint64_t size = size_with(rows);
  if (size > kMostBytesPerGroup) {
    auto counts = std::views::iota(int64_t{1}, rows + 1);
    rows = std::ranges::upper_bound(counts, kMostBytesPerGroup, {}, size_with) - counts.begin();
    if (group.rows == 0) rows = std::max<int64_t>(rows, 1);
    size = size_with(rows);
  }
  if (rows == 0) return 0;
  group.slices.push_back(batch.Slice(0, rows));
  group.rows += rows;
  group.max_size = size;
  return rows;
}

}  // namespace

void accept_batch(const arrow::RecordBatch& batch, TableSchema& schema) {
  if (batch.num_columns() == 0 || batch.num_columns() > std::ssize(schema.columns) + 1 ||
      batch.column(0)->type_id() != arrow::Type::INT64 || batch.column(0)->null_count() > 0) {
    throw Error{ErrorKind::invalid_input, "Rows for a table file need their ids first, then at most the ",
                schema.columns.size(), " columns of the table"};
  }
  for (int i = 1; i < batch.num_columns(); ++i) accept_column(*batch.column(i), schema.columns[i - 1]);
}

void GroupPlanner::add(BatchPtr batch, const TableSchema& schema, CallContext& context) {
  if (batch->num_rows() == 0) return;
  batch = sorted_by_id(std::move(batch), context);
  const bool were_few = std::exchange(rows_seen_, rows_seen_ + batch->num_rows()) < kRowsPerGroup;
  if (were_few && rows_seen_ >= kRowsPerGroup && has_wide_rows(*batch, schema)) rows_per_group_ /= 2;

  int64_t done = continues_last_group(*batch) ? fill(groups_.back(), *batch, rows_per_group_, schema) : 0;
  while (done < batch->num_rows()) done += fill(groups_.emplace_back(), *batch->Slice(done), rows_per_group_, schema);
}

bool GroupPlanner::continues_last_group(const arrow::RecordBatch& batch) const {
  return !groups_.empty() && ids_of(*groups_.back().slices.back()).back() < ids_of(batch).front();
}

std::vector<PlannedGroup> GroupPlanner::take_full() {
  std::vector<PlannedGroup> full = take_all();
  if (!full.empty() && full.back().rows < rows_per_group_) {
    groups_.push_back(std::move(full.back()));
    full.pop_back();
  }
  return full;
}

std::vector<PlannedGroup> GroupPlanner::take_all() { return std::exchange(groups_, {}); }

bool GroupPlanner::has_enough_for(size_t workers) const {
  constexpr uint64_t kMostWaitingBytes = 3 * kMostBytesPerGroup / 2;
  uint64_t bytes = 0;
  for (const PlannedGroup& group : groups_) bytes += group.max_size;
  return groups_.size() > 2 * workers || bytes > kMostWaitingBytes;
}

}  // namespace quorvane
