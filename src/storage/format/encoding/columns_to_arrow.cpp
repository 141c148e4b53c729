#include "storage/format/encoding/columns_to_arrow.h"

#include <arrow/array.h>
#include <arrow/buffer.h>
#include <arrow/type.h>
#include <arrow/util/bitmap_ops.h>

#include <algorithm>
#include <numeric>
#include <ranges>

#include "base/error.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "storage/format/blob_store.h"

namespace quorvane {
namespace {

constexpr int64_t kFewestRowsForDictionary = 100;

// Other work is expressed in rows, to decide whether it is worth waking the thread pool.
constexpr int64_t kRowsLikeOpeningAPart = 512;
constexpr int64_t kBytesLikeARow = 64;

PhysicalType physical_type_of(const arrow::DataType& type) {
  if (type.id() == arrow::Type::STRUCT) return PhysicalType::bytes;
  if (type.id() == arrow::Type::FIXED_SIZE_BINARY) return PhysicalType::vector;
  return traits(column_type_of(type).value()).physical;
}

/// Returns the bytes that a row takes in the values of an array, or 0 for booleans and texts.
int64_t row_width(const arrow::DataType& type) {
  if (type.id() != arrow::Type::FIXED_SIZE_LIST) return std::max(type.byte_width(), 0);
  return static_cast<const arrow::FixedSizeListType&>(type).list_size() * sizeof(float);
}

Bitmap nulls_of(const Chunk& chunk, RowSelection rows) {
  if (!chunk.has_nulls()) return {};
  Bitmap nulls(rows.count, false);
  chunk.read_nulls(rows, nulls.words());
  return count_bits(nulls.words(), rows.count) > 0 ? nulls : Bitmap{};
}

/// Builds one array from parts. Numbers and vectors go to their places at once; texts wait until all sizes are known.
/// Threads may work on different parts at the same time.
class ColumnWriter {
 public:
  ColumnWriter(TypePtr type, std::span<const int64_t> part_rows)
      : type_(std::move(type)), physical_(physical_type_of(*type_)), row_width_(row_width(*type_)) {
    parts_.reserve(part_rows.size());
    for (int64_t rows : part_rows) parts_.push_back({.first = std::exchange(rows_, rows_ + rows), .count = rows});
    if (row_width_ > 0) values_ = allocate_buffer(rows_ * row_width_);
  }

  bool has_texts() const { return physical_ == PhysicalType::bytes; }

  void add(size_t part_number, ChunkRows source) {
    Part& part = parts_[part_number];
    const Chunk& chunk = *source.chunk;
    if (!can_read(chunk)) {
      throw Error{ErrorKind::invalid_data, "Stored ", traits(chunk.type()).name, " values cannot be read as ",
                  type_->ToString()};
    }
    part.nulls = nulls_of(chunk, source.rows);
    if (has_texts()) return measure_texts(part, std::move(source));
    if (physical_ == PhysicalType::boolean) {
      part.booleans = Bitmap(part.count, false);
      return chunk.read_booleans(source.rows, part.booleans.words());
    }
    write_values(chunk, source.rows, values_->mutable_data_as<char>() + part.first * row_width_);
  }

  /// Allocates the text buffers and returns the bytes of all texts. Call it after the last `add`, before `write_texts`.
  uint64_t make_room_for_texts() {
    uint64_t size = 0;
    for (Part& part : parts_) part.text_start = std::exchange(size, size + part.text_size);
    if (size > INT32_MAX && type_->id() == arrow::Type::STRING) type_ = arrow::large_utf8();
    if (size > INT32_MAX && type_->id() == arrow::Type::BINARY) type_ = arrow::large_binary();
    offset_width_ = arrow::is_binary_like(type_->id()) ? 4 : 8;
    values_ = allocate_buffer(size);
    offsets_ = allocate_buffer((rows_ + 1) * offset_width_);
    std::memset(offsets_->mutable_data(), 0, offset_width_);
    return size;
  }

  void write_texts(size_t part_number) {
    Part& part = parts_[part_number];
    auto [chunk, rows] = std::move(part.texts);
    std::span out(values_->mutable_data_as<char>() + part.text_start, part.text_size);
    char* ends = offsets_->mutable_data_as<char>() + (part.first + 1) * offset_width_;
    if (resolves_blobs(*chunk)) return write_blobs(*chunk, rows, out, part.text_start, ends);
    if (offset_width_ == 8) return chunk->read_texts(rows, out, part.text_start, ends);
    chunk->read_texts(rows, out, static_cast<uint32_t>(part.text_start), ends);
  }

  ArrayPtr finish() {
    BufferPtr validity = joined_validity();
    auto make = [&](TypePtr type, arrow::BufferVector buffers, arrow::ArrayDataVector children = {}) {
      return arrow::ArrayData::Make(std::move(type), rows_, std::move(buffers), std::move(children),
                                    validity ? arrow::kUnknownNullCount : 0);
    };
    if (type_->id() == arrow::Type::STRUCT) {
      return arrow::MakeArray(make(type_, {validity}, {make(type_->field(0)->type(), {validity, offsets_, values_})}));
    }
    if (type_->id() == arrow::Type::FIXED_SIZE_LIST) {
      ArrayPtr elements = make_array(arrow::float32(), values_->size() / sizeof(float), values_);
      return arrow::MakeArray(make(type_, {validity}, {elements->data()}));
    }
    if (has_texts()) return arrow::MakeArray(make(type_, {validity, offsets_, values_}));
    return make_array(type_, rows_, physical_ == PhysicalType::boolean ? joined_booleans() : values_, validity);
  }

 private:
  /// A part has bitmaps of its own, since neighbouring parts would race for a shared word of the result.
  struct Part {
    int64_t first;
    int64_t count;
    Bitmap nulls;
    Bitmap booleans;
    ChunkRows texts;
    uint64_t text_start = 0;
    uint64_t text_size = 0;
  };

  bool can_read(const Chunk& chunk) const {
    const ChunkLayout& layout = chunk.layout();
    if (layout.encoding == ChunkForm::absent) return true;
    if (layout.physical != physical_) return false;
    if (type_->id() == arrow::Type::STRUCT) return chunk.type() == ColumnType::blob;
    if (type_->id() == arrow::Type::FIXED_SIZE_LIST) return layout.dimension == row_width_ / sizeof(float);
    return type_->id() != arrow::Type::FIXED_SIZE_BINARY || std::cmp_equal(layout.width, row_width_);
  }

  void write_values(const Chunk& chunk, RowSelection rows, char* out) const {
    if (chunk.encoding() == ChunkForm::absent) return void(std::memset(out, 0, rows.count * row_width_));
    switch (type_->id()) {
      case arrow::Type::DOUBLE:
        return chunk.read(rows, reinterpret_cast<double*>(out));
      case arrow::Type::DATE32:
        return write_dates(chunk, rows, reinterpret_cast<int32_t*>(out));
      case arrow::Type::FIXED_SIZE_LIST:
        return chunk.read_vectors(rows, reinterpret_cast<float*>(out));
      case arrow::Type::FIXED_SIZE_BINARY:
        for (int64_t i = 0; i < rows.count; ++i) {
          chunk.layout().values.copy(out + i * row_width_, row_width_, rows[i] * row_width_);
        }
        return;
      default:
        return chunk.read(rows, reinterpret_cast<int64_t*>(out));
    }
  }

  static void write_dates(const Chunk& chunk, RowSelection rows, int32_t* out) {
    int64_t days[1024];
    for (int64_t done = 0; done < rows.count; done += std::ssize(days)) {
      int64_t count = std::min(std::ssize(days), rows.count - done);
      chunk.read(rows.slice(done, count), days);
      std::copy_n(days, count, out + done);
    }
  }

  bool resolves_blobs(const Chunk& chunk) const { return chunk.blobs() && type_->id() != arrow::Type::STRUCT; }

  void measure_texts(Part& part, ChunkRows source) {
    auto& [chunk, rows] = source;
    if (resolves_blobs(*chunk)) {
      for (int64_t i = 0; i < rows.count; ++i) {
        if (!chunk->is_null(rows[i])) part.text_size += chunk->blobs()->length(chunk->text(rows[i]));
      }
    } else {
      if (chunk->is_decompressed() && parts_.size() > 1) {
        source = {std::make_shared<Chunk>(chunk->to_arrow(rows, type_)), {0, rows.count}};
      }
      part.text_size = chunk->text_size(rows);
    }
    part.texts = std::move(source);
  }

  static void write_blobs(const Chunk& chunk, RowSelection rows, std::span<char> out, uint64_t start, char* ends) {
    uint64_t size = 0;
    for (int64_t i = 0; i < rows.count; ++i) {
      if (!chunk.is_null(rows[i])) size += chunk.blobs()->read_blob_bytes(chunk.text(rows[i]), out.data() + size);
      store(ends + i * sizeof(uint64_t), start + size);
    }
  }

  BufferPtr joined_validity() const {
    Bitmap valid;
    for (const Part& part : parts_) {
      if (!part.nulls) continue;
      if (!valid) valid = Bitmap(rows_, true);
      arrow::internal::InvertBitmap(part.nulls.buffer()->data(), 0, part.count, valid.buffer()->mutable_data(),
                                    part.first);
    }
    return valid.buffer();
  }

  BufferPtr joined_booleans() const {
    BufferPtr bits = Bitmap(rows_, false).buffer();
    for (const Part& part : parts_) {
      arrow::internal::CopyBitmap(part.booleans.buffer()->data(), 0, part.count, bits->mutable_data(), part.first);
    }
    return bits;
  }

  TypePtr type_;
  PhysicalType physical_;
  int64_t row_width_;
  int64_t offset_width_ = 0;
  int64_t rows_ = 0;
  std::vector<Part> parts_;
  BufferPtr values_;
  BufferPtr offsets_;
};

}  // namespace

std::vector<ArrayPtr> columns_to_arrow(std::span<const TypePtr> types, std::span<const int64_t> part_rows,
                                       FunctionRef<std::vector<ChunkRows>(size_t part)> open_part,
                                       CallContext& context) {
  std::vector<ColumnWriter> writers;
  writers.reserve(types.size());
  for (const TypePtr& type : types) writers.emplace_back(type, part_rows);
  const int64_t rows = std::reduce(part_rows.begin(), part_rows.end());
  parallel_for_rows(context, rows + kRowsLikeOpeningAPart * part_rows.size(), part_rows.size(), [&](size_t part) {
    std::vector<ChunkRows> sources = open_part(part);
    for (size_t column = 0; column < writers.size(); ++column) writers[column].add(part, std::move(sources[column]));
  });

  auto text_writers = writers | std::views::filter(&ColumnWriter::has_texts);
  uint64_t text_bytes = 0;
  for (ColumnWriter& writer : text_writers) text_bytes += writer.make_room_for_texts();
  parallel_for_rows(context, rows + text_bytes / kBytesLikeARow, text_writers.empty() ? 0 : part_rows.size(),
                    [&](size_t part) {
                      for (ColumnWriter& writer : text_writers) writer.write_texts(part);
                    });

  std::vector<ArrayPtr> arrays;
  for (ColumnWriter& writer : writers) arrays.push_back(writer.finish());
  return arrays;
}

ArrayPtr Chunk::to_arrow(RowSelection rows, const TypePtr& type, bool allow_dictionary) const {
  if (array_ && array_->type()->Equals(type)) return take_rows(*array_, rows);
  if (allow_dictionary && encoding() == ChunkForm::dictionary && is_text(type_) && !array_ &&
      rows.count >= std::max<int64_t>(kFewestRowsForDictionary, code_count() - 1) &&
      offset(code_count() - 1) <= INT32_MAX) {
    return to_dictionary(rows);
  }
  ColumnWriter writer(type, {&rows.count, 1});
  writer.add(0, {ChunkPtr(ChunkPtr{}, this), rows});
  if (writer.has_texts()) {
    writer.make_room_for_texts();
    writer.write_texts(0);
  }
  return writer.finish();
}

ArrayPtr Chunk::to_dictionary(RowSelection rows) const {
  static const TypePtr kType = arrow::dictionary(arrow::uint32(), arrow::utf8());
  const ArrayPtr& entries = dictionary_.get([&]() -> ArrayPtr {
    BufferPtr offsets = allocate_buffer(layout_.offsets.size());
    layout_.offsets.copy(offsets->mutable_data_as<char>(), layout_.offsets.size());
    // Normalised entries lie in memory of the chunk's own, which the array may outlive.
    BufferPtr bytes = owned_.empty() ? arrow::SliceBuffer(body_, layout_.entries.data() - body_->data_as<char>(),
                                                          layout_.entries.size())
                                     : arrow::Buffer::FromString(std::string(layout_.entries));
    return std::make_shared<arrow::StringArray>(code_count() - 1, offsets, bytes);
  });

  FixedWriter<uint32_t> keys(arrow::uint32(), rows.count);
  read_codes(rows, keys.data());
  for (uint32_t& key : std::span(keys.data(), rows.count)) key -= key != 0;
  Bitmap valid = nulls_of(*this, rows);
  for (size_t i = 0; valid && i < words_for_bits(rows.count); ++i) valid.words()[i] = ~valid.words()[i];
  return std::make_shared<arrow::DictionaryArray>(kType, keys.finish(valid.buffer()), entries);
}

}  // namespace quorvane
