#include "python/selections.h"

#include <arrow/record_batch.h>

#include <algorithm>
#include <cmath>
#include <map>

#include "base/numbers.h"
#include "base/sorted.h"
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

std::optional<SingleRow> read_row(const Snapshot& snapshot, RowId id, const std::vector<std::string>* names) {
  std::optional<RowPlace> place = snapshot.locate(id);
  auto columns = find_columns(*snapshot.schema, names);
  if (!place || !columns) return {};
  SingleRow row{snapshot.schema, *std::move(columns), {}};
  row.cells.reserve(row.columns.size());
  for (int column : row.columns)
    row.cells.push_back(column == kIdColumn ? Value::int64(number_of(id)) : snapshot.cell(*place, column));
  return row;
}

BatchPtr read_every_id(const Snapshot& snapshot, RowIds ids, const std::vector<std::string>* names,
                       CallContext& context) {
  auto columns = find_columns(*snapshot.schema, names);
  if (!columns) return nullptr;
  ids = sorted_without_repeats(std::move(ids));
  BatchPtr rows = read(snapshot, {.columns = *columns, .rows = std::span<const RowId>(ids)}, context);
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

sql::ExprPtr ColumnComparison::as_expression(const TableSchema& schema) const {
  using enum sql::BinaryOperator;
  std::optional<int> position = find_position(schema, column);
  if (!position) return nullptr;
  ColumnType type = *position == kIdColumn ? ColumnType::int64 : schema.columns[*position].type;
  if (!(constant.is_string() ? is_text(type) : holds_numbers(type))) return nullptr;

  auto compare = [&](sql::BinaryOperator how, Value with) {
    return sql::make_expr(
        sql::BinaryOp{sql::make_expr(sql::Column{{"", column}}), {{how, sql::make_expr(sql::Literal{with})}}});
  };
  if (!is_time(type) || !constant.is_float()) return compare(op, constant);

  // SQL compares days and microseconds with whole numbers only.
  double whole = op == Lt || op == Ge ? std::ceil(constant.as_double()) : std::floor(constant.as_double());
  bool never = std::isnan(whole) || (op == Eq && whole != constant.as_double());
  return never ? compare(Lt, Value::int64(INT64_MIN)) : compare(op, Value::int64(saturate<int64_t>(whole)));
}

}  // namespace quorvane::python
