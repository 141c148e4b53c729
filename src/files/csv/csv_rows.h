// Finds the rows and fields of CSV text, without converting any value.
//
// A line feed ends a row, one carriage return before it is dropped, and empty lines are passed over. A quote at the
// start of a field opens a quoted field, which may hold delimiters, line breaks and doubled quotes; elsewhere a quote
// is an ordinary byte. Quotes have no meaning in a *literal* row, which is just one line. A row is literal if its
// quoting is malformed or stays open for 64 MiB, or if it would span lines and have the wrong number of fields.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "files/input/file_request.h"
#include "files/input/input_file.h"
#include "files/input/numeric_comparison.h"

namespace quorvane {

struct CsvDialect {
  char delimiter = ',';
  uint32_t width = 0;  // The fields of a row, or 0 while the first row is read.
  BadLinePolicy policy = BadLinePolicy::error;
  std::optional<NumericComparison> filter = {};
  uint32_t filter_column = 0;
};

struct CsvField {
  std::string_view text;  // Without the outer quotes; those inside are still doubled.
  bool is_quoted = false;

  /// Takes the bytes between two separators.
  static CsvField between(const char* begin, const char* end, bool is_last, bool is_literal) {
    if (is_last && end > begin && end[-1] == '\r') --end;
    if (*begin == '"' && end > begin && !is_literal) return {{begin + 1, end - 1}, true};
    return {{begin, end}};
  }

  /// Writes the value, which is at most as long as `text`, and returns its end.
  char* unescape(char* out) const;
  std::string unescaped() const;
};

/// Reads one row after another, byte by byte. It defines how every file is split; `index_csv_rows` is only faster.
class CsvRowReader {
 public:
  CsvRowReader(TextWindow& window, size_t position, const CsvDialect& dialect)
      : window_(window), dialect_(dialect), end_(position) {}

  /// Moves to the next row, and returns false unless one starts before `stop`.
  bool next(size_t stop = SIZE_MAX);
  /// Like `next`, but takes an empty line as a row of one field.
  void next_even_if_empty();

  size_t end() const { return end_; }
  /// Counts the lines before the row, and those before `end()`.
  uint32_t line() const { return line_; }
  uint32_t lines() const { return lines_; }

  size_t size() const { return starts_.size() - 1; }
  CsvField operator[](size_t field) const;
  bool is_literal() const { return is_literal_; }
  /// The position of each field, and then that of the next line.
  const std::vector<uint32_t>& starts() const { return starts_; }

 private:
  bool split(bool honours_quotes);
  std::optional<size_t> closing_quote(size_t opening);

  TextWindow& window_;
  const CsvDialect& dialect_;
  std::vector<uint32_t> starts_;
  size_t end_;
  uint32_t line_ = 0;
  uint32_t lines_ = 0;
  bool is_literal_ = false;
};

/// A range of a file that consists of whole rows.
struct CsvExtent {
  uint64_t begin = 0;
  uint64_t end = 0;
  uint64_t lines = 0;
};

/// A row with the wrong number of fields.
struct CsvBadRow {
  uint32_t line;  // Counts the lines before it, within its extent.
  uint32_t fields;
};

/// The rows that the dialect keeps of one extent, with the position of each field.
struct CsvRows {
  TextWindow window;
  CsvExtent extent = {};
  uint32_t count = 0;
  std::vector<CsvBadRow> bad_rows = {};

  uint32_t width = 0;
  /// Field k of row r spans from starts[r * stride + k] to just before the next entry. Where no line is left out, a
  /// row's last entry is also the next one's first.
  PoolVector<uint32_t> starts = {};
  uint32_t stride = 0;
  std::vector<bool> is_literal = {};  // Empty if no row is.

  /// Counts the lines of the extent before a row. It is slow, and meant for messages.
  uint64_t line_of(uint32_t row) const;
};

/// One column of indexed rows. It holds copies of what it needs, so that loops keep them in registers.
class CsvColumn {
 public:
  CsvColumn(const CsvRows& rows, uint32_t column)
      : text_(rows.window.data()),
        starts_(rows.starts.data() + column),
        stride_(rows.stride),
        is_last_(column + 1 == rows.width),
        is_literal_(rows.is_literal.empty() ? nullptr : &rows.is_literal) {}

  /// Bounds the length of a field from above, without reading its text.
  uint32_t max_size(size_t row) const { return starts_[row * stride_ + 1] - starts_[row * stride_] - 1; }

  CsvField operator[](size_t row) const {
    const uint32_t* at = starts_ + row * stride_;
    return CsvField::between(text_ + at[0], text_ + at[1] - 1, is_last_, is_literal_ && (*is_literal_)[row]);
  }

 private:
  const char* text_;
  const uint32_t* starts_;
  size_t stride_;
  bool is_last_;
  const std::vector<bool>* is_literal_;
};

/// The rows that start in [begin, end) of a file.
struct CsvRange {
  uint64_t begin;
  uint64_t end;
  /// If false, `begin` may lie anywhere, and the start of the first row is guessed. The extent tells the guess.
  bool begins_row = true;
};

/// Indexes the rows of a range, in the manner of simdjson: bitmaps of quotes, delimiters and line feeds for 64 bytes at
/// a time. Where the text is irregular in any way, it falls back to a CsvRowReader.
CsvRows index_csv_rows(const InputFile&, CsvRange, const CsvDialect&);

struct CsvCount {
  CsvExtent extent;
  uint32_t rows;
  std::optional<CsvBadRow> first_bad_row = {};
};

/// Counts the rows that `index_csv_rows` would find, without an index.
CsvCount count_csv_chunk_rows(const InputFile&, CsvRange, const CsvDialect&);

}  // namespace quorvane
