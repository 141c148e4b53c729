#include "data/array_writer.h"

#include <arrow/array.h>
#include <arrow/array/util.h>
#include <arrow/buffer.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/error.h"

namespace quorvane {
namespace {

constexpr size_t kUnchargedTextBytes = size_t{64} << 20;

ArrayPtr make_array_of(TypePtr type, int64_t rows, arrow::BufferVector buffers) {
  int64_t nulls = buffers[0] ? arrow::kUnknownNullCount : 0;
  return arrow::MakeArray(arrow::ArrayData::Make(std::move(type), rows, std::move(buffers), nulls));
}

}  // namespace

ArrayPtr make_array(TypePtr type, int64_t rows, BufferPtr values, BufferPtr validity) {
  return make_array_of(std::move(type), rows, {std::move(validity), std::move(values)});
}

ArrayPtr make_null_array(const TypePtr& type, int64_t rows) { return take(arrow::MakeArrayOfNull(type, rows)); }

BatchPtr make_batch(ArrowSchemaPtr schema, int64_t rows, std::vector<ArrayPtr> columns) {
  for (int i = 0; i < schema->num_fields(); ++i) {
    const TypePtr& type = columns[i]->type();
    if (!type->Equals(*schema->field(i)->type())) schema = take(schema->SetField(i, schema->field(i)->WithType(type)));
  }
  return arrow::RecordBatch::Make(std::move(schema), rows, std::move(columns));
}

Bitmap::Bitmap(int64_t bits, bool value)
    : buffer_(allocate_buffer(words_for_bits(bits) * 8)), words_(buffer_->mutable_data_as<uint64_t>()) {
  if (value)
    set_all_bits(words_, bits);
  else
    std::fill_n(words_, words_for_bits(bits), 0);
}

ArrayPtr BoolWriter::finish(BufferPtr validity) {
  return make_array(arrow::boolean(), rows_, values_.buffer(), std::move(validity));
}

TextWriter::TextWriter(int64_t rows, size_t expected_bytes, QueryMemoryBudget* budget)
    : offsets_buffer_(allocate_buffer((rows + 1) * sizeof(uint32_t))),
      offsets_(offsets_buffer_->mutable_data_as<uint32_t>()),
      nulls_(rows) {
  offsets_[0] = 0;
  if (budget) charge_.emplace(*budget);
  grow(std::clamp<size_t>(expected_bytes, 64, budget ? kUnchargedTextBytes : kLongestCell));
}

void TextWriter::append_repeated(std::string_view piece, uint64_t times) {
  size_t total;
  if (__builtin_mul_overflow(piece.size(), times, &total)) refuse_cell();
  if (total == 0) return;
  char* out = extend(total);
  piece.copy(out, piece.size());
  for (size_t done = piece.size(); done < total; done *= 2) std::memcpy(out + done, out, std::min(done, total - done));
}

void TextWriter::grow(size_t bytes) {
  if (bytes > kLongestCell || size_ - cell_start_ + bytes > kLongestCell) refuse_cell();
  size_t capacity = std::max(size_ + bytes, capacity_ + capacity_ / 2);
  if (charge_ && capacity > kUnchargedTextBytes) charge_->add(capacity - kUnchargedTextBytes - charge_->bytes());
  BufferPtr larger = allocate_buffer(capacity);
  std::copy_n(bytes_, size_, larger->mutable_data_as<char>());
  bytes_buffer_ = std::move(larger);
  bytes_ = bytes_buffer_->mutable_data_as<char>();
  capacity_ = capacity;
}

void TextWriter::refuse_cell() {
  throw Error{ErrorKind::invalid_input, "Text is too long: a single value must stay below 2 GiB"};
}

ArrayPtr TextWriter::finish() { return finish_as(arrow::utf8(), arrow::large_utf8()); }

ArrayPtr TextWriter::finish_bytes() { return finish_as(arrow::binary(), arrow::large_binary()); }

ArrayPtr TextWriter::finish_as(const TypePtr& small, const TypePtr& large) {
  BufferPtr bytes = arrow::SliceBuffer(bytes_buffer_, 0, cell_start_);
  if (cell_start_ <= INT32_MAX) return make_array_of(small, row_, {nulls_.validity(), offsets_buffer_, bytes});

  BufferPtr wide_buffer = allocate_buffer((row_ + 1) * sizeof(int64_t));
  auto* wide = wide_buffer->mutable_data_as<int64_t>();
  wide[0] = 0;
  for (int64_t row = 0; row < row_; ++row) wide[row + 1] = wide[row] + (offsets_[row + 1] - offsets_[row]);
  return make_array_of(large, row_, {nulls_.validity(), wide_buffer, bytes});
}

}  // namespace quorvane
