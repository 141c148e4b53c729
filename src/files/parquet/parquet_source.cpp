#include "files/parquet/parquet_source.h"

#include <arrow/array.h>
#include <arrow/array/util.h>
#include <arrow/buffer.h>
#include <arrow/scalar.h>

#include <algorithm>

#include "base/bytes.h"
#include "base/error.h"
#include "base/parallel.h"
#include "data/cell.h"
#include "files/input/file_table.h"

namespace quorvane {
namespace {

/// Lends an InputFile to Arrow, which reads it only at given positions.
class ArrowInput final : public arrow::io::RandomAccessFile {
 public:
  explicit ArrowInput(InputFile file) : file_(std::move(file)) {}

  arrow::Result<int64_t> GetSize() override { return file_.size(); }

  arrow::Result<int64_t> ReadAt(int64_t position, int64_t length, void* out) override {
    return ReadAt(position, length, true, out);
  }
  arrow::Result<BufferPtr> ReadAt(int64_t position, int64_t length) override { return ReadAt(position, length, true); }

  arrow::Result<int64_t> ReadAt(int64_t position, int64_t length, bool allows_short_read, void* out) override try {
    const int64_t available = available_of(position, length);
    if (available != length && !allows_short_read) return arrow::Status::IOError("the data ends unexpectedly");
    file_.read_into(position, static_cast<char*>(out), available);
    return available;
  } catch (const Error& error) {
    return arrow::Status::IOError(error.what());
  }

  arrow::Result<BufferPtr> ReadAt(int64_t position, int64_t length, bool allows_short_read) override {
    ARROW_ASSIGN_OR_RAISE(BufferPtr buffer, arrow::AllocateBuffer(available_of(position, length)));
    ARROW_RETURN_NOT_OK(ReadAt(position, length, allows_short_read, buffer->mutable_data()));
    return buffer;
  }

  arrow::Status Close() override { return arrow::Status::OK(); }
  bool closed() const override { return false; }
  arrow::Result<int64_t> Tell() const override { return has_no_position(); }
  arrow::Status Seek(int64_t) override { return has_no_position(); }
  arrow::Result<int64_t> Read(int64_t, void*) override { return has_no_position(); }
  arrow::Result<BufferPtr> Read(int64_t) override { return has_no_position(); }

 private:
  static arrow::Status has_no_position() { return arrow::Status::NotImplemented("a read without a position"); }

  int64_t available_of(int64_t position, int64_t length) const {
    const int64_t size = file_.size();
    return position < 0 || position > size ? 0 : std::clamp<int64_t>(length, 0, size - position);
  }

  InputFile file_;
};

/// A file ends with its metadata, the 4-byte length of that, and "PAR1".
arrow::Status check_footer(const InputFile& file) {
  constexpr uint64_t kFooterBytes = 8;
  auto too_small = [&](uint64_t needed) {
    return arrow::Status::IOError("EOF: Parquet file too small. Size is ", file.size(), " but need ", needed);
  };
  if (file.size() < kFooterBytes) return too_small(kFooterBytes);
  const std::string footer = file.read(file.size() - kFooterBytes, kFooterBytes);
  if (footer.ends_with("PARE"))
    return arrow::Status::IOError("Parquet error: Files with an encrypted footer are not supported");
  if (!footer.ends_with("PAR1")) return arrow::Status::IOError("Parquet error: Invalid Parquet file. Corrupt footer");
  const uint64_t needed = load<uint32_t>(footer.data()) + kFooterBytes;
  return needed > file.size() ? too_small(needed) : arrow::Status::OK();
}

[[noreturn]] void fail(std::string_view failure, std::string_view reason) {
  throw Error{ErrorKind::invalid_data, failure, "Parquet error: ", is_utf8(reason) ? reason : "the file is damaged"};
}

template <class T>
T or_fail(arrow::Result<T> result, std::string_view failure) {
  if (!result.ok()) fail(failure, result.status().message());
  return std::move(result).ValueUnsafe();
}

}  // namespace

ParquetSource::ParquetSource(const std::string& path, ParquetMessages messages) : path_(path), messages_(messages) {
  InputFile input(path, messages.format_name);
  if (const arrow::Status footer = check_footer(input); !footer.ok())
    throw Error{ErrorKind::invalid_data, messages.footer_failure, footer.message()};
  file_ = or_fail(parquet_library().open(std::make_shared<ArrowInput>(std::move(input))), messages.footer_failure);
  schema_ = file_->schema();
  if (schema_->fields().size() > kMostFileColumns) refuse_too_many_columns(path);
  for (const auto& field : schema_->fields())
    if (!is_utf8(field->name())) fail(messages.footer_failure, "a column name is not valid UTF-8");
  for (int64_t rows : file_->group_rows()) {
    if (rows < 0 || rows > INT64_MAX - first_rows_.back()) fail(messages.footer_failure, "invalid number of rows");
    first_rows_.push_back(first_rows_.back() + rows);
  }
}

std::optional<std::pair<Value, Value>> ParquetSource::bounds(size_t group, int field) const {
  const TypePtr& type = schema_->field(field)->type();
  const bool is_trusted = arrow::is_integer(type->id()) || type->id() == arrow::Type::FLOAT ||
                          type->id() == arrow::Type::DOUBLE || type->id() == arrow::Type::DATE32;
  const auto [min, max] = is_trusted ? file_->bounds(group, field) : ParquetFile::Bounds{};
  if (!min || !max || !min->type->Equals(*type) || !min->is_valid || !max->is_valid) return std::nullopt;
  auto value_of = [](const arrow::Scalar& bound) {
    return value_from_array(*take(arrow::MakeArrayFromScalar(bound, 1)), 0);
  };
  return std::pair(value_of(*min), value_of(*max));
}

void ParquetSource::read(size_t group, const std::vector<int>& fields, int64_t batch_rows, Convert convert, Visit visit,
                         CallContext& context) const {
  const int64_t end = first_rows_[group + 1];
  if (first_rows_[group] == end) return;
  const ParquetFile::Columns columns = or_fail(file_->open_columns(group, fields, batch_rows), messages_.open_failure);

  // Arrow cuts a batch short where its text would pass 2 GiB, so the columns need not keep in step.
  std::vector<ArrayPtr> pending(fields.size());
  for (int64_t row = first_rows_[group]; row < end;) {
    context.check_cancelled();
    parallel_for_rows(context, std::min(batch_rows, end - row), fields.size(), [&](size_t i) {
      if (pending[i]) return;
      const ArrayPtr values = or_fail(columns[i]->next(), messages_.decode_failure);
      if (!values || values->length() == 0 || values->length() > end - row)
        fail(messages_.decode_failure, "a column does not have the rows of its row group");
      pending[i] = convert(i, values, row);
    });
    const int64_t rows = std::ranges::min(pending, {}, &arrow::Array::length)->length();
    std::vector<ArrayPtr> arrays;
    for (ArrayPtr& values : pending) {
      const bool is_whole = values->length() == rows;
      arrays.push_back(is_whole ? values : values->Slice(0, rows));
      values = is_whole ? nullptr : values->Slice(rows);
    }
    if (!visit(std::move(arrays))) return;
    row += rows;
  }
}

}  // namespace quorvane
