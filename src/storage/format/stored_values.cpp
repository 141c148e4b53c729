#include "storage/format/stored_values.h"

#include <arrow/array.h>
#include <arrow/array/builder_binary.h>
#include <arrow/type.h>

#include <algorithm>

#include "base/error.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "storage/format/blob_store.h"
#include "storage/format/encoding/chunk.h"

namespace quorvane {
namespace {

ArrayPtr store_blobs(const Chunk& blobs, const TypePtr& type, const BlobStore& store, Sync sync, CallContext& context) {
  std::vector<std::string_view> values;
  for (uint32_t row = 0; row < blobs.rows(); ++row) {
    if (!blobs.is_null(row)) values.push_back(blobs.text(row));
  }
  std::vector<std::string> descriptors = store.store_blobs_batch(values, sync, context);

  arrow::LargeBinaryBuilder builder;
  auto next = descriptors.begin();
  for (uint32_t row = 0; row < blobs.rows(); ++row) {
    check(blobs.is_null(row) ? builder.AppendNull() : builder.Append(std::string(std::move(*next++))));
  }
  ArrayPtr cells = take(builder.Finish());
  return std::make_shared<arrow::StructArray>(type, cells->length(), arrow::ArrayVector{cells}, cells->null_bitmap());
}

ArrayPtr quantize(const Chunk& vectors, VectorCodec codec, const TypePtr& type, CallContext& context) {
  constexpr int64_t kRowsPerTask = 4096;
  const int64_t rows = vectors.rows();
  const int64_t width = type->byte_width();
  const size_t dimension = vectors.layout().dimension;
  const auto* floats = reinterpret_cast<const float*>(vectors.layout().values.data());
  BufferPtr bytes = allocate_buffer(rows * width);
  char* out = bytes->mutable_data_as<char>();
  Bitmap valid(rows, true);
  parallel_for(context, divide_up(rows, kRowsPerTask), [&](int64_t task) {
    for (int64_t row = task * kRowsPerTask; row < std::min(rows, (task + 1) * kRowsPerTask); ++row) {
      if (vectors.is_null(row)) {
        std::memset(out + row * width, 0, width);
        clear_bit(valid.words(), row);
      } else {
        encode_vector(codec, {floats + row * dimension, dimension}, out + row * width);
      }
    }
  });
  return make_array(type, rows, bytes, vectors.has_nulls() ? valid.buffer() : nullptr);
}

}  // namespace

TypePtr stored_type(const Column& column) {
  if (column.type == ColumnType::blob) return arrow::struct_({arrow::field("descriptor", arrow::large_binary())});
  if (column.dimension == 0 || column.type == ColumnType::float32_vector) return column.arrow_type();
  const uint64_t width = vector_row_byte_width(traits(column.type).codec, column.dimension);
  if (width > INT32_MAX) throw Error{ErrorKind::invalid_data, "vector row width overflow"};
  return arrow::fixed_size_binary(static_cast<int32_t>(width));
}

ArrayPtr quantize_vectors(const ArrayPtr& values, const Column& column, CallContext& context) {
  const TypePtr type = stored_type(column);
  if (values->type()->Equals(type)) return values;
  if (values->null_count() == values->length()) return make_null_array(type, values->length());
  if (type->id() != arrow::Type::FIXED_SIZE_BINARY) return values;
  const Chunk vectors(values);
  if (vectors.layout().dimension != column.dimension) {
    throw Error{ErrorKind::invalid_input, "quantized vector dimension mismatch: expected ", column.dimension, ", got ",
                vectors.layout().dimension};
  }
  return quantize(vectors, traits(column.type).codec, type, context);
}

ArrayPtr to_stored_form(const ArrayPtr& values, const Column& column, const BlobStore& store, Sync sync,
                        CallContext& context) {
  if (column.type != ColumnType::blob) return quantize_vectors(values, column, context);
  const TypePtr type = stored_type(column);
  return values->type()->Equals(type) ? values : store_blobs(Chunk(values), type, store, sync, context);
}

}  // namespace quorvane
