#include "query/binder/predicate_shapes.h"

#include <algorithm>
#include <set>

#include "base/numbers.h"
#include "query/ast/forms.h"
#include "query/ast/walk.h"
#include "storage/format/segment.h"

namespace quorvane {
namespace {

constexpr size_t kMostRanges = 8;
constexpr size_t kMostLanes = 2;
constexpr size_t kMostListedValues = 16;

/// A comparison with a literal whose column the table has.
struct Comparison : sql::LiteralComparison {
  int position;
};

std::optional<Comparison> as_comparison(const sql::SqlExpr& expr, const TableSchema& schema) {
  const auto test = sql::as_literal_comparison(expr);
  const auto position = test ? table_column(sql::Name{{}, test->column}, schema) : std::nullopt;
  return position ? std::optional(Comparison{*test, *position}) : std::nullopt;
}

/// A text beside a numeric column counts as a number, since the binder has converted it.
bool is_numeric_bound(const Value& literal, int column, const TableSchema& schema) {
  const ColumnType type = column == kIdColumn ? ColumnType::int64 : schema.columns[column].type;
  return (is_integer(type) || is_float(type)) && (literal.is_number() || literal.is_string());
}

bool is_text_column(std::optional<int> column, const TableSchema& schema) {
  return column && column != kIdColumn && is_text(schema.columns[*column].type);
}

/// Returns the chain if the expression joins its operands by this operator, AND or OR.
const sql::BinaryOp* as_chain(const sql::SqlExpr& expr, sql::Precedence precedence) {
  auto* chain = expr.as<sql::BinaryOp>();
  return chain && chain->precedence() == precedence ? chain : nullptr;
}

const sql::BinaryOp* as_and_or(const sql::SqlExpr& expr) {
  const sql::BinaryOp* conjunction = as_chain(expr, sql::Precedence::And);
  return conjunction ? conjunction : as_chain(expr, sql::Precedence::Or);
}

bool all_operands(const sql::BinaryOp& chain, FunctionRef<bool(const sql::SqlExpr&)> holds) {
  return holds(*chain.first) &&
         std::ranges::all_of(chain.rest, [&](const sql::Operation& next) { return holds(*next.operand); });
}

bool add_ranges(const sql::SqlExpr& expr, const TableSchema& schema, std::vector<int>& columns) {
  const sql::SqlExpr& bare = sql::without_parens(expr);
  if (const sql::BinaryOp* chain = as_chain(bare, sql::Precedence::And))
    return all_operands(*chain, [&](const sql::SqlExpr& operand) { return add_ranges(operand, schema, columns); });
  const auto column = simple_column_predicate(bare, schema);
  if (column) columns.push_back(*column);
  return column && columns.size() <= kMostRanges;
}

/// Recognises BETWEEN and NOT BETWEEN with numeric bounds.
std::optional<int> numeric_between(const sql::SqlExpr& expr, const TableSchema& schema) {
  auto* between = expr.as<sql::Between>();
  const auto column = between ? table_column(between->column, schema) : std::nullopt;
  auto is_bound = [&](const sql::ExprPtr& bound) {
    auto* literal = bound->as<sql::Literal>();
    return literal && is_numeric_bound(literal->value, *column, schema);
  };
  return column && is_bound(between->low) && is_bound(between->high) ? column : std::nullopt;
}

/// Returns the column of a test that a fused predicate may have as a leaf.
std::optional<int> fused_leaf(const sql::SqlExpr& expr, int key_column, const TableSchema& schema) {
  auto suits = [&](const Value& literal, int column) {
    if (column == key_column || column == kIdColumn) return column == key_column && literal.is_string();
    const bool is_fraction = literal.is_float() && !exact_integer(literal.as_double());
    return is_numeric_bound(literal, column, schema) && !(is_fraction && is_integer(schema.columns[column].type));
  };
  if (auto* list = expr.as<sql::In>()) {
    const auto column = table_column(list->column, schema);
    const bool is_leaf = column && !list->values.empty() && list->values.size() <= kMostListedValues &&
                         std::ranges::all_of(list->values, [&](const Value& value) { return suits(value, *column); });
    return is_leaf ? column : std::nullopt;
  }
  const auto test = as_comparison(expr, schema);
  if (!test) return numeric_between(expr, schema);
  const bool has_operator =
      test->op == sql::BinaryOperator::Eq || (test->position != key_column && test->op != sql::BinaryOperator::NotEq);
  return has_operator && suits(test->literal, test->position) ? std::optional(test->position) : std::nullopt;
}

bool add_lanes(const sql::SqlExpr& expr, int key_column, const TableSchema& schema, std::vector<int>& lanes) {
  const sql::SqlExpr& bare = sql::without_parens(expr);
  auto add = [&](const sql::SqlExpr& operand) { return add_lanes(operand, key_column, schema, lanes); };
  if (const sql::BinaryOp* chain = as_and_or(bare)) return all_operands(*chain, add);
  if (auto* unary = bare.as<sql::UnaryOp>()) return unary->op == sql::UnaryOperator::Not && add(*unary->expr);
  const auto column = fused_leaf(bare, key_column, schema);
  if (column && column != key_column && !std::ranges::count(lanes, *column)) lanes.push_back(*column);
  return column && lanes.size() <= kMostLanes;
}

bool is_scan_value(const Value& value) {
  return value.is_number() || value.is_string() || value.kind() == ValueKind::boolean;
}

bool is_scan_constant(const sql::SqlExpr& expr) {
  auto* unary = expr.as<sql::UnaryOp>();
  const bool is_negated = unary && unary->op == sql::UnaryOperator::Minus;
  auto* literal = (is_negated ? *unary->expr : expr).as<sql::Literal>();
  return literal && (is_negated ? literal->value.is_number() : is_scan_value(literal->value));
}

/// Returns the column of a test that a scan predicate may have as a leaf.
std::optional<int> scan_leaf(const sql::SqlExpr& expr, const TableSchema& schema) {
  if (auto* test = expr.as<sql::IsNull>()) return table_column(test->column, schema);
  if (auto* list = expr.as<sql::In>(); list && !list->negated) {
    auto suits = [](const Value& value) { return value.is_null() || is_scan_value(value); };
    return std::ranges::all_of(list->values, suits) ? table_column(list->column, schema) : std::nullopt;
  }
  if (auto* range = expr.as<sql::Between>(); range && !range->negated)
    return is_scan_constant(*range->low) && is_scan_constant(*range->high) ? table_column(range->column, schema)
                                                                           : std::nullopt;
  const sql::BinaryOp* comparison = as_chain(expr, sql::Precedence::Comparison);
  if (!comparison) return std::nullopt;
  const sql::SqlExpr &left = *comparison->first, &right = *comparison->rest[0].operand;
  if (is_scan_constant(right)) return table_column(left, schema);
  return is_scan_constant(left) ? table_column(right, schema) : std::nullopt;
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
  if (!test || test->op != sql::BinaryOperator::Eq) return std::nullopt;
  const bool has_text = test->literal.is_string() && !test->literal.as_bytes().empty();
  return has_text && is_text_column(test->position, schema) ? std::optional(test->position) : std::nullopt;
}

std::optional<int> between_range_predicate(const sql::SqlExpr& expr, const TableSchema& schema) {
  const auto column = numeric_between(expr, schema);
  return column && !expr.as<sql::Between>()->negated ? column : std::nullopt;
}

std::optional<int> numeric_range_predicate(const sql::SqlExpr& expr, const TableSchema& schema) {
  const auto test = as_comparison(expr, schema);
  if (!test || test->op == sql::BinaryOperator::NotEq) return std::nullopt;
  if (test->op == sql::BinaryOperator::Eq && test->is_mirrored) return std::nullopt;
  return is_numeric_bound(test->literal, test->position, schema) ? std::optional(test->position) : std::nullopt;
}

std::optional<int> simple_column_predicate(const sql::SqlExpr& expr, const TableSchema& schema) {
  const auto column = between_range_predicate(expr, schema);
  return column ? column : numeric_range_predicate(expr, schema);
}

std::vector<int> range_conjunction_list(const sql::SqlExpr& expr, const TableSchema& schema) {
  std::vector<int> columns;
  return add_ranges(expr, schema, columns) ? columns : std::vector<int>{};
}

std::optional<int> prefix_like_predicate(const sql::SqlExpr& expr, const TableSchema& schema) {
  auto* like = expr.as<sql::Like>();
  if (!like || like->negated || like->pattern.size() < 2) return std::nullopt;
  const auto column = table_column(like->column, schema);
  const bool is_prefix = like->pattern.back() == '%' && like->pattern.find_first_of("%_") == like->pattern.size() - 1;
  return is_prefix && is_text_column(column, schema) ? column : std::nullopt;
}

std::optional<int> text_function_predicate(const sql::SqlExpr& expr, const TableSchema& schema) {
  const sql::BinaryOp* comparison = as_chain(expr, sql::Precedence::Comparison);
  if (!comparison) return std::nullopt;
  const sql::SqlExpr *function = comparison->first.get(), *constant = comparison->rest[0].operand.get();
  if (function->is<sql::Literal>()) std::swap(function, constant);
  if (!constant->is<sql::Literal>() || function->is<sql::Column>()) return std::nullopt;

  bool has_subquery = false;
  sql::for_each_expr(*function, [&](const sql::SqlExpr& part) {
    has_subquery |= sql::subquery_of(part) != nullptr;
    return sql::Walk::inside;
  });
  std::set<std::optional<int>> columns;
  sql::for_each_name(*function, [&](const sql::Name& name) { columns.insert(table_column(name, schema)); });
  return !has_subquery && columns.size() == 1 && is_text_column(*columns.begin(), schema) ? *columns.begin()
                                                                                          : std::nullopt;
}

bool is_not_between_and_not_like(const sql::SqlExpr& expr, const TableSchema& schema) {
  const sql::BinaryOp* chain = as_chain(sql::without_parens(expr), sql::Precedence::And);
  if (!chain || chain->rest.size() != 1) return false;
  const sql::SqlExpr *range = &sql::without_parens(*chain->first),
                     *pattern = &sql::without_parens(*chain->rest[0].operand);
  if (range->is<sql::Like>()) std::swap(range, pattern);
  auto* like = pattern->as<sql::Like>();
  return like && like->negated && numeric_between(*range, schema) && range->as<sql::Between>()->negated;
}

std::optional<std::vector<int>> fused_predicate_lanes(const sql::SqlExpr& expr, int key_column,
                                                      const TableSchema& schema) {
  std::vector<int> lanes;
  return add_lanes(expr, key_column, schema, lanes) ? std::optional(lanes) : std::nullopt;
}

bool is_scan_predicate(const sql::SqlExpr& expr, const TableSchema& schema) {
  const sql::SqlExpr& bare = sql::without_parens(expr);
  if (const sql::BinaryOp* chain = as_and_or(bare))
    return all_operands(*chain, [&](const sql::SqlExpr& operand) { return is_scan_predicate(operand, schema); });
  const auto column = scan_leaf(bare, schema);
  if (!column || column == kIdColumn) return false;
  const ColumnType type = schema.columns[*column].type;
  return is_integer(type) || is_float(type) || is_text(type) || type == ColumnType::boolean;
}

}  // namespace quorvane
