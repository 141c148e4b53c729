#include "files/parquet/parquet_values.h"

#include <arrow/array.h>
#include <arrow/compute/cast.h>
#include <arrow/extension_type.h>
#include <arrow/util/decimal.h>

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/numbers.h"
#include "data/array_writer.h"
#include "data/cell.h"
#include "data/coerce.h"
#include "data/take_rows.h"
#include "data/text_column.h"

namespace quorvane {
namespace {

constexpr int kDigitsOfDouble = 15;

const arrow::DataType& storage_type(const arrow::DataType& type) {
  if (type.id() == arrow::Type::EXTENSION)
    return storage_type(*static_cast<const arrow::ExtensionType&>(type).storage_type());
  if (type.id() == arrow::Type::DICTIONARY) return *static_cast<const arrow::DictionaryType&>(type).value_type();
  return type;
}

ArrayPtr cast(const ArrayPtr& values, const TypePtr& type) { return take(arrow::compute::Cast(*values, type)); }

/// Arrow's own text of a small decimal has an exponent.
std::string decimal_to_text(const arrow::Decimal256& unscaled, int32_t scale) {
  std::string digits = unscaled.ToIntegerString();
  if (scale <= 0) return digits;
  const size_t sign = digits.starts_with('-');
  digits.insert(sign, std::max<int64_t>(scale + 1 + sign - digits.size(), 0), '0');
  return digits.insert(digits.size() - scale, ".");
}

/// Numbers go by way of their text too, which rounds them correctly.
ArrayPtr convert_decimals(const ArrayPtr& values, const Column& column) {
  const int32_t scale = static_cast<const arrow::DecimalType&>(*values->type()).scale();
  const auto wide = std::static_pointer_cast<arrow::Decimal256Array>(
      cast(values, arrow::decimal256(arrow::Decimal256Type::kMaxPrecision, scale)));
  std::vector<Value> cells(wide->length());
  for (int64_t row = 0; row < wide->length(); ++row) {
    if (wide->IsNull(row)) continue;
    std::string text = decimal_to_text(arrow::Decimal256(wide->GetValue(row)), scale);
    if (is_text(column.type))
      cells[row] = Value::string(std::move(text));
    else if (const auto whole = parse_number<int64_t>(text.substr(0, text.find('.'))); whole && is_integer(column.type))
      cells[row] = Value::int64(*whole);
    else
      cells[row] = Value::float64(*parse_number<double>(text));
  }
  return coerce(cells, column);
}

ArrayPtr lists_to_bytes(const arrow::Array& lists, const Column& column) {
  auto is_byte = [](const Value& element) { return element.is_integer() && element.as_uint64() <= UINT8_MAX; };
  std::vector<Value> cells;
  for (int64_t row = 0; row < lists.length(); ++row) {
    Value& cell = cells.emplace_back(value_from_array(lists, row));
    if (cell.kind() != ValueKind::array || !std::ranges::all_of(cell.as_array(), is_byte)) continue;
    std::string bytes;
    for (const Value& element : cell.as_array()) bytes += static_cast<char>(element.as_int64());
    cell = Value::binary(std::move(bytes));
  }
  return coerce(cells, column);
}

/// Gives lists of float32 the very type of a vector column, whose elements have another name and can't be NULL.
ArrayPtr as_vectors(const ArrayPtr& values) {
  const auto& lists = static_cast<const arrow::FixedSizeListArray&>(*values);
  if (!arrow::is_floating(lists.value_type()->id()) || lists.value_length() == 0) return values;
  const ArrayPtr elements =
      take(arrow::compute::Cast(*lists.values(), arrow::float32(), arrow::compute::CastOptions::Unsafe()));
  const auto data = values->data()->Copy();
  data->child_data = {elements->data()};
  // With NULLs among the elements, `coerce` goes cell by cell, and refuses those that aren't below a NULL vector.
  data->type = elements->null_count() == 0 ? arrow_type_of(ColumnType::float32_vector, lists.value_length())
                                           : arrow::fixed_size_list(arrow::float32(), lists.value_length());
  return arrow::MakeArray(data);
}

}  // namespace

Column parquet_column_of_query(const arrow::Field& field) {
  const arrow::DataType& type = storage_type(*field.type());
  Column column{field.name(), column_type_of(type).value_or(ColumnType::string)};
  if (arrow::is_decimal(type.id()) && static_cast<const arrow::DecimalType&>(type).precision() <= kDigitsOfDouble)
    column.type = ColumnType::float64;
  if (is_vector(column.type)) column.dimension = static_cast<const arrow::FixedSizeListType&>(type).list_size();
  return is_vector(column.type) && column.dimension == 0 ? Column{field.name(), ColumnType::string} : column;
}

Column parquet_column_of_import(const arrow::Field& field) {
  const arrow::Type::type id = storage_type(*field.type()).id();
  if (arrow::is_temporal(id) || arrow::is_decimal(id)) return {field.name(), ColumnType::string};
  return parquet_column_of_query(field);
}

ArrayPtr convert_parquet_values(const ArrayPtr& values, const Column& column) {
  const arrow::DataType& type = *values->type();
  const arrow::Type::type id = type.id();
  auto again = [&](const ArrayPtr& simpler) { return convert_parquet_values(simpler, column); };
  if (id == arrow::Type::EXTENSION) return again(static_cast<const arrow::ExtensionArray&>(*values).storage());
  if (id == arrow::Type::DICTIONARY && !(is_text(type) && is_text(column.type)))
    return again(without_dictionary(values));
  if (id == arrow::Type::STRING_VIEW) return again(cast(values, arrow::utf8()));
  if (id == arrow::Type::HALF_FLOAT) return again(cast(values, arrow::float32()));
  if (arrow::is_decimal(id)) return convert_decimals(values, column);
  if (arrow::is_list(id) && (column.type == ColumnType::binary || column.type == ColumnType::blob))
    return lists_to_bytes(*values, column);

  // These only spare `coerce` its way cell by cell.
  if (id == arrow::Type::FIXED_SIZE_LIST && is_vector(column.type)) return coerce(as_vectors(values), column);
  if (id == arrow::Type::FLOAT && is_float(column.type)) return cast(values, arrow::float64());
  if (arrow::is_integer(id) && type.byte_width() < 8 && is_integer(column.type))
    return again(cast(values, arrow::int64()));
  return coerce(values, column);
}

}  // namespace quorvane
