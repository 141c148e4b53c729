#include "query/operators/collect.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>
#include <arrow/util/byte_size.h>

#include <algorithm>

#include "base/numbers.h"
#include "base/parallel.h"
#include "base/rounds.h"
#include "data/array_writer.h"
#include "data/concatenate.h"
#include "data/text_column.h"

namespace quorvane {
namespace {

ArrowSchemaPtr plain_schema(const arrow::Schema& schema) {
  arrow::FieldVector fields = schema.fields();
  for (auto& field : fields) field = field->WithType(shown_type(field->type()));
  return arrow::schema(std::move(fields));
}

/// Runs one morsel until it ends or has produced `wanted` rows.
std::vector<BatchPtr> run_morsel(const Stream& stream, size_t morsel, uint64_t wanted) {
  std::vector<BatchPtr> batches;
  uint64_t rows = 0;
  stream.produce(morsel, [&](const BatchPtr& batch) {
    batches.push_back(batch);
    rows += batch->num_rows();
    return rows < wanted;
  });
  return batches;
}

BatchPtr with_plain_columns(const BatchPtr& batch, const ArrowSchemaPtr& schema, CallContext& context) {
  std::vector<ArrayPtr> columns = batch->columns();
  for (size_t i = 0; i < columns.size(); ++i) {
    const TypePtr& type = schema->field(i)->type();
    if (columns[i]->type_id() != type->id()) columns[i] = concatenate(type, {&columns[i], 1}, context);
  }
  return make_batch(schema, batch->num_rows(), std::move(columns));
}

}  // namespace

Stream stream_of(BatchPtr batch) {
  constexpr int64_t kSmallMorselRows = 8192;
  const int64_t rows = batch->num_rows() < 16 * kMorselRows ? kSmallMorselRows : kMorselRows;
  return {plain_schema(*batch->schema()), divide_up(batch->num_rows(), rows),
          [batch, rows](size_t morsel, Emit emit) { emit(batch->Slice(morsel * rows, rows)); }};
}

Stream stream_of(const ArrowSchemaPtr& schema, std::vector<BatchPtr> batches) {
  auto shared = std::make_shared<const std::vector<BatchPtr>>(std::move(batches));
  return {plain_schema(*schema), shared->size(), [shared](size_t morsel, Emit emit) { emit((*shared)[morsel]); }};
}

std::vector<BatchPtr> collect_batches(const Stream& stream, CallContext& context, uint64_t offset, uint64_t limit) {
  std::vector<BatchPtr> kept;
  auto keep = [&](const BatchPtr& batch) {
    const uint64_t rows = batch->num_rows();
    const uint64_t skipped = std::min(offset, rows);
    const uint64_t taken = std::min(limit, rows - skipped);
    offset -= skipped;
    limit -= taken;
    if (taken > 0) kept.push_back(taken == rows ? batch : batch->Slice(skipped, taken));
  };
  for (Rounds round(stream.morsels, limit == kNoLimit ? stream.morsels : 1); round && limit > 0; round.advance()) {
    const uint64_t wanted = saturating_add(offset, limit);
    auto run = [&](size_t i) { return run_morsel(stream, round.first() + i, wanted); };
    for (const auto& batches : map_ordered(context, round.size(), run)) std::ranges::for_each(batches, keep);
  }
  return kept;
}

BatchPtr collect(const Stream& stream, CallContext& context, uint64_t offset, uint64_t limit) {
  return concatenate(stream.schema, collect_batches(stream, context, offset, limit), context);
}

void drain(const Stream& stream, Emit consume, CallContext& context) {
  constexpr size_t kMaxRoundMorsels = 8;
  constexpr int64_t kRoundBytes = 12 << 20;
  for (size_t first = 0, size = 1; first < stream.morsels;) {
    auto run = [&](size_t i) {
      std::vector<BatchPtr> batches = run_morsel(stream, first + i, kNoLimit);
      for (BatchPtr& batch : batches) batch = with_plain_columns(batch, stream.schema, context);
      return batches;
    };
    auto round = map_ordered(context, std::min(size, stream.morsels - first), run);
    first += round.size();
    int64_t largest_morsel = 1;
    for (std::vector<BatchPtr>& batches : round) {
      int64_t bytes = 0;
      for (BatchPtr& batch : batches) {
        if (first < stream.morsels) bytes += arrow::util::TotalBufferSize(*batch);
        if (!consume(std::exchange(batch, nullptr))) return;
      }
      largest_morsel = std::max(largest_morsel, bytes);
    }
    size = std::clamp<size_t>(kRoundBytes / largest_morsel, 1, std::min(2 * size, kMaxRoundMorsels));
  }
}

}  // namespace quorvane
