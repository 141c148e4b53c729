// Builds Arrow arrays in place: one allocation from Arrow's pool and no status to check for each row.
// Every writer is used once: `finish` hands its buffers over.
#pragma once

#include <arrow/type_fwd.h>

#include <cstdint>
#include <cstring>
#include <optional>
#include <string_view>
#include <vector>

#include "base/arrow.h"
#include "base/bits.h"
#include "base/call_context.h"

namespace quorvane {

/// Returns an array of a fixed-width type over the buffers. Without `validity` no row is NULL.
ArrayPtr make_array(TypePtr, int64_t rows, BufferPtr values, BufferPtr validity = nullptr);

/// Returns an array of NULLs.
ArrayPtr make_null_array(const TypePtr&, int64_t rows);

/// Returns a batch with the fields of `schema`, except that each takes the type that its column has.
BatchPtr make_batch(ArrowSchemaPtr schema, int64_t rows, std::vector<ArrayPtr> columns);

/// Copies a text and returns the end of the copy. A copy of fixed length is two instructions, so a short text is
/// copied as 32 bytes if both the source and the destination have that much room before their ends.
inline char* copy_text(std::string_view text, const char* source_end, char* out, const char* out_end) {
  constexpr ptrdiff_t kShort = 32;
  if (std::ssize(text) <= kShort && out_end - out >= kShort && source_end - text.data() >= kShort)
    std::memcpy(out, text.data(), kShort);
  else
    text.copy(out, text.size());
  return out + text.size();
}

/// A bitmap in the layout of base/bits.h, in a buffer that an array can take over.
class Bitmap {
 public:
  Bitmap() = default;
  Bitmap(int64_t bits, bool value);

  explicit operator bool() const { return words_; }
  uint64_t* words() const { return words_; }
  const BufferPtr& buffer() const { return buffer_; }

 private:
  BufferPtr buffer_;
  uint64_t* words_ = nullptr;
};

/// Builds the validity bitmap of an array. It allocates at the first NULL, so it is not thread-safe.
class NullMarks {
 public:
  explicit NullMarks(int64_t rows) : rows_(rows) {}

  void mark(int64_t row) {
    if (!valid_) valid_ = Bitmap(rows_, true);
    clear_bit(valid_.words(), row);
  }

  /// Returns null if no row was marked.
  const BufferPtr& validity() const { return valid_.buffer(); }

 private:
  int64_t rows_;
  Bitmap valid_;
};

/// Writes numbers, dates or timestamps of the width of T in any order. Every row must be written.
template <class T>
class FixedWriter {
 public:
  FixedWriter(TypePtr type, int64_t rows)
      : type_(std::move(type)),
        rows_(rows),
        buffer_(allocate_buffer(rows * sizeof(T))),
        values_(static_cast<T*>(writable_bytes(buffer_))),
        nulls_(rows) {}

  T* data() { return values_; }
  T& operator[](int64_t row) { return values_[row]; }

  void set_null(int64_t row) {
    values_[row] = T{};
    nulls_.mark(row);
  }

  ArrayPtr finish() { return finish(nulls_.validity()); }

  /// Uses a validity bitmap that was built elsewhere.
  ArrayPtr finish(BufferPtr validity) { return make_array(type_, rows_, std::move(buffer_), std::move(validity)); }

 private:
  TypePtr type_;
  int64_t rows_;
  BufferPtr buffer_;
  T* values_;
  NullMarks nulls_;
};

/// Writes booleans in any order. Rows that aren't written are false.
class BoolWriter {
 public:
  explicit BoolWriter(int64_t rows) : rows_(rows), values_(rows, false), nulls_(rows) {}

  uint64_t* words() { return values_.words(); }
  void set(int64_t row, bool value) { words()[row / 64] |= uint64_t{value} << (row % 64); }
  void set_null(int64_t row) { nulls_.mark(row); }

  ArrayPtr finish() { return finish(nulls_.validity()); }
  ArrayPtr finish(BufferPtr validity);

 private:
  int64_t rows_;
  Bitmap values_;
  NullMarks nulls_;
};

/// Writes texts or bytes row after row, each in any number of appends.
///
/// Sizes are checked before memory is taken: a cell of 2 GiB is an error, and if a budget is given,
/// whatever exceeds 64 MiB is charged to it while the writer lives.
class TextWriter {
 public:
  /// Makes room for at most `rows` cells; `expected_bytes` is only a guess at their total size.
  explicit TextWriter(int64_t rows, size_t expected_bytes = 0, QueryMemoryBudget* = nullptr);

  void add(std::string_view cell) {
    append(cell);
    end_cell();
  }

  /// Adds a NULL, and drops what was appended to the open cell.
  void add_null() {
    size_ = cell_start_;
    nulls_.mark(row_);
    end_cell();
  }

  void append(std::string_view piece) {
    if (!piece.empty()) std::memcpy(extend(piece.size()), piece.data(), piece.size());
  }
  void append(char byte) { *extend(1) = byte; }
  void append_repeated(std::string_view piece, uint64_t times);

  /// Makes room for so many more bytes in the open cell, or throws.
  void reserve(size_t bytes) {
    if (bytes > capacity_ - size_) grow(bytes);
  }

  /// Lengthens the open cell and returns the new bytes for the caller to fill before the next call.
  char* extend(size_t bytes) {
    reserve(bytes);
    size_ += bytes;
    return bytes_ + size_ - bytes;
  }

  /// Removes the last bytes of the open cell.
  void shorten(size_t bytes) { size_ -= bytes; }

  void end_cell() {
    if (size_ - cell_start_ > kLongestCell) refuse_cell();
    cell_start_ = size_;
    offsets_[++row_] = static_cast<uint32_t>(size_);
  }

  /// Returns the ended cells as Utf8, or as LargeUtf8 if together they are too long for that.
  ArrayPtr finish();
  /// Returns them as Binary or LargeBinary.
  ArrayPtr finish_bytes();

 private:
  static constexpr size_t kLongestCell = INT32_MAX;

  void grow(size_t bytes);
  [[noreturn]] static void refuse_cell();
  ArrayPtr finish_as(const TypePtr& small, const TypePtr& large);

  BufferPtr offsets_buffer_;
  uint32_t* offsets_;  // These may wrap around: cells are below 2 GiB, so the differences stay right.
  BufferPtr bytes_buffer_;
  char* bytes_ = nullptr;
  size_t size_ = 0;
  size_t capacity_ = 0;
  size_t cell_start_ = 0;
  int64_t row_ = 0;
  NullMarks nulls_;
  std::optional<MemoryCharge> charge_;
};

}  // namespace quorvane
