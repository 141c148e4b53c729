#include "data/cell.h"

#include <arrow/array.h>
#include <arrow/scalar.h>

#include "base/error.h"
#include "data/calendar.h"

namespace quorvane {
namespace {

template <class T>
T number_at(const arrow::Array& array, int64_t row) {
  return array.data()->GetValues<T>(1)[row];
}

template <class ArrayType>
std::string bytes_at(const arrow::Array& array, int64_t row) {
  return std::string(static_cast<const ArrayType&>(array).GetView(row));
}

Value timestamp_at(const arrow::Array& array, int64_t row) {
  int64_t count = number_at<int64_t>(array, row);
  auto unit = static_cast<const arrow::TimestampType&>(*array.type()).unit();
  if (unit == arrow::TimeUnit::NANO) return Value::timestamp(divide_down(count, 1000));
  int64_t factor = unit == arrow::TimeUnit::SECOND ? 1'000'000 : unit == arrow::TimeUnit::MILLI ? 1000 : 1;
  int64_t microseconds;
  if (__builtin_mul_overflow(count, factor, &microseconds))
    throw Error{ErrorKind::invalid_input, "Timestamp ", count, " is out of range"};
  return Value::timestamp(microseconds);
}

template <class ListArray>
Value list_at(const arrow::Array& array, int64_t row) {
  const auto& lists = static_cast<const ListArray&>(array);
  const arrow::Array& values = *lists.values();
  int64_t first = lists.value_offset(row);
  size_t count = lists.value_length(row);
  if (array.type_id() == arrow::Type::FIXED_SIZE_LIST && values.type_id() == arrow::Type::FLOAT &&
      (values.null_count() == 0 || values.Slice(first, count)->null_count() == 0))
    return Value::fixed_list(std::span(values.data()->GetValues<float>(1) + first, count));
  std::vector<Value> elements;
  elements.reserve(count);
  for (size_t i = 0; i < count; ++i) elements.push_back(value_from_array(values, first + i));
  return Value::array(std::move(elements));
}

}  // namespace

Value value_from_array(const arrow::Array& array, int64_t row) {
  if (array.IsNull(row)) return {};
  switch (array.type_id()) {
    case arrow::Type::BOOL:
      return Value::boolean(static_cast<const arrow::BooleanArray&>(array).Value(row));
    case arrow::Type::INT8:
      return Value::integer(ValueKind::int8, number_at<int8_t>(array, row));
    case arrow::Type::INT16:
      return Value::integer(ValueKind::int16, number_at<int16_t>(array, row));
    case arrow::Type::INT32:
      return Value::integer(ValueKind::int32, number_at<int32_t>(array, row));
    case arrow::Type::INT64:
      return Value::int64(number_at<int64_t>(array, row));
    case arrow::Type::UINT8:
      return Value::integer(ValueKind::uint8, number_at<uint8_t>(array, row));
    case arrow::Type::UINT16:
      return Value::integer(ValueKind::uint16, number_at<uint16_t>(array, row));
    case arrow::Type::UINT32:
      return Value::integer(ValueKind::uint32, number_at<uint32_t>(array, row));
    case arrow::Type::UINT64:
      return Value::uint64(number_at<uint64_t>(array, row));
    case arrow::Type::FLOAT:
      return Value::float32(number_at<float>(array, row));
    case arrow::Type::DOUBLE:
      return Value::float64(number_at<double>(array, row));
    case arrow::Type::STRING:
      return Value::string(bytes_at<arrow::StringArray>(array, row));
    case arrow::Type::LARGE_STRING:
      return Value::string(bytes_at<arrow::LargeStringArray>(array, row));
    case arrow::Type::BINARY:
      return Value::binary(bytes_at<arrow::BinaryArray>(array, row));
    case arrow::Type::LARGE_BINARY:
      return Value::binary(bytes_at<arrow::LargeBinaryArray>(array, row));
    case arrow::Type::FIXED_SIZE_BINARY:
      return Value::binary(bytes_at<arrow::FixedSizeBinaryArray>(array, row));
    case arrow::Type::BINARY_VIEW:
      return Value::binary(bytes_at<arrow::BinaryViewArray>(array, row));
    case arrow::Type::DATE32:
      return Value::date(number_at<int32_t>(array, row));
    case arrow::Type::DATE64:
      return Value::date(static_cast<int32_t>(divide_down(number_at<int64_t>(array, row), 86'400'000)));
    case arrow::Type::TIMESTAMP:
      return timestamp_at(array, row);
    case arrow::Type::FIXED_SIZE_LIST:
      return list_at<arrow::FixedSizeListArray>(array, row);
    case arrow::Type::LIST:
      return list_at<arrow::ListArray>(array, row);
    case arrow::Type::LARGE_LIST:
      return list_at<arrow::LargeListArray>(array, row);
    case arrow::Type::DICTIONARY: {
      const auto& encoded = static_cast<const arrow::DictionaryArray&>(array);
      return value_from_array(*encoded.dictionary(), encoded.GetValueIndex(row));
    }
    default:
      return Value::string(take(array.GetScalar(row))->ToString());
  }
}

}  // namespace quorvane
