#include "data/take_rows.h"

#include <arrow/array.h>
#include <arrow/compute/api_vector.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <numeric>

#include "base/error.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "base/prefetch.h"
#include "data/array_writer.h"
#include "data/text_column.h"

namespace quorvane {
namespace {

/// A multiple of 64, so that no two tasks write to one word of a bitmap.
constexpr size_t kRowsPerTask = 32768;

struct Extent {
  uint32_t end;  // One past the highest row.
  bool has_missing;
};

template <class Index>
QUORVANE_HOT_LOOP Extent extent_of(const Index* rows, size_t count) {
  uint32_t end = 0, missing = 0;
  for (size_t i = 0; i < count; ++i) {
    uint32_t next = rows[i] + 1u;  // For kNoRow, that is 0.
    end = std::max(end, next);
    missing |= next == 0;
  }
  return {end, missing != 0};
}

/// Tells whether a selection vector has so few gaps that the branch of `copy_stretches` is predictable.
bool has_few_gaps(std::span<const uint16_t> rows) {
  return !rows.empty() && size_t(rows.back() - rows.front()) < rows.size() + rows.size() / 32;
}

/// Gathers the rows of a selection vector, and copies each stretch without a gap in one piece.
template <class Word>
void copy_stretches(const Word* from, std::span<const uint16_t> rows, Word* __restrict out) {
  constexpr size_t kStretch = 8;
  size_t i = 0;
  for (; i + kStretch <= rows.size(); i += kStretch) {
    prefetch_ahead(from + rows[i]);
    if (rows[i + kStretch - 1] - rows[i] == kStretch - 1)
      std::memcpy(out + i, from + rows[i], kStretch * sizeof(Word));
    else
      for (size_t j = i; j < i + kStretch; ++j) out[j] = from[rows[j]];
  }
  for (; i < rows.size(); ++i) out[i] = from[rows[i]];
}

/// Gathers one list of rows from any number of arrays. A list of 16-bit rows is a selection vector, so it ascends.
template <class Index>
class Gatherer {
 public:
  /// Works in parallel if `context` is not null.
  Gatherer(std::span<const Index> rows, int64_t first, CallContext* context)
      : rows_(rows), first_(first), context_(context), extent_(extent_of(rows.data(), rows.size())) {}

  ArrayPtr from(const arrow::Array& array) const {
    if (extent_.end > 0 && first_ + extent_.end > array.length())
      throw Error{ErrorKind::other, "Cannot take row ", first_ + extent_.end - 1, " of ", array.length()};
    const arrow::ArrayData& data = *array.data();
    arrow::Type::type id = array.type_id();
    if (array.length() == 0 || id == arrow::Type::NA) return make_null_array(array.type(), size());
    if (arrow::is_base_binary_like(id)) return texts(array);
    if (id == arrow::Type::BOOL) return make_array(data.type, size(), bits(data, 1), validity(data));

    BufferPtr values = arrow::is_fixed_width(id) ? fixed_values(data) : nullptr;
    if (!values) return nested(array);
    auto result = arrow::ArrayData::Make(data.type, size(), {validity(data), std::move(values)});
    result->dictionary = data.dictionary;
    return arrow::MakeArray(result);
  }

 private:
  int64_t size() const { return rows_.size(); }
  size_t task_count() const { return divide_up(rows_.size(), kRowsPerTask); }
  bool is_missing(size_t i) const { return sizeof(Index) == sizeof kNoRow && rows_[i] == kNoRow; }

  void in_tasks(FunctionRef<void(size_t begin, size_t end)> run) const {
    auto task = [&](size_t i) { run(i * kRowsPerTask, std::min((i + 1) * kRowsPerTask, rows_.size())); };
    if (context_ && task_count() > 1) return parallel_for(*context_, task_count(), task);
    for (size_t i = 0; i < task_count(); ++i) task(i);
  }

  /// Gathers from one of the array's bitmaps; one that is absent counts as all ones.
  BufferPtr bits(const arrow::ArrayData& data, int buffer) const {
    const auto* from = data.GetValues<uint8_t>(buffer, 0);
    int64_t first = data.offset + first_;
    Bitmap out(size(), false);
    in_tasks([&](size_t begin, size_t end) {
      for (size_t start = begin; start < end; start += 64) {
        uint64_t word = 0;
        for (size_t i = start; i < std::min(start + 64, end); ++i)
          word |= uint64_t{!is_missing(i) && (!from || arrow::bit_util::GetBit(from, first + rows_[i]))} << (i % 64);
        out.words()[start / 64] = word;
      }
    });
    return out.buffer();
  }

  BufferPtr validity(const arrow::ArrayData& data) const {
    return extent_.has_missing || data.MayHaveNulls() ? bits(data, 0) : nullptr;
  }

  BufferPtr fixed_values(const arrow::ArrayData& data) const {
    switch (data.type->byte_width()) {
      case 1:
        return words<uint8_t>(data);
      case 2:
        return words<uint16_t>(data);
      case 4:
        return words<uint32_t>(data);
      case 8:
        return words<uint64_t>(data);
      default:
        return nullptr;
    }
  }

  template <class Word>
  BufferPtr words(const arrow::ArrayData& data) const {
    BufferPtr buffer = allocate_buffer(size() * sizeof(Word));
    in_tasks([&](size_t begin, size_t end) {
      const Word* from = data.GetValues<Word>(1) + first_;
      const Index* rows = rows_.data();
      Word* out = buffer->mutable_data_as<Word>();
      if constexpr (std::is_same_v<Index, uint16_t>)
        if (const auto own = rows_.subspan(begin, end - begin); has_few_gaps(own))
          return copy_stretches(from, own, out + begin);
      if (extent_.has_missing)
        for (size_t i = begin; i < end; ++i) out[i] = is_missing(i) ? 0 : from[rows[i]];
      else
        for (size_t i = begin; i < end; ++i) out[i] = from[rows[i]];
    });
    return buffer;
  }

  std::string_view text_at(const TextColumn& column, size_t i) const {
    return is_missing(i) ? column.all_entries().substr(0, 0) : column.entry(first_ + rows_[i]);
  }

  ArrayPtr texts(const arrow::Array& array) const {
    const TextColumn column(array);
    std::vector<int64_t> starts(task_count() + 1);
    in_tasks([&](size_t begin, size_t end) {
      int64_t bytes = 0;
      for (size_t i = begin; i < end; ++i) bytes += text_at(column, i).size();
      starts[begin / kRowsPerTask + 1] = bytes;
    });
    std::partial_sum(starts.begin(), starts.end(), starts.begin());

    if (starts.back() <= INT32_MAX && !arrow::is_large_binary_like(array.type_id()))
      return copy_texts<int32_t>(array, starts, array.type());
    return copy_texts<int64_t>(array, starts, is_text(*array.type()) ? arrow::large_utf8() : arrow::large_binary());
  }

  /// `starts` holds the output offset of each task's bytes.
  template <class Offset>
  ArrayPtr copy_texts(const arrow::Array& array, std::span<const int64_t> starts, const TypePtr& type) const {
    BufferPtr offsets_buffer = allocate_buffer((size() + 1) * sizeof(Offset));
    BufferPtr bytes_buffer = allocate_buffer(starts.back());
    auto* offsets = offsets_buffer->mutable_data_as<Offset>();
    auto* bytes = bytes_buffer->mutable_data_as<char>();
    offsets[0] = 0;
    in_tasks([&](size_t begin, size_t end) {
      const TextColumn column(array);
      const char* source_end = column.all_entries().end();
      char* out = bytes + starts[begin / kRowsPerTask];
      const char* out_end = bytes + starts[begin / kRowsPerTask + 1];
      for (size_t i = begin; i < end; ++i) {
        out = copy_text(text_at(column, i), source_end, out, out_end);
        offsets[i + 1] = static_cast<Offset>(out - bytes);
      }
    });
    return arrow::MakeArray(
        arrow::ArrayData::Make(type, size(), {validity(*array.data()), offsets_buffer, bytes_buffer}));
  }

  ArrayPtr nested(const arrow::Array& array) const {
    FixedWriter<int64_t> indices(arrow::int64(), size());
    for (int64_t i = 0; i < size(); ++i) {
      if (is_missing(i))
        indices.set_null(i);
      else
        indices[i] = first_ + rows_[i];
    }
    return take(arrow::compute::Take(array, *indices.finish(), arrow::compute::TakeOptions::NoBoundsCheck()));
  }

  std::span<const Index> rows_;
  int64_t first_;
  CallContext* context_;
  Extent extent_;
};

}  // namespace

ArrayPtr take_rows(const arrow::Array& array, const RowSelection& rows) {
  if (!rows.selected) return array.Slice(rows.first, rows.count);
  return Gatherer(std::span(rows.selected, rows.count), rows.first, nullptr).from(array);
}

ArrayPtr take_rows(const arrow::Array& array, std::span<const uint32_t> rows) {
  return Gatherer(rows, 0, nullptr).from(array);
}

ArrayPtr take_rows(const arrow::Array& array, std::span<const uint32_t> rows, CallContext& context) {
  return Gatherer(rows, 0, &context).from(array);
}

BatchPtr take_rows(const arrow::RecordBatch& batch, std::span<const uint32_t> rows, CallContext& context) {
  Gatherer gatherer(rows, 0, &context);
  arrow::ArrayVector columns;
  for (const ArrayPtr& column : batch.columns()) columns.push_back(gatherer.from(*column));
  return make_batch(batch.schema(), rows.size(), std::move(columns));
}

ArrayPtr refer_to_rows(const ArrayPtr& array, std::span<const uint32_t> rows) {
  if (!arrow::is_string(array->type_id()) || array->length() == 0 || array->length() > INT32_MAX)
    return take_rows(*array, rows);
  const TextColumn entries(*array);
  const bool may_have_nulls = array->null_count() > 0 || extent_of(rows.data(), rows.size()).has_missing;
  auto with_keys = [&]<class Key>(Key, const TypePtr& type) {
    FixedWriter<Key> keys(type, rows.size());
    std::ranges::copy(rows, keys.data());
    for (size_t i = 0; may_have_nulls && i < rows.size(); ++i)
      if (rows[i] == kNoRow || entries.is_null(rows[i])) keys.set_null(i);
    return std::make_shared<arrow::DictionaryArray>(arrow::dictionary(type, array->type()), keys.finish(), array);
  };
  // Narrow keys stay in the cache when a join gathers them at random.
  return array->length() <= INT8_MAX ? with_keys(int8_t{}, arrow::int8()) : with_keys(int32_t{}, arrow::int32());
}

std::vector<uint32_t> dictionary_keys(const arrow::Array& array, uint32_t for_null) {
  const arrow::ArrayData& data = *array.data();
  auto widened = [&]<class Key>(const Key* keys) { return std::vector<uint32_t>(keys, keys + data.length); };
  int width = data.type->byte_width();
  std::vector<uint32_t> keys = width == 1   ? widened(data.GetValues<uint8_t>(1))
                               : width == 2 ? widened(data.GetValues<uint16_t>(1))
                               : width == 4 ? widened(data.GetValues<uint32_t>(1))
                                            : widened(data.GetValues<uint64_t>(1));
  if (data.MayHaveNulls())
    for (size_t i = 0; i < keys.size(); ++i) keys[i] = array.IsNull(i) ? for_null : keys[i];
  return keys;
}

ArrayPtr without_dictionary(const ArrayPtr& array) {
  if (array->type_id() != arrow::Type::DICTIONARY) return array;
  return take_rows(*arrow::MakeArray(array->data()->dictionary), dictionary_keys(*array));
}

}  // namespace quorvane
