#include "storage/snapshot/schema_change.h"

#include <algorithm>

#include "base/error.h"

namespace quorvane {
namespace {

size_t position_of(const TableSchema& schema, std::string_view name) {
  std::optional<size_t> position = schema.column_index_by_name(name);
  if (!position) throw Error{ErrorKind::not_found, "Column '", name, "' not found"};
  return *position;
}

void require_no_copies(const TableSchema& schema, std::string_view source) {
  std::vector<std::string_view> copies;
  for (const VectorDerivation& derivation : schema.vector_derivations)
    if (derivation.source == source) copies.push_back(derivation.target);
  if (copies.empty()) return;
  throw Error{ErrorKind::invalid_input, "Cannot drop source vector column '", source,
              "'; quantized columns depend on it: ", join(copies, ", ")};
}

}  // namespace

bool SchemaChange::keeps_rows_of(const TableSchema& old) const {
  for (size_t i = 0; i < origins.size(); ++i) {
    bool is_new = i >= old.columns.size();
    if (is_new ? origins[i] || source_of_derived_column(schema, schema.columns[i].name) : origins[i] != i) return false;
  }
  return origins.size() >= old.columns.size();
}

std::vector<size_t> SchemaChange::dropped_from(const TableSchema& old) const {
  std::vector<bool> stays(old.columns.size());
  for (std::optional<int> origin : origins)
    if (origin) stays[*origin] = true;
  std::vector<size_t> dropped;
  for (size_t position = stays.size(); position-- > 0;)
    if (!stays[position]) dropped.push_back(position);
  return dropped;
}

void require_free_name(const TableSchema& schema, std::string_view name) {
  if (name == kIdColumnName || schema.column_index_by_name(name))
    throw Error{ErrorKind::already_exists, "Column '", name, "' already exists"};
}

SchemaChange keep_columns(const TableSchema& schema) {
  SchemaChange change{schema, {}};
  for (int i = 0; i < std::ssize(schema.columns); ++i) change.origins.push_back(i);
  return change;
}

SchemaChange add_column(const TableSchema& schema, Column column) {
  require_free_name(schema, column.name);
  SchemaChange change = keep_columns(schema);
  change.schema.add_column(std::move(column));
  change.origins.emplace_back();
  return change;
}

SchemaChange add_derived_column(const TableSchema& schema, Column column, std::string_view source) {
  column.dimension = schema.vector_source(source).dimension;
  SchemaChange change = add_column(schema, std::move(column));
  change.schema.add_vector_derivation({std::string(source), change.schema.columns.back().name});
  return change;
}

SchemaChange drop_columns(const TableSchema& schema, std::span<const std::string> names) {
  SchemaChange change = keep_columns(schema);
  std::erase_if(change.schema.vector_derivations,
                [&](const VectorDerivation& derivation) { return std::ranges::count(names, derivation.target); });
  for (const std::string& name : names) {
    require_no_copies(change.schema, name);
    size_t position = position_of(change.schema, name);
    change.schema.columns.erase(change.schema.columns.begin() + position);
    change.origins.erase(change.origins.begin() + position);
  }
  return change;
}

SchemaChange rename_column(const TableSchema& schema, std::string_view from, std::string_view to) {
  size_t position = position_of(schema, from);
  require_free_name(schema, to);
  SchemaChange change = keep_columns(schema);
  change.schema.columns[position].name = to;
  for (VectorDerivation& derivation : change.schema.vector_derivations)
    for (std::string* name : {&derivation.source, &derivation.target})
      if (*name == from) *name = to;
  return change;
}

std::optional<size_t> source_of_derived_column(const TableSchema& schema, std::string_view name) {
  auto found = std::ranges::find(schema.vector_derivations, name, &VectorDerivation::target);
  return found == schema.vector_derivations.end() ? std::nullopt : schema.column_index_by_name(found->source);
}

}  // namespace quorvane
