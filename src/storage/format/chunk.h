// One column of one segment, as it is encoded. It is checked once, when it is opened; after that no access to a row
// below `rows()` can fail or leave its bytes, and all its texts are UTF-8. It is immutable: any thread may read it.
//
// Only the NULL bits say whether a row is NULL. What the reading functions give for such a row means nothing.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "base/arrow.h"
#include "base/bytes.h"
#include "base/lazy.h"
#include "data/rows.h"
#include "storage/format/chunk_layout.h"

namespace quorvane {

class BlobStore;

class Chunk {
 public:
  /// Makes a chunk of NULLs, of whatever type.
  explicit Chunk(uint32_t rows) : rows_(rows) {}

  /// Looks at an array in the type that its column is read in; text and bytes may have any encoding.
  explicit Chunk(ArrayPtr);

  /// Checks a chunk that lies in `body`. `nulls` has a bit for each row, set for NULL, or is null.
  Chunk(BufferPtr body, const ChunkLayout&, const char* nulls, uint32_t rows, ColumnType,
        std::shared_ptr<const BlobStore> = nullptr);

  uint32_t rows() const { return rows_; }
  Encoding encoding() const { return layout_.encoding; }

  /// Shows the encoded form. It covers every row; booleans are always plain, and every code names an entry.
  const ChunkLayout& layout() const { return layout_; }

  /// Is exact: it tells whether some row is NULL.
  bool has_nulls() const { return nulls_ || encoding() == Encoding::absent; }
  bool is_null(int64_t row) const { return nulls_ ? nulls_[row / 8] >> (row % 8) & 1 : has_nulls(); }

  // These write `rows.count` values, or as many bits in whole words with the spare bits clear.

  void read_nulls(Rows, uint64_t* bits) const;
  void read_booleans(Rows, uint64_t* bits) const;
  /// Reads integers, timestamps, dates and ids.
  void read(Rows, int64_t* out) const;
  void read(Rows, double* out) const;
  /// Reads value - base from a bit-packed chunk whose width is at most 32.
  void read_differences(Rows, uint32_t* out) const;
  /// Reads the codes of a dictionary.
  void read_codes(Rows, uint32_t* out) const;
  /// Decodes vectors, `layout().dimension` floats each.
  void read_vectors(Rows, float* out) const;

  /// Returns the text or the bytes of a row. For a stored blob that is its descriptor.
  std::string_view text(int64_t row) const {
    if (encoding() == Encoding::plain) return text_number(row);
    return encoding() == Encoding::dictionary ? entry(code(row)) : std::string_view{};
  }

  uint32_t code(int64_t row) const {
    const char* code = layout_.values.data() + row * layout_.width;
    return layout_.width == 1 ? load<uint8_t>(code) : layout_.width == 2 ? load<uint16_t>(code) : load<uint32_t>(code);
  }

  /// Returns the bound of a text dictionary's codes. Code 0 is the empty text, and only NULL rows have it.
  uint32_t code_count() const { return static_cast<uint32_t>(layout_.offsets.size() / sizeof(uint32_t)); }
  std::string_view entry(uint32_t code) const { return code ? text_number(code - 1) : std::string_view{}; }

  /// Returns where the text of a plain chunk's row starts in `layout().entries`; `rows()` gives the last one's end.
  uint64_t offset(int64_t row) const {
    const char* offsets = layout_.offsets.data();
    return large_offsets_ ? load<uint64_t>(offsets + row * 8) : load<uint32_t>(offsets + row * 4);
  }

  /// Returns the store that resolves the cells of a stored blob column, or null if the cells are the values.
  const BlobStore* blobs() const { return blobs_.get(); }

  /// Returns the rows as an array of `type`: the column's `arrow_type()`, or its `stored_type`.
  /// With `allow_dictionary`, 100 rows or more of a text dictionary that has no more entries than that come as
  /// Dictionary(UInt32, Utf8), each time with the same dictionary, which borrows the file's bytes.
  ArrayPtr to_arrow(Rows, const TypePtr& type, bool allow_dictionary = false) const;

 private:
  std::string_view text_number(int64_t number) const {
    uint64_t start = offset(number);
    return {layout_.entries.data() + start, offset(number + 1) - start};
  }

  uint32_t rows_;
  ChunkLayout layout_;
  const char* nulls_ = nullptr;
  bool large_offsets_ = false;
  BufferPtr body_;
  ArrayPtr array_;
  std::shared_ptr<const BlobStore> blobs_;
  Lazy<ArrayPtr> dictionary_;
};

using ChunkPtr = std::shared_ptr<const Chunk>;

}  // namespace quorvane
