#include "data/schema.h"

#include <algorithm>

#include "base/error.h"

namespace quorvane {

std::optional<size_t> TableSchema::column_index_by_name(std::string_view name) const {
  return name_index.find(columns, name);
}

size_t TableSchema::add_column(Column column) {
  if (auto position = column_index_by_name(column.name)) return *position;
  columns.push_back(std::move(column));
  return columns.size() - 1;
}

bool TableSchema::has_constraints() const {
  return std::ranges::any_of(columns, [](const Column& column) { return column.constraints != ColumnConstraints{}; });
}

bool TableSchema::extends(const TableSchema& earlier) const {
  auto same = [](const Column& a, const Column& b) { return a.name == b.name && same_column_type(a.type, b.type); };
  return std::ranges::mismatch(earlier.columns, columns, same).in1 == earlier.columns.end();
}

const Column& TableSchema::vector_source(std::string_view name) const {
  auto position = column_index_by_name(name);
  if (!position) throw Error{ErrorKind::not_found, "source vector column '", name, "' not found"};
  const Column& column = columns[*position];
  if (!is_vector(column.type) || !stores_floats(traits(column.type).codec))
    throw Error{ErrorKind::invalid_input, "column '", name, "' is not a rescore-capable vector source"};
  return column;
}

void TableSchema::add_vector_derivation(VectorDerivation derivation) {
  const auto& [source_name, target_name, version] = derivation;
  if (source_name == target_name)
    throw Error{ErrorKind::invalid_input, "quantized vector source and target columns must differ"};
  vector_source(source_name);
  auto target = column_index_by_name(target_name);
  if (!target) throw Error{ErrorKind::not_found, "quantized vector target column '", target_name, "' not found"};
  if (!is_quantized(columns[*target].type))
    throw Error{ErrorKind::invalid_input, "column '", target_name, "' is not a quantized vector target"};
  if (std::ranges::count(vector_derivations, target_name, &VectorDerivation::target))
    throw Error{ErrorKind::already_exists, "quantized vector target '", target_name, "' is already registered"};
  vector_derivations.push_back(std::move(derivation));
}

}  // namespace quorvane
