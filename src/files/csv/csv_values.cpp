#include "files/csv/csv_values.h"

#include <arrow/type.h>

#include <algorithm>
#include <charconv>

#include "data/array_writer.h"
#include "data/coerce.h"
#include "files/input/text_values.h"

namespace quorvane {
namespace {

bool is_bare_null(CsvField field) { return !field.is_quoted && field.text == "null"; }

bool is_null_number(CsvField field) { return field.text.empty() || is_bare_null(field); }

CsvField trimmed(CsvField field) { return {trim(field.text), field.is_quoted}; }

bool is_null_text(CsvField field, CsvTextNulls nulls) {
  return (nulls.bare_word && is_bare_null(field)) || (nulls.empty && field.text.empty());
}

enum class Blanks : bool { refused, dropped };

template <class T, bool (*parse)(std::string_view, T&)>
ArrayPtr parse_numbers(const CsvColumn fields, uint32_t rows, TypePtr type, Blanks blanks, OnMisfit on_misfit) {
  FixedWriter<T> writer(std::move(type), rows);
  T* const values = writer.data();
  for (uint32_t row = 0; row < rows; ++row) {
    if (parse(fields[row].text, values[row])) [[likely]]
      continue;
    const CsvField field = blanks == Blanks::dropped ? trimmed(fields[row]) : fields[row];
    if (const auto number = parse_number<T>(field.text)) {
      values[row] = *number;
      continue;
    }
    if (!is_null_number(field)) on_misfit(row, field.text);
    writer.set_null(row);
  }
  return writer.finish();
}

ArrayPtr parse_texts(const CsvColumn fields, const CsvRows& rows, CsvTextNulls nulls) {
  constexpr size_t kSlack = 32;  // Lets `copy_text` take its fast path up to the last row.
  const uint32_t count = rows.count;
  size_t size = kSlack;
  for (uint32_t row = 0; row < count; ++row) size += fields.max_size(row);

  BufferPtr bytes = allocate_buffer(size), offsets = allocate_buffer((count + 1) * sizeof(int32_t));
  char* const begin = bytes->mutable_data_as<char>();
  auto* const ends = offsets->mutable_data_as<int32_t>() + 1;
  const char* const source_end = rows.window.data() + rows.window.size() + TextWindow::kPadding;
  NullMarks null_marks(count);
  char* out = begin;
  ends[-1] = 0;
  for (uint32_t row = 0; row < count; ++row) {
    const CsvField field = fields[row];
    if (is_null_text(field, nulls))
      null_marks.mark(row);
    else
      out = field.is_quoted ? field.unescape(out) : copy_text(field.text, source_end, out, begin + size);
    ends[row] = static_cast<int32_t>(out - begin);
  }
  return std::make_shared<arrow::StringArray>(count, offsets, bytes, null_marks.validity());
}

std::optional<std::string> decode_hexadecimal(std::string_view digits) {
  if (digits.size() % 2) return std::nullopt;
  std::string bytes;
  for (const char* at = digits.begin(); at < digits.end(); at += 2) {
    uint8_t byte;
    if (std::from_chars(at, at + 2, byte, 16).ptr != at + 2) return std::nullopt;
    bytes += static_cast<char>(byte);
  }
  return bytes;
}

Value bytes_of(CsvField field) {
  const auto decoded = field.text.starts_with("\\x") ? decode_hexadecimal(field.text.substr(2)) : std::nullopt;
  return Value::binary(decoded ? *decoded : field.unescaped());
}

/// Returns the value for `coerce` to convert. What is neither a boolean nor a number stays text.
Value value_of(CsvField field, ColumnType type, CsvTextNulls nulls) {
  if (traits(type).physical == PhysicalType::bytes) return is_null_text(field, nulls) ? Value() : bytes_of(field);
  field = trimmed(field);
  if (is_null_number(field)) return {};
  if (type == ColumnType::boolean) {
    if (field.text == "1" || equals_ignoring_case(field.text, "true")) return Value::boolean(true);
    if (field.text == "0" || equals_ignoring_case(field.text, "false")) return Value::boolean(false);
  }
  const auto integer = parse_number<int64_t>(field.text);
  return integer ? Value::int64(*integer) : Value::string(std::string(field.text));
}

ArrayPtr parse_cell_by_cell(const CsvColumn fields, uint32_t rows, Column column, CsvTextNulls nulls,
                            OnMisfit on_misfit) {
  std::vector<Value> cells(rows);
  for (uint32_t row = 0; row < rows; ++row) {
    try {
      cells[row] = coerce(value_of(fields[row], column.type, nulls), column);
    } catch (const Error&) {
      on_misfit(row, fields[row].text);
    }
    if (cells[row].kind() == ValueKind::fixed_list) column.dimension = cells[row].as_bytes().size() / sizeof(float);
  }
  return coerce(cells, column);
}

ArrayPtr parse_column(const CsvRows& rows, uint32_t position, const Column& column, CsvTextNulls nulls, Blanks blanks,
                      OnMisfit on_misfit) {
  const CsvColumn fields(rows, position);
  if (is_text(column.type)) return parse_texts(fields, rows, nulls);
  if (is_integer(column.type))
    return parse_numbers<int64_t, parse_integer_field>(fields, rows.count, arrow::int64(), blanks, on_misfit);
  if (is_float(column.type))
    return parse_numbers<double, parse_float_field>(fields, rows.count, arrow::float64(), blanks, on_misfit);
  return parse_cell_by_cell(fields, rows.count, column, nulls, on_misfit);
}

}  // namespace

SeenValues::Kind csv_value_kind(CsvField field) {
  if (is_null_number(field)) return SeenValues::none;
  if (int64_t integer; parse_integer_field(field.text, integer)) return SeenValues::integer;
  if (double number; !parse_float_field(field.text, number)) return SeenValues::text;
  const bool is_whole =
      field.text.size() > 18 && field.text[0] != '.' && std::ranges::all_of(field.text.substr(1), is_ascii_digit);
  return is_whole ? SeenValues::huge_integer : SeenValues::floating;
}

ArrayPtr parse_inferred_column(const CsvRows& rows, uint32_t column, ColumnType type, CsvTextNulls nulls,
                               OnMisfit on_misfit) {
  return parse_column(rows, column, {.type = type}, nulls, Blanks::refused, on_misfit);
}

ArrayPtr parse_table_column(const CsvRows& rows, uint32_t column, const Column& target, CsvTextNulls nulls,
                            OnMisfit on_misfit) {
  return parse_column(rows, column, target, nulls, Blanks::dropped, on_misfit);
}

}  // namespace quorvane
