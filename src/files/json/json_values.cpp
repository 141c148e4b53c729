#include "files/json/json_values.h"

#include <arrow/type.h>

#include "data/array_writer.h"
#include "data/coerce.h"

namespace quorvane {
namespace {

using Kind = JsonValue::Kind;

// The conversions to booleans and numbers return null if a value does not fit.

ArrayPtr to_booleans(std::span<const JsonValue> values) {
  BoolWriter writer(values.size());
  for (size_t row = 0; row < values.size(); ++row) {
    if (values[row].kind == Kind::null)
      writer.set_null(row);
    else if (values[row].kind == Kind::boolean)
      writer.set(row, *values[row].begin == 't');
    else
      return nullptr;
  }
  return writer.finish();
}

template <class T, bool (*parse)(std::string_view, T&)>
ArrayPtr to_numbers(std::span<const JsonValue> values, TypePtr type) {
  FixedWriter<T> writer(std::move(type), values.size());
  for (size_t row = 0; row < values.size(); ++row) {
    const JsonValue value = values[row];
    if (value.kind == Kind::null)
      writer.set_null(row);
    else if ((value.kind != Kind::integer && value.kind != Kind::floating) || !parse(value.text(), writer[row]))
      return nullptr;
  }
  return writer.finish();
}

ArrayPtr to_texts(std::span<const JsonValue> values) {
  size_t bytes = 0;
  for (const JsonValue& value : values) bytes += value.size;
  TextWriter writer(values.size(), bytes);
  for (const JsonValue& value : values) {
    if (value.kind == Kind::null) {
      writer.add_null();
    } else if (value.kind != Kind::escaped_string) {
      writer.add(value.text());
    } else {
      char* out = writer.extend(value.size);
      writer.shorten(out + value.size - value.unescape(out));
      writer.end_cell();
    }
  }
  return writer.finish();
}

ArrayPtr to_plain_type(std::span<const JsonValue> values, ColumnType type) {
  if (type == ColumnType::boolean) return to_booleans(values);
  if (is_integer(type)) return to_numbers<int64_t, parse_integer_field>(values, arrow::int64());
  if (is_float(type)) return to_numbers<double, parse_float_field>(values, arrow::float64());
  return is_text(type) ? to_texts(values) : nullptr;
}

/// Returns the bytes of an array whose elements are all from 0 to 255.
std::optional<std::string> bytes_of(JsonValue array) {
  std::optional<std::string> bytes = "";
  JsonReader reader(array.text());
  reader.for_each_element([&] {
    const JsonValue element = reader.value();
    int64_t byte = -1;
    if (bytes && element.kind == Kind::integer && parse_integer_field(element.text(), byte) && byte >= 0 && byte <= 255)
      *bytes += static_cast<char>(byte);
    else
      bytes.reset();
  });
  return bytes;
}

/// Returns the value for `coerce` to convert. The text of an array of numbers is also that of a vector.
Value value_of(JsonValue value, ColumnType type) {
  if (value.kind == Kind::null) return {};
  if (value.kind == Kind::boolean) return Value::boolean(*value.begin == 't');
  if (value.kind == Kind::integer || value.kind == Kind::floating) {
    const auto integer = parse_number<int64_t>(value.text());
    return integer ? Value::int64(*integer) : Value::float64(*parse_number<double>(value.text()));
  }
  const bool may_be_bytes = value.kind == Kind::array && traits(type).physical == PhysicalType::bytes;
  if (auto bytes = may_be_bytes ? bytes_of(value) : std::nullopt) return Value::binary(*std::move(bytes));
  return Value::string(value.unescaped());
}

ArrayPtr coerce_cell_by_cell(const JsonColumnValues& given, Column column) {
  std::vector<Value> cells(given.values.size());
  for (size_t row = 0; row < cells.size(); ++row) {
    try {
      cells[row] = coerce(value_of(given.values[row], column.type), column);
    } catch (const Error& error) {
      throw Error{error.kind(), "JSON row ", given.row_number(row), ": ", error.what()};
    }
    if (cells[row].kind() == ValueKind::fixed_list) column.dimension = cells[row].as_bytes().size() / sizeof(float);
  }
  return coerce(cells, column);
}

}  // namespace

SeenValues::Kind json_column_kind(JsonValue value) {
  if (value.kind == Kind::null) return SeenValues::none;
  if (value.kind == Kind::boolean) return SeenValues::boolean;
  if (value.kind == Kind::floating) return SeenValues::floating;
  if (value.kind != Kind::integer) return SeenValues::text;
  return value.size <= 18 || parse_number<int64_t>(value.text()) ? SeenValues::integer : SeenValues::huge_integer;
}

JsonColumns::JsonColumns(InferredColumns columns, std::string_view path) : list_(std::move(columns)), path_(path) {
  for (size_t i = 0; i < list_.size(); ++i) positions_.emplace(list_[i].name, i);
}

std::optional<size_t> JsonColumns::find(const std::string& name) const {
  const auto found = positions_.find(name);
  return found == positions_.end() ? std::nullopt : std::optional(found->second);
}

size_t JsonColumns::find_or_add(JsonValue key, size_t expected) {
  const auto known = find(key, expected);
  if (known) return *known;
  std::string name = key.unescaped();
  if (!is_utf8(name)) throw JsonSyntaxError("a key is not valid UTF-8", key.begin);
  return add(std::move(name));
}

size_t JsonColumns::add(std::string name) {
  if (list_.size() == kMostFileColumns) refuse_too_many_columns(path_);
  positions_.emplace(name, list_.size());
  list_.push_back({std::move(name)});
  return list_.size() - 1;
}

void JsonColumns::merge(const InferredColumns& columns) {
  for (const auto& [name, seen] : columns) {
    const auto known = find(name);
    const size_t position = known ? *known : add(name);
    list_[position].seen.add(seen.kinds);
  }
}

ArrayPtr json_values_to_array(const JsonColumnValues& given, const FileRequest& request) {
  const Column* target = request.target_column(given.column.name);
  ArrayPtr array = to_plain_type(given.values, target ? target->type : given.inferred_type);
  if (!array && target) return coerce_cell_by_cell(given, *target);

  // A column that has shown no value so far is text only for want of a better type.
  const bool is_first_value =
      !target && given.column.seen.kinds == SeenValues::none && array && array->null_count() < array->length();
  if (!array || is_first_value) throw TypeMismatch(request.path);
  if (arrow::is_string(array->type_id()))
    if (const auto row = find_invalid_utf8(*array))
      refuse_invalid_utf8(request.path, given.row_number(*row), given.column.name);
  return array;
}

}  // namespace quorvane
