// A column chunk: one column of one segment, in its encoded form. It is validated once, when it is opened; after that
// no access to a row below `rows()` can fail or leave its bytes, and all its texts are UTF-8. It is immutable, so any
// thread may read it.
//
// Only the NULL bits say whether a row is NULL. What the reading functions give for such a row means nothing.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "base/arrow.h"
#include "base/bytes.h"
#include "base/lazy.h"
#include "data/row_selection.h"
#include "data/schema.h"
#include "storage/format/encoding/chunk_layout.h"

namespace quorvane {

class BlobStore;

/// The location of a chunk in a row group.
struct StoredChunk {
  BufferPtr body;  // The group's body, which has kSpareBytes behind it.
  bool is_decompressed;
  uint32_t rows;
  ColumnType type;
  const char* nulls;  // One bit for each row, set for NULL. The pointer may be null.
  ChunkLayout layout;
  std::shared_ptr<const BlobStore> blobs = nullptr;
};

class Chunk {
 public:
  /// Makes a chunk of NULLs, of whatever type.
  explicit Chunk(uint32_t rows) : rows_(rows) {}

  /// Wraps an array of the type that its column is read in, or stored in. Text and bytes may have any encoding.
  explicit Chunk(ArrayPtr);

  /// Does the same, and can decode quantized vectors, since it knows their column.
  Chunk(ArrayPtr, const Column&);

  /// Validates the bytes, and throws if they make no sense. Irregular but readable data is read from a normalised copy.
  explicit Chunk(StoredChunk);

  uint32_t rows() const { return rows_; }
  /// Returns `absent` whenever all rows are NULL.
  ChunkForm encoding() const { return layout_.encoding; }
  ColumnType type() const { return type_; }

  /// Returns the encoded form. It covers every row; booleans are always plain, and every code names an entry.
  const ChunkLayout& layout() const { return layout_; }

  /// Tells whether some row is NULL. Unlike the flag of a zone map, this is exact.
  bool has_nulls() const { return nulls_ || encoding() == ChunkForm::absent; }
  bool is_null(int64_t row) const { return nulls_ ? nulls_[row / 8] >> (row % 8) & 1 : has_nulls(); }

  // These write `rows.count` values, or as many bits in whole words with the spare bits clear.

  void read_nulls(RowSelection, uint64_t* bits) const;
  void read_booleans(RowSelection, uint64_t* bits) const;
  /// Reads integers, timestamps, dates and ids.
  void read(RowSelection, int64_t* out) const;
  void read(RowSelection, double* out) const;
  /// Reads value - base from a bit-packed chunk whose width is at most 32.
  void read_differences(RowSelection, uint32_t* out) const;
  /// Reads the codes of a dictionary.
  void read_codes(RowSelection, uint32_t* out) const;
  /// Decodes vectors, `layout().dimension` floats each.
  void read_vectors(RowSelection, float* out) const;

  /// Reads the lengths of texts, in bytes.
  void read_lengths(RowSelection, int64_t* out) const;
  /// Returns how many bytes `read_texts` writes for these rows.
  uint64_t text_size(RowSelection) const;
  /// Copies texts one behind the other into `out`, which has just their size, and stores in `ends`, aligned or not,
  /// `start` plus where each of them ends. Offset is uint32_t or uint64_t.
  template <class Offset>
  void read_texts(RowSelection, std::span<char> out, Offset start, char* ends) const;

  /// Returns the text or the bytes of a row. For a stored blob that is its descriptor.
  std::string_view text(int64_t row) const {
    if (encoding() == ChunkForm::plain) return text_number(row);
    return encoding() == ChunkForm::dictionary ? entry(code(row)) : std::string_view{};
  }

  uint32_t code(int64_t row) const {
    const char* code = layout_.values.data() + row * layout_.width;
    return layout_.width == 1 ? load<uint8_t>(code) : layout_.width == 2 ? load<uint16_t>(code) : load<uint32_t>(code);
  }

  /// Returns the bound of a text dictionary's codes. Code 0 is the empty text, and only NULL rows have it.
  uint32_t code_count() const { return static_cast<uint32_t>(layout_.offsets.size() / (large_offsets_ ? 8 : 4)); }
  std::string_view entry(uint32_t code) const { return code ? text_number(code - 1) : std::string_view{}; }

  /// Returns where the text of a plain chunk's row starts in `layout().entries`; `rows()` gives the last one's end.
  uint64_t offset(int64_t row) const {
    const char* offsets = layout_.offsets.data();
    return large_offsets_ ? load<uint64_t>(offsets + row * 8) : load<uint32_t>(offsets + row * 4);
  }

  /// Tells whether all texts are known to be ASCII, and so to have as many characters as bytes.
  bool is_ascii() const { return is_ascii_; }

  /// Tells whether `layout().offsets` has 64 bits for each offset instead of 32.
  bool has_large_offsets() const { return large_offsets_; }

  /// Returns the store that resolves the cells of a stored blob column, or null if the cells are the values.
  const BlobStore* blobs() const { return blobs_.get(); }

  /// Tells whether holding the chunk keeps a whole decompressed group in memory.
  bool is_decompressed() const { return is_decompressed_; }

  /// Returns the rows as an array of `type`: the column's `arrow_type()` or, for a row group, its `stored_type`.
  /// With `allow_dictionary`, 100 rows or more of a text dictionary that has no more entries than that come as
  /// Dictionary(UInt32, Utf8), each time with the same dictionary, which borrows the file's bytes.
  ArrayPtr to_arrow(RowSelection, const TypePtr& type, bool allow_dictionary = false) const;

 private:
  std::string_view text_number(int64_t number) const {
    uint64_t start = offset(number);
    return {layout_.entries.data() + start, offset(number + 1) - start};
  }

  /// Returns zeroed memory that lives as long as the chunk.
  char* own(uint64_t bytes);
  void mark_null(uint32_t first, uint32_t end);
  void normalize_nulls();

  void wrap_values(const arrow::Array&);
  void wrap_texts(const arrow::Array&);

  void check_runs();
  void check_texts(uint64_t count);
  void check_codes(uint32_t count);
  void add_missing_rows(uint32_t count);
  void decode_numbers(uint32_t count);

  void read_runs(RowSelection, int64_t* out) const;
  template <class Visit>
  void for_each_text(RowSelection, Visit) const;
  ArrayPtr to_dictionary(RowSelection) const;

  uint32_t rows_;
  ColumnType type_ = ColumnType::null;
  ChunkLayout layout_;
  const char* nulls_ = nullptr;
  char* own_nulls_ = nullptr;
  bool large_offsets_ = false;
  bool is_decompressed_ = false;
  bool is_ascii_ = false;
  std::vector<uint32_t> run_ends_;
  BufferPtr body_;
  ArrayPtr array_;
  std::vector<BufferPtr> owned_;
  std::shared_ptr<const BlobStore> blobs_;
  Lazy<ArrayPtr> dictionary_;
};

using ChunkPtr = std::shared_ptr<const Chunk>;

}  // namespace quorvane
