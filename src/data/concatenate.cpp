#include "data/concatenate.h"

#include <arrow/array.h>
#include <arrow/array/concatenate.h>
#include <arrow/record_batch.h>
#include <arrow/util/bitmap_ops.h>

#include <numeric>

#include "base/error.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/text_column.h"

namespace quorvane {
namespace {

/// Counts only the bytes that `copy_texts` will copy.
int64_t text_bytes(const TextColumn& column) {
  if (!column.is_dictionary()) return column.all_entries().size();
  int64_t bytes = 0;
  for (int64_t row = 0; row < column.size(); ++row)
    if (!column.is_null(row)) bytes += column[row].size();
  return bytes;
}

/// Copies the texts to bytes[start, end) and writes where each of them ends.
template <class Offset>
void copy_texts(const TextColumn column, char* bytes, int64_t start, int64_t end, Offset* ends) {
  if (!column.is_dictionary()) {
    column.all_entries().copy(bytes + start, end - start);
    const int64_t shift = start - column.entry_start(0);
    for (int64_t row = 0; row < column.size(); ++row) ends[row] = column.entry_start(row + 1) + shift;
    return;
  }
  const char* source_end = column.all_entries().end();
  char* out = bytes + start;
  for (int64_t row = 0; row < column.size(); ++row) {
    if (!column.is_null(row)) out = copy_text(column[row], source_end, out, bytes + end);
    ends[row] = out - bytes;
  }
}

class Concatenation {
 public:
  Concatenation(const TypePtr& type, std::span<const ArrayPtr> parts, CallContext& context)
      : type_(type), parts_(parts), context_(context) {
    for (const ArrayPtr& part : parts) starts_.push_back(starts_.back() + part->length());
  }

  ArrayPtr run() const {
    arrow::Type::type id = type_->id();
    if (rows() == 0 || id == arrow::Type::NA) return make_null_array(type_, rows());
    if (arrow::is_base_binary_like(id)) return texts();
    if (id == arrow::Type::BOOL) return make_array(type_, rows(), bits(1), validity());
    if (arrow::is_primitive(id)) return make_array(type_, rows(), fixed_values(), validity());
    return take(arrow::Concatenate({parts_.begin(), parts_.end()}));
  }

 private:
  int64_t rows() const { return starts_.back(); }

  void for_each_part(FunctionRef<void(size_t)> task) const {
    parallel_for_rows(context_, rows(), parts_.size(), [&](size_t i) {
      if (parts_[i]->length() > 0) task(i);
    });
  }

  /// Joins one bitmap of each part; one that is absent counts as all ones. Neighbours share bytes, so one thread does
  /// it.
  BufferPtr bits(int buffer) const {
    Bitmap joined(rows(), true);
    for (size_t i = 0; i < parts_.size(); ++i) {
      const arrow::ArrayData& part = *parts_[i]->data();
      if (const auto* from = part.GetValues<uint8_t>(buffer, 0))
        arrow::internal::CopyBitmap(from, part.offset, part.length, joined.buffer()->mutable_data(), starts_[i]);
    }
    return joined.buffer();
  }

  BufferPtr validity() const {
    if (std::ranges::none_of(parts_, [](const ArrayPtr& part) { return part->data()->MayHaveLogicalNulls(); }))
      return nullptr;
    BufferPtr valid = bits(0);
    for (size_t i = 0; i < parts_.size(); ++i) {
      const auto& entries = parts_[i]->data()->dictionary;
      if (!entries || !entries->MayHaveNulls()) continue;
      const TextColumn column(*parts_[i]);
      for (int64_t row = 0; row < column.size(); ++row)
        if (column.is_null(row)) clear_bit(valid->mutable_data_as<uint64_t>(), starts_[i] + row);
    }
    return valid;
  }

  BufferPtr fixed_values() const {
    const int64_t width = type_->byte_width();
    BufferPtr values = allocate_buffer(rows() * width);
    for_each_part([&](size_t i) {
      const arrow::ArrayData& part = *parts_[i]->data();
      std::memcpy(values->mutable_data() + starts_[i] * width, part.GetValues<char>(1, part.offset * width),
                  part.length * width);
    });
    return values;
  }

  /// Returns the result size up to which the memory budget is not charged: about what the parts hold already. Only
  /// dictionaries that repeat long texts expand beyond that, and they can do so without bound.
  int64_t uncharged_bytes() const {
    constexpr int64_t kBytesPerRow = 8192;
    int64_t bytes = rows() * kBytesPerRow;
    for (const ArrayPtr& part : parts_) bytes += part->length() > 0 ? TextColumn(*part).all_entries().size() : 0;
    return bytes;
  }

  ArrayPtr texts() const {
    std::vector<int64_t> byte_starts(starts_.size());
    for_each_part([&](size_t i) { byte_starts[i + 1] = text_bytes(TextColumn(*parts_[i])); });
    std::partial_sum(byte_starts.begin(), byte_starts.end(), byte_starts.begin());

    MemoryCharge charge(context_.memory);
    if (int64_t excess = byte_starts.back() - uncharged_bytes(); excess > 0) charge.add(excess);

    // Blobs are LargeBinary whatever their size.
    if (byte_starts.back() <= INT32_MAX && type_->id() != arrow::Type::LARGE_BINARY)
      return texts_as<int32_t>(plain_type(type_), byte_starts);
    return texts_as<int64_t>(is_text(*type_) ? arrow::large_utf8() : arrow::large_binary(), byte_starts);
  }

  template <class Offset>
  ArrayPtr texts_as(const TypePtr& type, std::span<const int64_t> byte_starts) const {
    BufferPtr offsets = allocate_buffer((rows() + 1) * sizeof(Offset));
    BufferPtr bytes = allocate_buffer(byte_starts.back());
    offsets->mutable_data_as<Offset>()[0] = 0;
    for_each_part([&](size_t i) {
      copy_texts(TextColumn(*parts_[i]), bytes->mutable_data_as<char>(), byte_starts[i], byte_starts[i + 1],
                 offsets->mutable_data_as<Offset>() + starts_[i] + 1);
    });
    return arrow::MakeArray(arrow::ArrayData::Make(type, rows(), {validity(), offsets, bytes}));
  }

  const TypePtr& type_;
  std::span<const ArrayPtr> parts_;
  CallContext& context_;
  std::vector<int64_t> starts_{0};
};

}  // namespace

ArrayPtr concatenate(const TypePtr& type, std::span<const ArrayPtr> parts, CallContext& context) {
  if (parts.size() == 1 && parts[0]->type()->Equals(*type)) return parts[0];
  return Concatenation(type, parts, context).run();
}

BatchPtr concatenate(const ArrowSchemaPtr& schema, std::span<const BatchPtr> parts, CallContext& context) {
  int64_t rows = 0;
  for (const BatchPtr& part : parts) rows += part->num_rows();
  arrow::ArrayVector columns(schema->num_fields());
  parallel_for_rows(context, rows, columns.size(), [&](size_t column) {
    arrow::ArrayVector arrays;
    for (const BatchPtr& part : parts) arrays.push_back(part->column(column));
    columns[column] = concatenate(schema->field(column)->type(), arrays, context);
  });
  return make_batch(schema, rows, std::move(columns));
}

}  // namespace quorvane
