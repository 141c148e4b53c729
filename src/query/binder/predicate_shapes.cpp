#include "query/binder/predicate_shapes.h"

#include <algorithm>

#include "storage/format/segment.h"

namespace quorvane {
namespace {

constexpr size_t kMostRanges = 8;

/// A column compared with a literal.
struct Comparison {
  int column;
  sql::BinaryOperator op;
  const Value& literal;
  bool is_literal_first;
};

std::optional<Comparison> as_comparison(const sql::SqlExpr& expr, const TableSchema& schema) {
  auto* chain = expr.as<sql::BinaryOp>();
  if (!chain || chain->precedence() != sql::Precedence::Comparison) return std::nullopt;
  const auto& [op, second] = chain->rest.front();
  const bool is_literal_first = chain->first->is<sql::Literal>();
  auto* literal = (is_literal_first ? chain->first : second)->as<sql::Literal>();
  const auto column = table_column(*(is_literal_first ? second : chain->first), schema);
  if (!literal || !column) return std::nullopt;
  return Comparison{*column, op, literal->value, is_literal_first};
}

/// A text beside a numeric column counts as a number, since the binder has converted it.
bool is_numeric_bound(const Value& literal, int column, const TableSchema& schema) {
  const ColumnType type = column == kIdColumn ? ColumnType::int64 : schema.columns[column].type;
  return (is_integer(type) || is_float(type)) && (literal.is_number() || literal.is_string());
}

bool add_ranges(const sql::SqlExpr& expr, const TableSchema& schema, std::vector<int>& columns) {
  const sql::SqlExpr& bare = sql::without_parens(expr);
  if (auto* chain = bare.as<sql::BinaryOp>(); chain && chain->precedence() == sql::Precedence::And) {
    auto add = [&](const sql::Operation& next) { return add_ranges(*next.operand, schema, columns); };
    return add_ranges(*chain->first, schema, columns) && std::ranges::all_of(chain->rest, add);
  }
  const auto column = simple_column_predicate(bare, schema);
  if (column) columns.push_back(*column);
  return column && columns.size() <= kMostRanges;
}

}  // namespace

std::optional<int> table_column(const sql::Name& name, const TableSchema& schema) {
  if (name.column == kIdColumnName) return kIdColumn;
  return schema.column_index_by_name(name.column);
}

std::optional<int> table_column(const sql::SqlExpr& expr, const TableSchema& schema) {
  auto* column = expr.as<sql::Column>();
  return column ? table_column(column->name, schema) : std::nullopt;
}

std::optional<int> string_equality_predicate(const sql::SqlExpr& expr, const TableSchema& schema) {
  const auto test = as_comparison(expr, schema);
  if (!test || test->op != sql::BinaryOperator::Eq || test->column == kIdColumn) return std::nullopt;
  const bool has_text = test->literal.is_string() && !test->literal.as_bytes().empty();
  return has_text && is_text(schema.columns[test->column].type) ? std::optional(test->column) : std::nullopt;
}

std::optional<int> between_range_predicate(const sql::SqlExpr& expr, const TableSchema& schema) {
  auto* between = expr.as<sql::Between>();
  const auto column = between && !between->negated ? table_column(between->column, schema) : std::nullopt;
  auto is_bound = [&](const sql::ExprPtr& bound) {
    auto* literal = bound->as<sql::Literal>();
    return literal && is_numeric_bound(literal->value, *column, schema);
  };
  return column && is_bound(between->low) && is_bound(between->high) ? column : std::nullopt;
}

std::optional<int> numeric_range_predicate(const sql::SqlExpr& expr, const TableSchema& schema) {
  const auto test = as_comparison(expr, schema);
  if (!test || test->op == sql::BinaryOperator::NotEq) return std::nullopt;
  if (test->op == sql::BinaryOperator::Eq && test->is_literal_first) return std::nullopt;
  return is_numeric_bound(test->literal, test->column, schema) ? std::optional(test->column) : std::nullopt;
}

std::optional<int> simple_column_predicate(const sql::SqlExpr& expr, const TableSchema& schema) {
  const auto column = between_range_predicate(expr, schema);
  return column ? column : numeric_range_predicate(expr, schema);
}

std::vector<int> range_conjunction_list(const sql::SqlExpr& expr, const TableSchema& schema) {
  std::vector<int> columns;
  return add_ranges(expr, schema, columns) ? columns : std::vector<int>{};
}

}  // namespace quorvane
