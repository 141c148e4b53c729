// Converts JSON values into an Arrow array, one column at a time. In a text column, any value but a string is its JSON
// text.
#pragma once

#include <span>
#include <unordered_map>

#include "files/input/inferred_table.h"
#include "files/json/json_reader.h"

namespace quorvane {

/// Returns the kind of a value, for type inference.
SeenValues::Kind json_column_kind(JsonValue);

/// The columns that the keys of JSON objects name, in the order in which they first appear.
class JsonColumns {
 public:
  JsonColumns(InferredColumns, std::string_view path);

  /// Returns the position of the key's column. The objects of a file tend to list their keys alike, so the key is first
  /// compared with the column `expected`.
  std::optional<size_t> find(JsonValue key, size_t expected) const {
    if (expected < list_.size() && key.kind == JsonValue::Kind::string && list_[expected].name == key.text())
      return expected;
    return find(key.unescaped());
  }

  size_t find_or_add(JsonValue key, size_t expected);
  void merge(const InferredColumns&);

  InferredColumns& list() { return list_; }

 private:
  std::optional<size_t> find(const std::string& name) const;
  size_t add(std::string name);

  InferredColumns list_;
  std::unordered_map<std::string, size_t> positions_;
  std::string_view path_;
};

/// One column of the rows that are being read.
struct JsonColumnValues {
  std::span<const JsonValue> values;
  const InferredColumn& column;
  ColumnType inferred_type;
  FunctionRef<uint64_t(size_t)> row_number;  // For messages.
};

/// Converts to the column of the request's target if it has one of that name. Otherwise converts to the inferred type,
/// or throws TypeMismatch.
ArrayPtr json_values_to_array(const JsonColumnValues&, const FileRequest&);

}  // namespace quorvane
