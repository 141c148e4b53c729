#include <arrow/type.h>

#include <algorithm>

#include "data/cell.h"
#include "query/ast/forms.h"
#include "query/ast/print.h"
#include "query/ast/walk.h"
#include "query/binder/aggregate_shape.h"
#include "query/binder/binder.h"
#include "query/expressions/casts.h"
#include "query/expressions/logic.h"

namespace quorvane {
namespace {

std::string separator_of(const BoundExpr& argument) {
  if (argument.kind() != Kind::text) return ",";
  ArrayPtr constant = argument.constant();
  if (!constant) throw Error{ErrorKind::invalid_input, "GROUP_CONCAT requires a constant separator in groups"};
  Value separator = value_from_array(*constant, 0);
  return separator.is_null() ? "," : separator.as_bytes();
}

double fraction_of(const sql::SqlExpr& argument) {
  auto* unary = argument.as<sql::UnaryOp>();
  const bool is_negated = unary && unary->op == sql::UnaryOperator::Minus;
  auto* literal = (is_negated ? *unary->expr : argument).as<sql::Literal>();
  if (!literal || !literal->value.is_number()) return Aggregate{}.fraction;
  return is_negated ? -literal->value.to_double() : literal->value.to_double();
}

}  // namespace

bool is_aggregate(const sql::Function& call, bool grouped) {
  const AggregateDefinition* definition = find_aggregate_definition(call.name);
  return definition && (grouped || definition->kind != AggregateKind::group_concat);
}

bool calls_aggregate(const sql::SqlExpr& expr, bool grouped) {
  bool found = false;
  sql::for_each_expr(expr, [&](const sql::SqlExpr& part) {
    auto* call = part.as<sql::Function>();
    found |= call && is_aggregate(*call, grouped);
    return found || sql::subquery_of(part) ? sql::Walk::past : sql::Walk::inside;
  });
  return found;
}

bool calls_aggregate(const sql::SelectColumn& item, bool grouped) {
  if (auto* computed = item.as<sql::Expression>()) return calls_aggregate(*computed->expr, grouped);
  if (auto* computed = item.as<sql::WindowFunction>()) return calls_aggregate(*computed->expr, grouped);
  return item.is<sql::Aggregate>();
}

void SelectBinder::bind_group_keys(const sql::SelectStatement& statement) {
  if (statement.grouping)
    throw Error{ErrorKind::unsupported, *statement.grouping,
                " is not supported; write one GROUP BY for each grouping and join them with UNION ALL"};
  auto aggregates = [](const sql::SelectColumn& item) { return calls_aggregate(item, false); };
  if (statement.group_by.empty() && std::ranges::none_of(statement.columns, aggregates) &&
      !(statement.having && calls_aggregate(*statement.having, false)))
    return;

  Slots& keys = select_->grouping.emplace().keys;
  for (const sql::ExprPtr& key : statement.group_by) {
    Slot slot = bind_group_key(*key, statement.columns);
    if (!std::ranges::count(keys, slot)) keys.push_back(slot);
  }
}

void SelectBinder::describe_aggregation(const sql::SelectStatement& statement) {
  const auto* table = select_->sources.size() == 1 ? std::get_if<StoredTable>(&select_->sources.front().rows) : nullptr;
  if (table && (select_->grouping || statement.distinct))
    select_->shape = std::make_shared<const AggregateShape>(statement, *table->snapshot->schema);
}

Slot SelectBinder::bind_group_key(const sql::SqlExpr& key, const std::vector<sql::SelectColumn>& items) {
  auto compute = [&](const sql::SqlExpr& expr) {
    if (auto known = find_computed(expr, Clause::item)) return *known;
    Slot slot = bind_slot(expr, Clause::rows);
    return computed_keys_.emplace_back(&expr, slot).second;
  };
  auto* column = key.as<sql::Column>();
  if (!column) return compute(key);
  const sql::Name& name = column->name;
  if (BoundPtr found = find_column(name, Clause::rows)) return slots().computing(found);

  auto is_alias = [&](const sql::Alias& alias) { return alias && equals_ignoring_case(*alias, name.text()); };
  for (const sql::SelectColumn& item : items) {
    if (auto* renamed = item.as<sql::ColumnAlias>(); renamed && is_alias(renamed->alias))
      return slots().computing(bind_name(renamed->column, Clause::rows, Place::select_item));
    if (auto* computed = item.as<sql::Expression>(); computed && is_alias(computed->alias))
      if (!calls_aggregate(item, true)) return compute(*computed->expr);
  }
  throw unknown_column(Place::group_key, name.text());
}

void SelectBinder::bind_having(const sql::ExprPtr& having) {
  if (!having) return;
  if (!select_->grouping)
    throw Error{ErrorKind::invalid_input, "HAVING needs GROUP BY or an aggregate; use WHERE to filter rows"};
  select_->grouping->having = conjuncts(bind_condition(*having, {}, hooks_for(Clause::having), context()));
}

void SelectBinder::bind_aggregate_item(const sql::Aggregate& item) {
  std::string text = select_->only_counts_table ? "COUNT(*)" : sql::aggregate_display_text(item);
  bool nullable = find_aggregate_definition(sql::aggregate_name(item.func))->may_be_null;
  Slot slot = bind_aggregate(item);
  if (sums_need_values_ && !nullable && item.func != sql::AggregateFunction::Count) {
    slot = null_without_values(slot, item);
    nullable = true;
  }
  items_.push_back({{item.alias.value_or(text), slot, true, nullable}, true, {}, nullptr, text});
}

Slot SelectBinder::bind_aggregate(const sql::Aggregate& item) {
  sql::Function call{std::string(item.distinct ? sql::kCountDistinct : sql::aggregate_name(item.func))};
  if (item.argument)
    call.args.push_back(item.argument);
  else if (item.func != sql::AggregateFunction::Count)
    throw Error{ErrorKind::invalid_input, call.name, " requires column"};
  return bind_aggregate(call, AggregateStyle::item);
}

Slot SelectBinder::bind_aggregate(const sql::Function& call, AggregateStyle style) {
  const AggregateDefinition& definition = *find_aggregate_definition(call.name);
  Aggregate aggregate{definition.kind};
  if (definition.depends_on_style) aggregate.style = style;
  bool concatenates = aggregate.kind == AggregateKind::group_concat;

  if (aggregate.kind == AggregateKind::count) {
    auto* literal = call.args.empty() ? nullptr : call.args.front()->as<sql::Literal>();
    if (call.args.empty() || (literal && !literal->value.is_null())) return add_aggregate({AggregateKind::count_rows});
  }
  if (call.args.empty() && concatenates) throw Error{ErrorKind::invalid_input, "GROUP_CONCAT requires 1+ argument"};
  if (call.args.empty()) throw Error{ErrorKind::invalid_input, call.name, " requires an argument"};
  if (call.args.size() > 1 && call.name == sql::kCountDistinct)
    throw Error{ErrorKind::invalid_input,
                "COUNT(DISTINCT) takes one argument: count the rows of a SELECT DISTINCT instead"};

  aggregate.column = bind_aggregated_value(*call.args.front());
  if (BoundPtr text = concatenates ? try_convert_to_text(slots().reading(aggregate.column)) : nullptr)
    aggregate.column = slots().computing(text);
  if (call.args.size() > 1 && concatenates)
    aggregate.separator = separator_of(*bind_value(*call.args[1], Clause::rows));
  if (call.args.size() > 1 && aggregate.kind == AggregateKind::percentile)
    aggregate.fraction = fraction_of(*call.args[1]);
  return add_aggregate(aggregate);
}

/// Binds a call inside an expression. In HAVING, one that could be a select item has that item's type and value.
Slot SelectBinder::bind_nested_aggregate(const sql::SqlExpr& call, Clause clause) {
  const bool is_like_item = clause == Clause::having && sql::as_plain_aggregate(call);
  return bind_aggregate(*call.as<sql::Function>(), is_like_item ? AggregateStyle::item : AggregateStyle::expression);
}

/// Gives arguments that are written alike one slot, so that they are computed once.
Slot SelectBinder::bind_aggregated_value(const sql::SqlExpr& argument) {
  for (auto [known, slot] : aggregated_values_)
    if (sql::equivalent(*known, argument)) return slot;
  Slot slot = bind_slot(argument, Clause::rows, Place::tested);
  return aggregated_values_.emplace_back(&argument, slot).second;
}

/// Binds a sort key that is written like an aggregate item as that item, whether the list has it or not.
std::optional<Slot> SelectBinder::bind_aggregate_key(const sql::SqlExpr& key) {
  const auto aggregate = sql::as_plain_aggregate(key);
  if (!aggregate) return std::nullopt;
  std::string text = sql::aggregate_display_text(*aggregate);
  for (const Item& item : items_)
    if (equals_ignoring_case(item.aggregate_text, text)) return item.column.slot;
  return select_->grouping ? std::optional(bind_aggregate(*aggregate)) : std::nullopt;
}

Slot SelectBinder::add_aggregate(const Aggregate& call) {
  std::vector<BoundAggregate>& aggregates = select_->grouping->aggregates;
  auto known = std::ranges::find(aggregates, call, &BoundAggregate::call);
  if (known != aggregates.end()) return known->result;
  Slot result = call.kind == AggregateKind::count_rows
                    ? slots().add({arrow::int64()})
                    : slots().add({aggregate_type(call, slots()[call.column].type), {call.column}});
  return aggregates.emplace_back(call, result).result;
}

/// Returns the slot that holds a source column after grouping: a key is itself, any other column the group's first
/// value.
Slot SelectBinder::per_group(Slot slot) {
  if (!select_->grouping || std::ranges::count(select_->grouping->keys, slot)) return slot;
  return add_aggregate({AggregateKind::first, slot});
}

}  // namespace quorvane
