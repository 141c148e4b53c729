#include "files/output/text_rows.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "base/numbers.h"
#include "base/strings.h"
#include "data/byte_count.h"
#include "data/text.h"
#include "data/text_column.h"

namespace quorvane {
namespace {

constexpr std::string_view kHexDigits = "0123456789abcdef";

class TextBuffer {
 public:
  explicit TextBuffer(size_t capacity = 0) : bytes_(capacity + 1), end_(bytes_.data()) {}

  void append(char byte) { *room(1) = byte, ++end_; }
  void append(std::string_view text) { end_ = std::ranges::copy(text, room(text.size())).out; }

  /// Returns the text that it has appended.
  template <class T>
  std::string_view append_number(T number) {
    char* const begin = room(kMaxNumberText);
    return {begin, end_ = write_number(begin, number)};
  }

  void remove_last(size_t bytes) { end_ -= bytes; }
  std::string_view text() const { return {bytes_.data(), end_}; }

  PoolVector<char> finish() {
    bytes_.resize(text().size());
    return std::move(bytes_);
  }

 private:
  char* room(size_t bytes) {
    if (bytes > bytes_.size() - text().size()) [[unlikely]]
      grow(bytes);
    return end_;
  }

  void grow(size_t bytes) {
    const size_t size = text().size();
    bytes_.resize(2 * size + bytes);
    end_ = bytes_.data() + size;
  }

  PoolVector<char> bytes_;
  char* end_;
};

class CsvCells {
 public:
  explicit CsvCells(std::string_view delimiter)
      : numbers_may_need_quotes_(is_ascii_digit(delimiter[0]) || is_ascii_letter(delimiter[0]) || delimiter == "." ||
                                 delimiter == "-") {
    // The first byte of a longer delimiter also begins other characters. Quoting those too does no harm.
    for (char byte : {delimiter[0], '"', '\n', '\r'}) needs_quotes_[static_cast<uint8_t>(byte)] = true;
  }

  void boolean(TextBuffer& out, bool value) const { text(out, value ? "true" : "false"); }

  template <class T>
  void number(TextBuffer& out, T value) const {
    const std::string_view digits = out.append_number(value);
    if (!numbers_may_need_quotes_) return;
    out.remove_last(digits.size());
    text(out, std::string(digits));
  }

  void text(TextBuffer& out, std::string_view value) const {
    bool is_quoted = value == "null";
    for (char byte : value) is_quoted |= needs_quotes_[static_cast<uint8_t>(byte)];
    if (!is_quoted) return out.append(value);
    out.append('"');
    for (size_t quote; (quote = value.find('"')) != value.npos; value.remove_prefix(quote + 1)) {
      out.append(value.substr(0, quote + 1));
      out.append('"');
    }
    out.append(value);
    out.append('"');
  }

  void bytes(TextBuffer& out, std::string_view value) const {
    if (is_utf8(value) && !value.starts_with("\\x")) return text(out, value);
    std::string digits = "\\x";
    for (uint8_t byte : value) digits.append({kHexDigits[byte >> 4], kHexDigits[byte & 15]});
    text(out, digits);
  }

  void vector(TextBuffer& out, std::span<const float> elements) const { text(out, vector_to_text(elements)); }

 private:
  std::array<bool, 256> needs_quotes_{};
  bool numbers_may_need_quotes_;
};

struct JsonCells {
  void boolean(TextBuffer& out, bool value) const { out.append(value ? "true" : "false"); }

  void number(TextBuffer& out, int64_t value) const { out.append_number(value); }

  /// A float keeps its point, so that it is read back as a float.
  void number(TextBuffer& out, std::floating_point auto value) const {
    if (!std::isfinite(value)) return out.append("null");
    if (out.append_number(value).find('.') == std::string_view::npos) out.append(".0");
  }

  void text(TextBuffer& out, std::string_view value) const {
    constexpr std::string_view kEscaped = "\"\\\b\f\n\r\t", kLetters = "\"\\bfnrt";
    auto needs_escape = [](uint8_t byte) { return byte < 0x20 || byte == '"' || byte == '\\'; };
    out.append('"');
    for (const char* special; (special = std::ranges::find_if(value, needs_escape)) != value.end();
         value = {special + 1, value.end()}) {
      out.append({value.begin(), special});
      if (const size_t known = kEscaped.find(*special); known != kEscaped.npos)
        out.append(std::string{'\\', kLetters[known]});
      else
        out.append(concat("\\u00", kHexDigits[*special >> 4], kHexDigits[*special & 15]));
    }
    out.append(value);
    out.append('"');
  }

  void bytes(TextBuffer& out, std::string_view value) const {
    list(out, value, [&](uint8_t byte) { number(out, int64_t{byte}); });
  }

  void vector(TextBuffer& out, std::span<const float> elements) const {
    list(out, elements, [&](float element) { number(out, element); });
  }

  static void list(TextBuffer& out, const auto& items, auto write) {
    out.append('[');
    for (size_t i = 0; i < items.size(); ++i) {
      if (i > 0) out.append(',');
      write(items[i]);
    }
    out.append(']');
  }
};

/// Reads the cells of one column, whose type is one that tables have.
class ColumnCells {
 public:
  explicit ColumnCells(const arrow::Array& array)
      : array_(array), id_(array.type_id()), has_nulls_(array.null_count() > 0) {
    if (arrow::is_base_binary_like(id_)) texts_.emplace(array);
    if (arrow::is_primitive(id_))
      values_ = array.data()->GetValues<char>(1, array.offset() * array.type()->byte_width());
  }

  template <class Cells>
  void write(TextBuffer& out, int64_t row, const Cells& cells) const {
    if (has_nulls_ && array_.IsNull(row)) return out.append("null");
    switch (id_) {
      case arrow::Type::BOOL:
        return cells.boolean(out, static_cast<const arrow::BooleanArray&>(array_).Value(row));
      case arrow::Type::DATE32:
        return cells.number(out, int64_t{static_cast<const int32_t*>(values_)[row]});
      case arrow::Type::INT64:
      case arrow::Type::TIMESTAMP:
        return cells.number(out, static_cast<const int64_t*>(values_)[row]);
      case arrow::Type::DOUBLE:
        return cells.number(out, static_cast<const double*>(values_)[row]);
      case arrow::Type::STRING:
      case arrow::Type::LARGE_STRING:
        return cells.text(out, texts_->entry(row));
      case arrow::Type::FIXED_SIZE_LIST: {
        const auto& vectors = static_cast<const arrow::FixedSizeListArray&>(array_);
        const float* elements = vectors.values()->data()->GetValues<float>(1) + vectors.value_offset(row);
        return cells.vector(out, {elements, static_cast<size_t>(vectors.value_length())});
      }
      default:
        return cells.bytes(out, texts_->entry(row));
    }
  }

 private:
  const arrow::Array& array_;
  arrow::Type::type id_;
  bool has_nulls_;
  const void* values_ = nullptr;
  std::optional<TextColumn> texts_;
};

/// The frame of a line: which column comes when, with what text before it, and the text at the end.
struct LineLayout {
  std::vector<std::pair<int, std::string>> columns;
  std::string end;
};

template <class Cells>
auto formatting(LineLayout layout, Cells cells) {
  return [=](const arrow::RecordBatch& rows) {
    std::vector<std::pair<ColumnCells, std::string_view>> columns;
    for (const auto& [position, prefix] : layout.columns) columns.emplace_back(*rows.columns()[position], prefix);
    TextBuffer out(2 * bytes_in(rows));
    auto append_short = [&](std::string_view text) {
      return text.size() == 1 ? out.append(text[0]) : out.append(text);
    };
    for (int64_t row = 0; row < rows.num_rows(); ++row) {
      for (const auto& [column, prefix] : columns) {
        append_short(prefix);
        column.write(out, row, cells);
      }
      append_short(layout.end);
    }
    return out.finish();
  };
}

}  // namespace

TextFormat csv_format(const arrow::Schema& schema, std::string_view delimiter, bool has_header) {
  const CsvCells cells(delimiter);
  LineLayout layout{.end = "\n"};
  TextBuffer header;
  for (int i = 0; i < schema.num_fields(); ++i) {
    header.append(layout.columns.emplace_back(i, i == 0 ? "" : delimiter).second);
    cells.text(header, schema.field(i)->name());
  }
  return {has_header ? concat(header.text(), layout.end) : "", formatting(layout, cells)};
}

TextFormat json_lines_format(const arrow::Schema& schema) {
  std::vector<int> order(schema.num_fields());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](int i) { return schema.field(i)->name(); });
  LineLayout layout{.end = "}\n"};
  for (int i : order) {
    TextBuffer key;
    JsonCells{}.text(key, schema.field(i)->name());
    layout.columns.emplace_back(i, concat(layout.columns.empty() ? '{' : ',', key.text(), ':'));
  }
  return {"", formatting(layout, JsonCells{})};
}

}  // namespace quorvane
