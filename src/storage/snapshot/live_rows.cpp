#include "storage/snapshot/live_rows.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <numeric>

#include "data/array_writer.h"
#include "data/concatenate.h"
#include "data/take_rows.h"
#include "data/text_column.h"
#include "storage/format/segment.h"
#include "storage/format/stored_values.h"

namespace quorvane {
namespace {

enum class Form { read, lossless };

class LiveRows {
 public:
  LiveRows(const SegmentView& view, CallContext& context, const BlobDestination* blobs = nullptr)
      : view_(view), context_(context), blobs_(blobs), ids_(view.segment->chunk(kIdColumn)) {
    if (!view.deletion_bits) return;
    live_.reserve(view.live_rows);
    for (uint32_t row = 0; row < ids_->rows(); ++row)
      if (!view.is_deleted(row)) live_.push_back(row);
  }

  ArrayPtr ids() const { return without_deleted(ids_->to_arrow(all(), arrow::int64())); }

  ArrayPtr values(int position, const Column& column, Form form) const {
    ChunkPtr chunk = view_.segment->chunk(position);
    bool as_descriptors = blobs_ && column.type == ColumnType::blob;
    bool as_codes = form == Form::lossless && is_quantized(column.type);
    auto described = [&](const ArrayPtr& values) {
      return as_descriptors ? to_stored_form(values, column, blobs_->store, blobs_->sync, context_) : values;
    };

    TypePtr type = as_codes || (as_descriptors && chunk->blobs()) ? stored_type(column) : column.arrow_type();
    auto stored = [&] { return chunk->to_arrow(all(), type, form == Form::lossless); };
    const ColumnPatch* patch = view_.column_patch(position);
    if (!patch) return described(without_deleted(stored()));

    ArrayPtr fresh = as_codes ? patch->codes : chunk->blobs() ? described(patch->values) : patch->values;
    if (patch->rows.size() == ids_->rows()) return described(without_deleted(fresh));
    ArrayPtr both[] = {stored(), fresh};
    return described(take_rows(*concatenate(type, both, context_), sources(patch->rows)));
  }

 private:
  RowSelection all() const { return {0, ids_->rows()}; }

  ArrayPtr without_deleted(ArrayPtr values) const { return view_.deletion_bits ? take_rows(*values, live_) : values; }

  /// Returns the position of each live row's value in the stored values followed by the patched ones.
  std::vector<uint32_t> sources(const std::vector<uint32_t>& patched_rows) const {
    std::vector<uint32_t> sources(ids_->rows());
    std::iota(sources.begin(), sources.end(), 0);
    for (uint32_t source = ids_->rows(); uint32_t row : patched_rows) sources[row] = source++;
    if (!view_.deletion_bits) return sources;
    for (size_t i = 0; i < live_.size(); ++i) sources[i] = sources[live_[i]];
    sources.resize(live_.size());
    return sources;
  }

  const SegmentView& view_;
  CallContext& context_;
  const BlobDestination* blobs_;
  ChunkPtr ids_;                // Holding it keeps the group decompressed.
  std::vector<uint32_t> live_;  // Empty unless rows are deleted.
};

BatchPtr unnamed_batch(std::vector<ArrayPtr> columns) {
  arrow::FieldVector fields;
  for (const ArrayPtr& column : columns) fields.push_back(arrow::field("", column->type()));
  int64_t rows = columns[0]->length();
  return arrow::RecordBatch::Make(arrow::schema(std::move(fields)), rows, std::move(columns));
}

using ColumnOf = FunctionRef<ArrayPtr(const LiveRows&, int column)>;

BatchPtr join_views(std::span<const SegmentView> views, size_t columns, ColumnOf column_of, CallContext& context,
                    const BlobDestination* blobs) {
  std::vector<std::vector<ArrayPtr>> parts(columns + 1);
  for (const SegmentView& view : views) {
    LiveRows rows(view, context, blobs);
    parts[0].push_back(rows.ids());
    for (size_t i = 0; i < columns; ++i) parts[i + 1].push_back(column_of(rows, static_cast<int>(i)));
  }
  std::vector<ArrayPtr> joined;
  for (const std::vector<ArrayPtr>& part : parts) {
    TypePtr type = part[0]->type();
    if (type->id() == arrow::Type::DICTIONARY) type = plain_type(type);
    joined.push_back(part.size() == 1 ? part[0] : concatenate(type, part, context));
  }
  return unnamed_batch(std::move(joined));
}

}  // namespace

BatchPtr live_rows(std::span<const SegmentView> views, const TableSchema& schema, CallContext& context,
                   const BlobDestination* blobs) {
  auto column_of = [&](const LiveRows& rows, int i) { return rows.values(i, schema.columns[i], Form::lossless); };
  return join_views(views, schema.columns.size(), column_of, context, blobs);
}

BatchPtr live_rows(std::span<const SegmentView> views, const SchemaChange& change, CallContext& context,
                   const BlobDestination* blobs) {
  const TableSchema& schema = change.schema;
  auto column_of = [&](const LiveRows& rows, int i) {
    const Column& column = schema.columns[i];
    if (change.origins[i]) return rows.values(*change.origins[i], column, Form::lossless);
    std::optional<size_t> source = source_of_derived_column(schema, column.name);
    if (!source) return make_null_array(column.arrow_type(), rows.ids()->length());
    return quantize_vectors(rows.values(*change.origins[*source], schema.columns[*source], Form::read), column,
                            context);
  };
  return join_views(views, schema.columns.size(), column_of, context, blobs);
}

ArrayPtr live_values(const SegmentView& view, int column, const TableSchema& schema, CallContext& context) {
  return LiveRows(view, context).values(column, schema.columns[column], Form::read);
}

RowIds live_ids(const SegmentView& view, CallContext& context) {
  ArrayPtr ids = LiveRows(view, context).ids();
  const RowId* first = ids->data()->GetValues<RowId>(1);
  return {first, first + ids->length()};
}

BatchPtr rows_of_table(const TableSchema& schema, int64_t rows, std::vector<ArrayPtr> columns) {
  arrow::FieldVector fields;
  for (size_t i = 0; i < columns.size(); ++i)
    fields.push_back(arrow::field(schema.columns[i].name, columns[i]->type()));
  return arrow::RecordBatch::Make(arrow::schema(std::move(fields)), rows, std::move(columns));
}

BatchPtr rows_with_ids(std::span<const RowId> ids, std::vector<ArrayPtr> columns) {
  FixedWriter<RowId> id_column(arrow::int64(), ids.size());
  std::ranges::copy(ids, id_column.data());
  columns.insert(columns.begin(), id_column.finish());
  return unnamed_batch(std::move(columns));
}

}  // namespace quorvane
