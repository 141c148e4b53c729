#include "query/expressions/scope.h"

#include <arrow/record_batch.h>

#include <algorithm>

#include "data/take_rows.h"
#include "query/ast/expression.h"

namespace quorvane {

std::optional<int> find_column(std::span<const ScopeColumn> columns, const sql::Name& name) {
  auto found = std::ranges::find(columns, name.text(), &ScopeColumn::name);
  if (found == columns.end()) found = std::ranges::find(columns, name.column, &ScopeColumn::name);
  return found == columns.end() ? std::nullopt : std::optional<int>(found - columns.begin());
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
