#include "query/operators/join_memory.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>
#include <arrow/util/byte_size.h>

#include <algorithm>

#include "base/error.h"
#include "data/text_column.h"
#include "query/operators/columns.h"
#include "storage/scan/segment_reader.h"

namespace quorvane {
namespace {

constexpr uint64_t kBytesPerCell = 8;

/// Tables are measured, which takes a pass over them, once the excess would take this part of the budget.
constexpr uint64_t kUnmeasuredShare = 16;

/// Returns the bytes of the table's texts, blobs and vectors.
uint64_t measure_wide_columns(const Snapshot& table, CallContext& context) {
  constexpr int64_t kBlobsAtOnce = 16;
  uint64_t bytes = 0;
  for (const SegmentView& view : table.segments) {
    context.check_cancelled();
    SegmentReader reader(*table.schema, view, context);
    for (int column = 0; column < std::ssize(table.schema->columns); ++column) {
      const TypePtr type = type_of_column(*table.schema, column);
      if (arrow::is_primitive(type->id())) continue;
      const int64_t rows = view.segment->rows(), step = arrow::is_large_binary_like(type->id()) ? kBlobsAtOnce : 8192;
      for (int64_t first = 0; first < rows; first += step)
        bytes += array_bytes(*reader.values(column, {first, std::min(step, rows - first)}));
    }
  }
  return bytes;
}

}  // namespace

uint64_t array_bytes(const arrow::Array& column) {
  if (column.type_id() == arrow::Type::FIXED_SIZE_LIST) return take(arrow::util::ReferencedBufferSize(column));
  return column.length() * kBytesPerCell + text_bytes(column);
}

uint64_t batch_bytes(const arrow::RecordBatch& batch) {
  uint64_t bytes = 0;
  for (const ArrayPtr& column : batch.columns()) bytes += array_bytes(*column);
  return std::max(bytes, batch.num_rows() * kBytesPerCell);
}

void JoinMemory::add_source(SnapshotPtr table) {
  const std::lock_guard guard(mutex_);
  source_bytes_ += table->live_rows * (table->schema->columns.size() + 1) * kBytesPerCell;
  unmeasured_.push_back(std::move(table));
}

void JoinMemory::add_source(const arrow::RecordBatch& rows) {
  const uint64_t bytes = batch_bytes(rows);  // It may read every row, so other workers must not wait for it.
  const std::lock_guard guard(mutex_);
  source_bytes_ += bytes;
}

void JoinMemory::charge(uint64_t bytes) {
  const std::lock_guard guard(mutex_);
  held_bytes_ += bytes;
  auto excess = [&] { return held_bytes_ - std::min(held_bytes_, 2 * source_bytes_); };
  for (; !unmeasured_.empty() && excess() > context_.memory.limit / kUnmeasuredShare; unmeasured_.pop_back())
    source_bytes_ += measure_wide_columns(*unmeasured_.back(), context_);
  if (excess() > charge_.bytes()) charge_.add(excess() - charge_.bytes());
}

Stream JoinMemory::charging(Stream rows, uint64_t most_rows) {
  return {
      rows.schema, rows.morsels, [rows, most_rows, this](size_t morsel, Emit emit) {
        rows.produce(morsel, [&](const BatchPtr& batch) {
          charge(batch_bytes(std::cmp_greater(batch->num_rows(), most_rows) ? *batch->Slice(0, most_rows) : *batch));
          return emit(batch);
        });
      }};
}

}  // namespace quorvane
