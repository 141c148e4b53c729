// The two lists of types, and how they map to each other and to Arrow. A DataType is what SQL declares;
// a ColumnType is what a table file stores. The numbers of both are written to files.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/arrow.h"
#include "compute/vector_codec.h"

namespace quorvane {

enum class DataType : uint8_t {
  null,
  boolean,
  int8,
  int16,
  int32,
  int64,
  uint8,
  uint16,
  uint32,
  uint64,
  float32,
  float64,
  string,
  binary,
  json,
  timestamp,
  date,
  array,
  decimal,
  float16_vector,
  blob,
  float32_vector,
  bfloat16_vector,
  int8_vector,
  uint8_vector,
  bit1_vector,
  turbo_quant2_vector,
  turbo_quant3_vector,
  turbo_quant4_vector,
};

enum class ColumnType : uint8_t {
  null,
  boolean,
  int8,
  int16,
  int32,
  int64,
  uint8,
  uint16,
  uint32,
  uint64,
  float32,
  float64,
  string,
  binary,
  string_dict,
  timestamp,
  date,
  float32_vector,
  float16_vector,
  blob,
  bfloat16_vector,
  int8_vector,
  uint8_vector,
  bit1_vector,
  turbo_quant2_vector,
  turbo_quant3_vector,
  turbo_quant4_vector,
};

/// Says what the values of a column are underneath: all integers, timestamps and dates are `int64`;
/// texts, binaries and blob descriptors are `bytes`.
enum class PhysicalType : uint8_t { boolean, int64, float64, bytes, vector };

struct DataTypeTraits {
  std::string_view name;      // As serialised and as Python shows it: "Int64".
  std::string_view sql_name;  // As messages show it: "BIGINT".
  ColumnType stored_as;
};

struct ColumnTypeTraits {
  std::string_view name;
  PhysicalType physical;
  DataType presented_as;
  VectorCodec codec = VectorCodec::float32;  // Meaningful for vectors only.
};

extern const std::array<DataTypeTraits, 29> kDataTypes;
extern const std::array<ColumnTypeTraits, 27> kColumnTypes;

inline const DataTypeTraits& traits(DataType type) { return kDataTypes[static_cast<size_t>(type)]; }
inline const ColumnTypeTraits& traits(ColumnType type) { return kColumnTypes[static_cast<size_t>(type)]; }

constexpr bool is_text(ColumnType type) { return type == ColumnType::string || type == ColumnType::string_dict; }
constexpr bool is_integer(ColumnType type) { return type >= ColumnType::int8 && type <= ColumnType::uint64; }
constexpr bool is_float(ColumnType type) { return type == ColumnType::float32 || type == ColumnType::float64; }
constexpr bool is_vector(ColumnType type) { return type >= ColumnType::float32_vector && type != ColumnType::blob; }
constexpr bool is_quantized(ColumnType type) { return is_vector(type) && type != ColumnType::float32_vector; }

/// Compares types as schemas do: whether text is stored with a dictionary makes no difference.
constexpr bool same_column_type(ColumnType a, ColumnType b) { return a == b || (is_text(a) && is_text(b)); }

/// Returns the type in which a column is read: Int64 for all integers, Float64 for both floats, Timestamp in
/// microseconds, Date32, Utf8, Binary, LargeBinary for blobs, and fixed-size lists of `dimension` float32 for vectors.
/// A vector column that never held a vector has the dimension 0 and reads as Utf8.
TypePtr arrow_type_of(ColumnType, uint32_t dimension = 0);

/// Returns the type of a new column for Arrow data of this type, or nothing if no column type holds it.
std::optional<ColumnType> column_type_of(const arrow::DataType&);

}  // namespace quorvane
