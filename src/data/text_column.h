// Reads an Arrow array of texts or bytes whatever its encoding: 32- or 64-bit offsets, plain or as
// a dictionary with keys of any width. It borrows the array's buffers.
#pragma once

#include <arrow/type_fwd.h>

#include <cstdint>
#include <string_view>

#include "base/arrow.h"

namespace quorvane {

/// Tells whether the type is Utf8, LargeUtf8 or a dictionary of them.
bool is_text(const arrow::DataType&);

/// Tells whether the type is Binary, LargeBinary or a dictionary of them.
bool is_bytes(const arrow::DataType&);

/// Returns the type without its encoding: a dictionary's value type, Utf8 for all text, Binary for all bytes.
TypePtr plain_type(const TypePtr&);

/// Does the same, but leaves blobs LargeBinary, as results show them whatever their size.
TypePtr shown_type(const TypePtr&);

/// Returns the length of all cells of a column of text or bytes, and 0 for any other.
uint64_t text_bytes(const arrow::Array&);

class TextColumn {
 public:
  explicit TextColumn(const arrow::Array&);

  int64_t size() const { return size_; }
  bool may_have_nulls() const { return validity_.bits || entry_validity_.bits; }

  /// Counts a key that names a NULL entry as NULL too.
  bool is_null(int64_t row) const {
    return validity_.is_clear(row) || (entry_validity_.bits && entry_validity_.is_clear(key(row)));
  }

  /// Returns the text of a row, which must not be NULL.
  std::string_view operator[](int64_t row) const { return entry(is_dictionary() ? key(row) : row); }

  bool is_dictionary() const { return key_width_ != 0; }

  /// Returns the number of the entry that a row of a dictionary names. Two entries may hold the same text.
  int64_t key(int64_t row) const {
    switch (key_width_) {
      case 1:
        return static_cast<const uint8_t*>(keys_)[row];
      case 2:
        return static_cast<const uint16_t*>(keys_)[row];
      case 4:
        return static_cast<const uint32_t*>(keys_)[row];
      default:
        return static_cast<const int64_t*>(keys_)[row];
    }
  }

  /// The entries are the dictionary's texts; in a plain array every row is its own entry.
  int64_t entry_count() const { return entry_count_; }
  std::string_view entry(int64_t number) const {
    int64_t start = entry_start(number);
    return {bytes_ + start, static_cast<size_t>(entry_start(number + 1) - start)};
  }

  /// The entries are contiguous in `bytes()`; the last ends at `entry_start(entry_count())`.
  const char* bytes() const { return bytes_; }
  int64_t entry_start(int64_t number) const {
    return large_ ? static_cast<const int64_t*>(offsets_)[number] : static_cast<const int32_t*>(offsets_)[number];
  }

  /// Returns the bytes of all entries.
  std::string_view all_entries() const {
    return {bytes_ + entry_start(0), static_cast<size_t>(entry_start(entry_count_) - entry_start(0))};
  }

 private:
  struct Validity {
    const uint8_t* bits = nullptr;
    int64_t offset = 0;

    bool is_clear(int64_t i) const { return bits && !(bits[(offset + i) >> 3] >> ((offset + i) & 7) & 1); }
  };

  static Validity validity_of(const arrow::ArrayData&);

  int64_t size_;
  int64_t entry_count_;
  Validity validity_;
  Validity entry_validity_;
  const void* keys_ = nullptr;
  const void* offsets_;
  const char* bytes_;
  int key_width_ = 0;
  bool large_;
};

}  // namespace quorvane
