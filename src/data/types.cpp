#include "data/types.h"

#include <arrow/type.h>
#include <arrow/type_traits.h>

namespace quorvane {

constinit const std::array<DataTypeTraits, 29> kDataTypes = {{
    {"Null", "NULL", ColumnType::string},
    {"Bool", "BOOLEAN", ColumnType::boolean},
    {"Int8", "TINYINT", ColumnType::int64},
    {"Int16", "SMALLINT", ColumnType::int64},
    {"Int32", "INTEGER", ColumnType::int64},
    {"Int64", "BIGINT", ColumnType::int64},
    {"UInt8", "UTINYINT", ColumnType::uint8},
    {"UInt16", "USMALLINT", ColumnType::uint16},
    {"UInt32", "UINTEGER", ColumnType::uint32},
    {"UInt64", "UBIGINT", ColumnType::uint64},
    {"Float32", "FLOAT", ColumnType::float64},
    {"Float64", "DOUBLE", ColumnType::float64},
    {"String", "VARCHAR", ColumnType::string},
    {"Binary", "BINARY", ColumnType::binary},
    {"Json", "JSON", ColumnType::string},
    {"Timestamp", "TIMESTAMP", ColumnType::timestamp},
    {"Date", "DATE", ColumnType::date},
    {"Array", "ARRAY", ColumnType::string},
    {"Decimal", "DECIMAL", ColumnType::string},
    {"Float16Vector", "FLOAT16_VECTOR", ColumnType::float16_vector},
    {"Blob", "BLOB", ColumnType::blob},
    {"Float32Vector", "FLOAT32_VECTOR", ColumnType::float32_vector},
    {"BFloat16Vector", "BFLOAT16_VECTOR", ColumnType::bfloat16_vector},
    {"Int8Vector", "INT8_VECTOR", ColumnType::int8_vector},
    {"UInt8Vector", "UINT8_VECTOR", ColumnType::uint8_vector},
    {"Bit1Vector", "BIT1_VECTOR", ColumnType::bit1_vector},
    {"TurboQuant2Vector", "TURBOQUANT2_VECTOR", ColumnType::turbo_quant2_vector},
    {"TurboQuant3Vector", "TURBOQUANT3_VECTOR", ColumnType::turbo_quant3_vector},
    {"TurboQuant4Vector", "TURBOQUANT4_VECTOR", ColumnType::turbo_quant4_vector},
}};

constinit const std::array<ColumnTypeTraits, 27> kColumnTypes = {{
    {"Null", PhysicalType::int64, DataType::string},
    {"Bool", PhysicalType::boolean, DataType::boolean},
    {"Int8", PhysicalType::int64, DataType::int64},
    {"Int16", PhysicalType::int64, DataType::int64},
    {"Int32", PhysicalType::int64, DataType::int64},
    {"Int64", PhysicalType::int64, DataType::int64},
    {"UInt8", PhysicalType::int64, DataType::int64},
    {"UInt16", PhysicalType::int64, DataType::int64},
    {"UInt32", PhysicalType::int64, DataType::int64},
    {"UInt64", PhysicalType::int64, DataType::int64},
    {"Float32", PhysicalType::float64, DataType::float64},
    {"Float64", PhysicalType::float64, DataType::float64},
    {"String", PhysicalType::bytes, DataType::string},
    {"Binary", PhysicalType::bytes, DataType::binary},
    {"StringDict", PhysicalType::bytes, DataType::string},
    {"Timestamp", PhysicalType::int64, DataType::timestamp},
    {"Date", PhysicalType::int64, DataType::date},
    {"Float32Vector", PhysicalType::vector, DataType::binary, VectorCodec::float32},
    {"Float16Vector", PhysicalType::vector, DataType::float16_vector, VectorCodec::float16},
    {"Blob", PhysicalType::bytes, DataType::blob},
    {"BFloat16Vector", PhysicalType::vector, DataType::bfloat16_vector, VectorCodec::bfloat16},
    {"Int8Vector", PhysicalType::vector, DataType::int8_vector, VectorCodec::int8},
    {"UInt8Vector", PhysicalType::vector, DataType::uint8_vector, VectorCodec::uint8},
    {"Bit1Vector", PhysicalType::vector, DataType::bit1_vector, VectorCodec::bit1},
    {"TurboQuant2Vector", PhysicalType::vector, DataType::turbo_quant2_vector, VectorCodec::turbo_quant2},
    {"TurboQuant3Vector", PhysicalType::vector, DataType::turbo_quant3_vector, VectorCodec::turbo_quant3},
    {"TurboQuant4Vector", PhysicalType::vector, DataType::turbo_quant4_vector, VectorCodec::turbo_quant4},
}};

TypePtr arrow_type_of(ColumnType type, uint32_t dimension) {
  switch (traits(type).physical) {
    case PhysicalType::boolean:
      return arrow::boolean();
    case PhysicalType::int64:
      if (type == ColumnType::timestamp) return arrow::timestamp(arrow::TimeUnit::MICRO);
      return type == ColumnType::date ? arrow::date32() : arrow::int64();
    case PhysicalType::float64:
      return arrow::float64();
    case PhysicalType::bytes:
      if (type == ColumnType::blob) return arrow::large_binary();
      return type == ColumnType::binary ? arrow::binary() : arrow::utf8();
    case PhysicalType::vector:
      break;
  }
  if (dimension == 0) return arrow::utf8();
  return arrow::fixed_size_list(arrow::field("item", arrow::float32(), false), static_cast<int32_t>(dimension));
}

std::optional<ColumnType> column_type_of(const arrow::DataType& type) {
  if (arrow::is_integer(type.id())) return ColumnType::int64;
  if (arrow::is_floating(type.id())) return ColumnType::float64;
  switch (type.id()) {
    case arrow::Type::BOOL:
      return ColumnType::boolean;
    case arrow::Type::NA:
    case arrow::Type::STRING:
    case arrow::Type::LARGE_STRING:
    case arrow::Type::STRING_VIEW:
      return ColumnType::string;
    case arrow::Type::BINARY:
    case arrow::Type::FIXED_SIZE_BINARY:
    case arrow::Type::BINARY_VIEW:
      return ColumnType::binary;
    case arrow::Type::LARGE_BINARY:
      return ColumnType::blob;
    case arrow::Type::TIMESTAMP:
      return ColumnType::timestamp;
    case arrow::Type::DATE32:
    case arrow::Type::DATE64:
      return ColumnType::date;
    case arrow::Type::DICTIONARY:
      return column_type_of(*static_cast<const arrow::DictionaryType&>(type).value_type());
    case arrow::Type::FIXED_SIZE_LIST:
      if (arrow::is_floating(type.field(0)->type()->id())) return ColumnType::float32_vector;
      return std::nullopt;
    default:
      return std::nullopt;
  }
}

}  // namespace quorvane
