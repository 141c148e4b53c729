// Changes to a table's columns, as values. The caller makes one, adjusts its constraints if necessary, and passes it to
// a TableWriter.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "data/schema.h"

namespace quorvane {

struct SchemaChange {
  TableSchema schema;
  /// For each column of `schema`, its position in the old schema. A column without one is new: it is quantized from its
  /// source if the schema derives it, and NULL in all rows otherwise.
  std::vector<std::optional<int>> origins;

  /// Tells whether rows stored with the schema `old` stay valid without being rewritten.
  bool keeps_rows_of(const TableSchema& old) const;
  /// Returns the positions in `old` of the columns that are dropped, the highest first.
  std::vector<size_t> dropped_from(const TableSchema& old) const;
};

/// Throws if a new column cannot have the name, since it is taken or is `_id`.
void require_free_name(const TableSchema&, std::string_view name);

/// Returns the change that changes nothing.
SchemaChange keep_columns(const TableSchema&);

SchemaChange add_column(const TableSchema&, Column);

/// Adds a column that holds a quantized copy of the vectors in `source`, now and after every change.
SchemaChange add_derived_column(const TableSchema&, Column, std::string_view source);

/// Throws if a column is missing, or is the source of a quantized one that stays.
SchemaChange drop_columns(const TableSchema&, std::span<const std::string> names);

/// Renames the column in the derivations too. Throws if it is missing, or if the new name is taken or is `_id`.
SchemaChange rename_column(const TableSchema&, std::string_view from, std::string_view to);

/// Returns the position of the column that this one is a quantized copy of, if it is one.
std::optional<size_t> source_of_derived_column(const TableSchema&, std::string_view name);

}  // namespace quorvane
