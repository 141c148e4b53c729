#include "query/expressions/scope.h"

#include <arrow/record_batch.h>

#include <algorithm>

#include "data/take_rows.h"
#include "query/ast/expression.h"

namespace quorvane {

std::optional<int> find_column(std::span<const ScopeColumn> columns, const sql::Name& name) {
  auto first_that = [&](auto matches) -> std::optional<int> {
    auto found = std::ranges::find_if(columns, matches);
    return found == columns.end() ? std::nullopt : std::optional<int>(found - columns.begin());
  };
  auto has_name = [&](const ScopeColumn& column) { return column.name == name.column; };
  if (name.table.empty()) return first_that(has_name);
  if (auto found =
          first_that([&](const ScopeColumn& column) { return column.label == name.table && has_name(column); }))
    return found;
  if (auto dotted = first_that([text = name.text()](const ScopeColumn& column) { return column.name == text; }))
    return dotted;
  bool several_sources =
      first_that([&](const ScopeColumn& column) { return column.label != columns[0].label; }).has_value();
  return several_sources ? std::nullopt : first_that(has_name);
}

Error unknown_column(Place place, std::string_view name) {
  static constexpr std::pair<std::string_view, std::string_view> kAroundName[] = {
      {"Column '", "' not found"}, {"Projected column '", "' does not exist"}, {"Column: ", ""},
      {"Column ", " not found"},   {"Group column '", "' not found"},
  };
  auto [before, after] = kAroundName[static_cast<size_t>(place)];
  return Error{ErrorKind::not_found, before, name, after};
}

BatchScope::BatchScope(const arrow::RecordBatch& batch) : columns_(batch.columns()) {}

ArrayPtr BatchScope::values(int column, const RowSelection& rows) const {
  return take_rows(*columns_[column - first_], rows);
}

}  // namespace quorvane
