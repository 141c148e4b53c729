#include "query/binder/file_shapes.h"

#include <algorithm>

#include "base/numbers.h"
#include "data/row_selection.h"
#include "query/ast/forms.h"
#include "query/ast/walk.h"
#include "query/binder/predicate_shapes.h"

namespace quorvane {
namespace {

/// Returns the name without its qualifier, or the empty text if the expression is no column.
std::string column_named(const sql::ExprPtr& expr) {
  auto* column = expr ? expr->as<sql::Column>() : nullptr;
  return column ? column->name.column : "";
}

bool has_one_source_and_no_distinct(const sql::SelectStatement& statement) {
  return statement.joins.empty() && !statement.distinct;
}

bool neither_groups_nor_sorts(const sql::SelectStatement& statement) {
  return statement.group_by.empty() && !statement.having && statement.order_by.empty();
}

bool shows_first_row(const sql::SelectStatement& statement) {
  return statement.limit != 0u && statement.offset.value_or(0) == 0;
}

bool shows_aggregates_of(const sql::SqlExpr& having, const std::vector<sql::SelectColumn>& items) {
  bool shows_all = true;
  sql::for_each_expr(having, [&](const sql::SqlExpr& expr) {
    auto* call = expr.as<sql::Function>();
    const auto function = call ? sql::find_aggregate(call->name) : std::nullopt;
    auto is_same = [&](const sql::SelectColumn& item) {
      auto* shown = item.as<sql::Aggregate>();
      return shown && shown->func == function &&
             column_named(shown->argument) == column_named(call->args.empty() ? nullptr : call->args.front());
    };
    shows_all &= !function || std::ranges::any_of(items, is_same);
    return sql::Walk::inside;
  });
  return shows_all;
}

}  // namespace

uint64_t file_read_row_limit(const sql::SelectStatement& statement) {
  auto is_computed = [](const sql::SelectColumn& item) {
    return item.is<sql::Aggregate>() || item.is<sql::Expression>() || item.is<sql::WindowFunction>();
  };
  const bool is_plain = has_one_source_and_no_distinct(statement) && neither_groups_nor_sorts(statement) &&
                        !statement.where_clause && std::ranges::none_of(statement.columns, is_computed);
  return is_plain && statement.limit ? saturating_add(*statement.limit, statement.offset.value_or(0)) : kNoLimit;
}

std::optional<std::string> count_star_select_name(const sql::SelectStatement& statement) {
  auto* count = statement.columns.size() == 1 ? statement.columns.front().as<sql::Aggregate>() : nullptr;
  if (!count || count->func != sql::AggregateFunction::Count || count->distinct) return std::nullopt;
  auto* literal = count->argument ? count->argument->as<sql::Literal>() : nullptr;
  if (count->argument && !(literal && literal->value.is_number())) return std::nullopt;
  if (!has_one_source_and_no_distinct(statement) || !neither_groups_nor_sorts(statement)) return std::nullopt;
  return count->alias.value_or("COUNT(*)");
}

std::optional<NumericComparison> as_numeric_comparison(const sql::SqlExpr& expr) {
  using enum sql::BinaryOperator;
  const auto test = sql::as_literal_comparison(expr);
  if (!test || !test->literal.is_number()) return std::nullopt;
  if (test->literal.is_integer() && !exact_float(test->literal.as_int64())) return std::nullopt;
  const sql::BinaryOperator op = test->op;
  const char sign = op == Eq ? '=' : op == NotEq ? '!' : op == Lt || op == Le ? '<' : '>';
  return NumericComparison{
      .column = test->column, .op = sign, .or_equal = op == Le || op == Ge, .number = test->literal.to_double()};
}

std::optional<std::string> simple_group_key(const sql::SelectStatement& statement, const TableSchema& schema) {
  if (statement.group_by.size() != 1 || !has_one_source_and_no_distinct(statement) || !shows_first_row(statement))
    return std::nullopt;
  if (statement.where_clause && range_conjunction_list(*statement.where_clause, schema).empty()) return std::nullopt;
  if (statement.having && !shows_aggregates_of(*statement.having, statement.columns)) return std::nullopt;

  const std::string key = column_named(statement.group_by.front());
  bool shows_key = false, aggregates_column = false;
  for (const sql::SelectColumn& item : statement.columns) {
    auto* plain = item.as<sql::Column>();
    auto* renamed = item.as<sql::ColumnAlias>();
    auto* aggregate = item.as<sql::Aggregate>();
    if ((plain && plain->name.column == key) || (renamed && renamed->column.column == key))
      shows_key = true;
    else if (!aggregate || aggregate->distinct || (aggregate->argument && column_named(aggregate->argument).empty()))
      return std::nullopt;
    else if (aggregate->argument)
      aggregates_column = true;
  }
  return shows_key && aggregates_column ? std::optional(key) : std::nullopt;
}

std::vector<std::string> distinct_count_columns(const sql::SelectStatement& statement) {
  if (!has_one_source_and_no_distinct(statement) || !neither_groups_nor_sorts(statement) ||
      !shows_first_row(statement) || statement.where_clause)
    return {};
  std::vector<std::string> columns;
  for (const sql::SelectColumn& item : statement.columns) {
    auto* count = item.as<sql::Aggregate>();
    if (!count || count->func != sql::AggregateFunction::Count || !count->distinct) return {};
    if (columns.emplace_back(column_named(count->argument)).empty()) return {};
  }
  return columns;
}

}  // namespace quorvane
