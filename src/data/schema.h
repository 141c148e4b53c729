// The columns of a table with their constraints. A schema is a plain value: copy it, change the copy, share it as
// a SchemaPtr. It does not list `_id`, which every table has.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "data/column_name_index.h"
#include "data/types.h"
#include "data/value.h"

namespace quorvane {

inline constexpr std::string_view kIdColumnName = "_id";

/// A default that is computed when a row is inserted.
enum class DefaultFunction : uint8_t { current_date, current_timestamp, unix_timestamp };

/// A function or a constant. Only constants of the kinds null, boolean, int64, float64, string, date and
/// timestamp can be stored.
using ColumnDefault = std::variant<Value, DefaultFunction>;

struct ForeignKey {
  std::string table;
  std::string column;

  bool operator==(const ForeignKey&) const = default;
};

struct ColumnConstraints {
  bool not_null = false;
  bool primary_key = false;
  bool unique = false;
  bool autoincrement = false;
  std::optional<ColumnDefault> default_value;
  std::optional<std::string> check;  // The SQL text of the condition.
  std::optional<ForeignKey> foreign_key;

  bool operator==(const ColumnConstraints&) const = default;
};

struct Column {
  std::string name;
  ColumnType type = ColumnType::null;
  ColumnConstraints constraints = {};
  /// The length of a vector column's vectors, or 0 while it never held one. The stored schema omits it:
  /// it is filled in from the row groups when a table file is opened.
  uint32_t dimension = 0;

  TypePtr arrow_type() const { return arrow_type_of(type, dimension); }
  bool operator==(const Column&) const = default;
};

/// Says that the column `target` holds a quantized copy of the vectors in `source`.
struct VectorDerivation {
  std::string source;
  std::string target;
  uint16_t codec_version = 1;

  bool operator==(const VectorDerivation&) const = default;
};

struct TableSchema {
  std::vector<Column> columns;  // Names are unique.
  std::vector<VectorDerivation> vector_derivations = {};
  ColumnNameIndex name_index = {};

  /// Compares names exactly.
  std::optional<size_t> column_index_by_name(std::string_view) const;

  /// Appends the column unless its name is taken, and returns the position of the column of that name.
  size_t add_column(Column);

  /// Returns the column, or throws unless it holds float vectors, of which quantized copies can be made.
  const Column& vector_source(std::string_view name) const;

  /// Appends the derivation, or throws if its columns are missing, of the wrong types, or the target has one.
  void add_vector_derivation(VectorDerivation);

  /// Tells whether any column has a constraint or a default.
  bool has_constraints() const;

  /// Tells whether this schema begins with the columns of the earlier one, by their names and types.
  bool extends(const TableSchema& earlier) const;

  bool operator==(const TableSchema&) const = default;
};

using SchemaPtr = std::shared_ptr<const TableSchema>;

}  // namespace quorvane
