#include "query/binder/aggregate_shape.h"

#include <algorithm>

#include "base/assert.h"
#include "base/strings.h"
#include "query/ast/print.h"
#include "query/ast/walk.h"
#include "query/binder/binder.h"
#include "query/binder/predicate_shapes.h"
#include "storage/format/segment.h"

namespace quorvane {
namespace {

using enum ItemRole;
using enum SelectClause;
using Item = AggregateShape::Item;

constexpr int64_t kLargestDivisor = 32768;

const Value* literal_of(const sql::ExprPtr& expr) {
  auto* literal = expr ? expr->as<sql::Literal>() : nullptr;
  return literal ? &literal->value : nullptr;
}

bool is_number(const sql::ExprPtr& expr) { return literal_of(expr) && literal_of(expr)->is_number(); }
bool is_number(const sql::ExprPtr& expr, double number) {
  return is_number(expr) && literal_of(expr)->to_double() == number;
}
bool is_null(const sql::ExprPtr& expr) { return literal_of(expr) && literal_of(expr)->is_null(); }

bool is_integer_within(const sql::ExprPtr& expr, int64_t lowest, int64_t highest = INT64_MAX) {
  const Value* value = literal_of(expr);
  return value && value->is_integer() && value->as_int64() >= lowest && value->as_int64() <= highest;
}

/// Returns the argument if the expression calls this function with one.
const sql::SqlExpr* argument_of(const sql::SqlExpr& expr, std::string_view function) {
  auto* call = expr.as<sql::Function>();
  return call && call->args.size() == 1 && equals_ignoring_case(call->name, function) ? call->args[0].get() : nullptr;
}

const sql::Case* single_branch_case(const sql::SqlExpr* expr) {
  auto* branches = expr ? expr->as<sql::Case>() : nullptr;
  return branches && branches->when_then.size() == 1 ? branches : nullptr;
}

const sql::BinaryOp* as_operation(const sql::SqlExpr* expr, sql::BinaryOperator op) {
  auto* chain = expr ? expr->as<sql::BinaryOp>() : nullptr;
  return chain && chain->rest.size() == 1 && chain->rest[0].op == op ? chain : nullptr;
}

bool is_column_plus_constant(const sql::SqlExpr& expr) {
  const sql::SqlExpr& bare = sql::without_parens(expr);
  const sql::BinaryOp* addition = as_operation(&bare, sql::BinaryOperator::Add);
  if (!addition) return bare.is<sql::Column>();
  const sql::ExprPtr &left = addition->first, &right = addition->rest[0].operand;
  return (left->is<sql::Column>() && is_number(right)) || (is_number(left) && right->is<sql::Column>());
}

Item item_with(ItemRole role, std::optional<int> column) { return column ? Item{role, *column} : Item{}; }

Item counter_item(const sql::SqlExpr& condition, bool has_alias, const TableSchema& schema) {
  if (const auto tested = simple_column_predicate(condition, schema)) return {range_counter, *tested};
  if (auto* test = condition.as<sql::IsNull>()) return item_with(null_counter, table_column(test->column, schema));
  if (!has_alias) return {};
  auto* list = condition.as<sql::In>();
  if (list && !list->negated && std::ranges::all_of(list->values, &Value::is_string))
    return item_with(text_counter, table_column(list->column, schema));
  return item_with(text_counter, string_equality_predicate(condition, schema));
}

Item computed_item(const sql::Expression& item, const TableSchema& schema) {
  if (const sql::Case* summed = single_branch_case(argument_of(*item.expr, "SUM"))) {
    const auto& [condition, result] = summed->when_then[0];
    const bool is_counter = is_number(result, 1) && is_number(summed->else_expr, 0);
    return is_counter ? counter_item(*condition, item.alias.has_value(), schema) : Item{};
  }
  if (const sql::Case* counted = single_branch_case(argument_of(*item.expr, "COUNT"))) {
    const auto& [condition, result] = counted->when_then[0];
    const bool counts_matches = !is_null(result) && (!counted->else_expr || is_null(counted->else_expr));
    return counts_matches ? item_with(range_count, simple_column_predicate(*condition, schema)) : Item{};
  }
  const sql::BinaryOp* quotient = as_operation(argument_of(*item.expr, "AVG"), sql::BinaryOperator::Div);
  if (!quotient || !is_column_plus_constant(*quotient->rest[0].operand)) return {};
  return item_with(ratio, table_column(*quotient->first, schema));
}

ItemRole role_of(sql::AggregateFunction function) {
  switch (function) {
    case sql::AggregateFunction::Count:
      return count;
    case sql::AggregateFunction::Sum:
      return sum;
    case sql::AggregateFunction::Avg:
      return average;
    case sql::AggregateFunction::Min:
      return minimum;
    case sql::AggregateFunction::Max:
      return maximum;
  }
  unreachable();
}

Item aggregate_item(const sql::Aggregate& item, const TableSchema& schema) {
  const ItemRole role = item.distinct ? count_distinct : role_of(item.func);
  if (!item.argument || is_number(item.argument)) return role == count ? Item{count_star} : Item{};
  return item_with(role, table_column(*item.argument, schema));
}

Item describe_item(const sql::SelectColumn& item, const AggregateShape& shape) {
  auto column_item = [&](const sql::Name& name) {
    const std::optional<int> shown = table_column(name, shape.schema);
    auto is_shown = [&](const AggregateShape::Key& key) { return key.form == KeyForm::column && key.column == shown; };
    return item_with(std::ranges::any_of(shape.keys, is_shown) ? key : column, shown);
  };
  if (auto* plain = item.as<sql::Column>()) return column_item(plain->name);
  if (auto* renamed = item.as<sql::ColumnAlias>()) return column_item(renamed->column);
  if (auto* aggregate = item.as<sql::Aggregate>()) return aggregate_item(*aggregate, shape.schema);
  auto* computed = item.as<sql::Expression>();
  if (!computed) return {};
  if (shape.keys.size() == 1 && sql::equivalent(*computed->expr, *shape.statement.group_by[0]))
    return {key, shape.keys[0].column};
  return computed_item(*computed, shape.schema);
}

AggregateShape::Key describe_key(const sql::SqlExpr& key, const TableSchema& schema) {
  const KeyForm form = key.is<sql::Column>() ? KeyForm::column : form_of_call(key);
  if (form == KeyForm::other) return {};
  const auto read = table_column(form == KeyForm::column ? key : *key.as<sql::Function>()->args[0], schema);
  return read ? AggregateShape::Key{form, *read} : AggregateShape::Key{};
}

bool contains_scalar_subquery(const sql::SelectColumn& item) {
  bool found = false;
  if (auto* computed = item.as<sql::Expression>())
    sql::for_each_expr(*computed->expr, [&](const sql::SqlExpr& part) {
      found |= part.is<sql::ScalarSubquery>();
      return found ? sql::Walk::past : sql::Walk::inside;
    });
  return found;
}

bool has_clause(const sql::SelectStatement& statement, SelectClause clause) {
  switch (clause) {
    case distinct:
      return statement.distinct;
    case where:
      return statement.where_clause != nullptr;
    case group_by:
      return !statement.group_by.empty();
    case having:
      return statement.having != nullptr;
    case order_by:
      return !statement.order_by.empty();
    case limit:
      return statement.limit.has_value();
    case offset:
      return statement.offset.has_value();
  }
  unreachable();
}

}  // namespace

KeyForm form_of_call(const sql::SqlExpr& expr) {
  auto* call = expr.as<sql::Function>();
  if (!call || call->args.size() < 2 || call->args.size() > 3 || !call->args[0]->is<sql::Column>())
    return KeyForm::other;
  const std::vector<sql::ExprPtr>& args = call->args;
  auto is_named = [&](std::string_view name) { return equals_ignoring_case(call->name, name); };
  if (is_named("MOD") && is_integer_within(args[1], 1, kLargestDivisor)) return KeyForm::modulo;
  const bool has_bounds = is_integer_within(args[1], 1) && is_integer_within(args.back(), 0);
  return (is_named("SUBSTR") || is_named("SUBSTRING")) && has_bounds ? KeyForm::substring : KeyForm::other;
}

AggregateShape::AggregateShape(const sql::SelectStatement& statement, const TableSchema& schema)
    : statement(statement), schema(schema) {
  for (const sql::ExprPtr& written : statement.group_by) keys.push_back(describe_key(*written, schema));
  for (const sql::SelectColumn& item : statement.columns) {
    const ItemRole role = items.emplace_back(describe_item(item, *this)).role;
    has_aggregate |= role == other ? calls_aggregate(item, !keys.empty()) : role != key && role != column;
    has_scalar_subquery |= contains_scalar_subquery(item);
  }
}

bool AggregateShape::lacks(std::initializer_list<SelectClause> clauses) const {
  return std::ranges::none_of(clauses, [&](SelectClause clause) { return has_clause(statement, clause); });
}

size_t AggregateShape::count(Roles roles) const {
  return std::ranges::count_if(items, [&](const Item& item) { return std::ranges::count(roles, item.role) > 0; });
}

std::vector<int> AggregateShape::columns(Roles roles) const {
  std::vector<int> found;
  for (const Item& item : items)
    if (std::ranges::count(roles, item.role) && !std::ranges::count(found, item.column)) found.push_back(item.column);
  return found;
}

bool AggregateShape::is_text(int position) const {
  return position != kIdColumn && quorvane::is_text(schema.columns[position].type);
}

bool AggregateShape::is_counter_list(ItemRole role) const {
  return has_only({role}) && lacks({distinct, where, group_by, having, order_by, limit, offset});
}

bool AggregateShape::counts_ranges_by_text() const {
  return has_text_key() && lacks({distinct, where, having}) && count({range_counter}) > 0 &&
         has_only({key, range_counter, count_star, ItemRole::count, sum, average});
}

bool AggregateShape::averages_ratios_by_key() const {
  return has_key(KeyForm::column) && lacks({distinct, where, having}) && has_only({key, ratio}) && count({key}) > 0 &&
         has_aggregate;
}

bool AggregateShape::aggregates_by_number() const {
  return (has_key(KeyForm::column) || has_key(KeyForm::modulo)) && !is_text(keys[0].column) && has_aggregate &&
         lacks({distinct, where}) && has_only({key, count_star, ItemRole::count, sum, average, minimum, maximum});
}

bool AggregateShape::aggregates_by_substring() const {
  return has_key(KeyForm::substring) && is_text(keys[0].column) && lacks({distinct, where, having}) && has_aggregate &&
         count({key}) == 1 && has_only({key, count_star, ItemRole::count, sum, average});
}

std::optional<std::string> AggregateShape::name_of_item(const sql::SelectColumn& item) const {
  const size_t position = &item - statement.columns.data();
  const ItemRole role = items[position].role;
  if (role == key && (aggregates_by_number() || aggregates_by_substring()))
    return sql::expr_display_text(*statement.group_by[0]);
  if (role == ratio && averages_ratios_by_key()) return "AVG";
  const bool is_numbered = role == range_counter ? is_counter_list(role) || counts_ranges_by_text()
                                                 : role == null_counter && is_counter_list(role);
  if (!is_numbered) return std::nullopt;
  return concat("expr", std::ranges::count(std::span(items).first(position + 1), role, &Item::role));
}

}  // namespace quorvane
