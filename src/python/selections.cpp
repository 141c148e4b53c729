#include "python/selections.h"

#include <arrow/record_batch.h>

#include <algorithm>
#include <map>

#include "storage/scan/read.h"

namespace quorvane::python {
namespace {

std::optional<int> find_position(const TableSchema& schema, std::string_view name) {
  if (name == kIdColumnName) return kIdColumn;
  return schema.column_index_by_name(name);
}

}  // namespace

std::optional<std::vector<int>> find_columns(const TableSchema& schema, const std::vector<std::string>* names) {
  if (!names) return all_columns(schema);
  std::vector<int> positions;
  for (const std::string& name : *names) {
    std::optional<int> position = find_position(schema, name);
    if (!position) return {};
    positions.push_back(*position);
  }
  return positions;
}

BatchPtr read_every_id(const Snapshot& snapshot, RowIds ids, const std::vector<std::string>* names, Work& work) {
  auto columns = find_columns(*snapshot.schema, names);
  if (!columns) return nullptr;
  std::ranges::sort(ids);
  ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
  BatchPtr rows = read(snapshot, {.columns = *columns, .rows = std::span<const RowId>(ids)}, work);
  return rows->num_rows() == std::ssize(ids) ? rows : nullptr;
}

std::optional<ColumnComparison> ColumnComparison::parse(const std::string& column, std::string_view op,
                                                        const Value& constant) {
  using enum sql::BinaryOperator;
  static const std::map<std::string_view, sql::BinaryOperator> kOperators = {
      {"<", Lt}, {"<=", Le}, {"=", Eq}, {">=", Ge}, {">", Gt}};
  auto found = kOperators.find(op);
  if (found == kOperators.end()) return {};
  return ColumnComparison{column, found->second, constant};
}

bool ColumnComparison::suits(const TableSchema& schema) const {
  std::optional<int> position = find_position(schema, column);
  if (!position) return false;
  ColumnType type = *position == kIdColumn ? ColumnType::int64 : schema.columns[*position].type;
  return constant.is_string() ? is_text(type) : holds_numbers(type);
}

sql::ExprPtr ColumnComparison::as_expression() const {
  return sql::make_expr(
      sql::BinaryOp{sql::make_expr(sql::Column{{"", column}}), {{op, sql::make_expr(sql::Literal{constant})}}});
}

}  // namespace quorvane::python
