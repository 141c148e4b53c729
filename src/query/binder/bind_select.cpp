#include <arrow/type.h>

#include <algorithm>

#include "base/stack.h"
#include "data/text_column.h"
#include "query/ast/forms.h"
#include "query/ast/print.h"
#include "query/ast/walk.h"
#include "query/binder/aggregate_shape.h"
#include "query/binder/binder.h"
#include "query/expressions/logic.h"

namespace quorvane {
namespace {

/// Returns the id if the condition is written _id = 5 or 5 = _id.
std::optional<int64_t> looked_up_id(const sql::SqlExpr& condition) {
  const auto test = sql::as_literal_comparison(sql::without_parens(condition));
  if (!test || test->op != sql::BinaryOperator::Eq || test->column != kIdColumnName || !test->literal.is_integer())
    return std::nullopt;
  return test->literal.as_int64();
}

}  // namespace

std::shared_ptr<BoundSelect> bind_select(const sql::SelectStatement& statement, const BindContext& bind_context,
                                         ColumnsBy columns_by) {
  auto binder = std::make_unique<SelectBinder>(bind_context);
  binder->bind(statement, columns_by);
  return binder->finish();
}

ArrowSchemaPtr output_schema(const BoundSelect& select, const SlotTable& slots) {
  arrow::FieldVector fields;
  fields.reserve(select.output.size());
  for (const OutputColumn& column : select.output)
    fields.push_back(arrow::field(column.name, slots[column.slot].type, column.nullable));
  return arrow::schema(std::move(fields));
}

SelectBinder::SelectBinder(BindContext bind_context)
    : bind_context_(std::move(bind_context)), select_(std::make_shared<BoundSelect>()) {
  check_stack_room();
  select_->first_slot = slots().size();
}

void SelectBinder::bind(const sql::SelectStatement& statement, ColumnsBy columns_by, const TableRef* from) {
  if (as_topk_explode(statement)) return bind_topk_explode(statement, columns_by);
  if (bind_file_count(statement)) return;
  select_->statement = &statement;
  select_->is_subquery = !!bind_context_.outer;
  select_->only_counts_table = only_counts_table(statement);
  bind_from(statement, from);
  bind_where(statement.where_clause);
  bind_after_where(statement, columns_by);
}

void SelectBinder::bind_after_where(const sql::SelectStatement& statement, ColumnsBy columns_by) {
  bind_group_keys(statement);
  describe_aggregation(statement);
  bind_items(statement, columns_by);
  bind_having(statement.having);
  bind_window_items(statement);
  show_items();

  if (statement.distinct && !statement.distinct_on) select_->distinct = select_->output_slots();
  bind_order(statement.order_by);
  if (statement.distinct_on)
    for (const sql::Name& name : *statement.distinct_on)
      select_->distinct_on.push_back(slots().computing(bind_name(name, Clause::sort_key, Place::sort_key)));
  select_->offset = statement.offset.value_or(0);
  select_->limit = statement.limit.value_or(kNoLimit);
}

void SelectBinder::bind_matching(const TableRef& table, const sql::ExprPtr& where,
                                 std::span<const sql::ExprPtr> values) {
  add_stored_table(bind_context_.memo->stored_table(table), {table.name, table.name});
  const sql::SelectStatement statement{.where_clause = where};
  select_->statement = &statement;
  bind_where(where);
  select_->statement = nullptr;
  select_->output.push_back({std::string(kIdColumnName), select_->sources.front().columns.front()});
  for (const sql::ExprPtr& value : values) select_->output.push_back({"expr", bind_slot(*value, Clause::rows)});
}

void SelectBinder::bind_combined(BoundSource source, const std::vector<OutputColumn>& names,
                                 const sql::UnionStatement& statement) {
  NamedSource named;
  for (size_t i = 0; i < names.size(); ++i) {
    Slot slot = source.columns[i];
    named.add_column(names[i].name, slot, slots()[slot].type);
    items_.push_back({{names[i].name, slot, names[i].any_case}, true, {}, nullptr, names[i].name});
  }
  add_source(std::move(source), std::move(named));
  show_items();
  bind_order(statement.order_by);
  select_->offset = statement.offset.value_or(0);
  select_->limit = statement.limit.value_or(kNoLimit);
}

void SelectBinder::bind_where(const sql::ExprPtr& where) {
  if (!where) return;
  ExprBindHooks over_sources = hooks_for(Clause::rows);
  over_sources.over_stored_table = std::ranges::any_of(
      select_->sources, [](const BoundSource& source) { return std::holds_alternative<StoredTable>(source.rows); });
  const size_t earlier_uses = outer_uses_.size();
  select_->where = conjuncts(bind_condition(*where, {}, over_sources, context()));
  outer_uses_in_where_ = outer_uses_.size() - earlier_uses;
  select_->looked_up_id = looked_up_id(*where);
}

void SelectBinder::bind_order(const std::vector<sql::OrderByClause>& order_by) {
  for (const sql::OrderByClause& key : order_by) select_->order.push_back(bind_sort_key(key, Clause::sort_key));
}

SortKey SelectBinder::bind_sort_key(const sql::OrderByClause& key, Clause clause) {
  auto slot = [&] {
    if (key.expr) {
      auto aggregate = bind_aggregate_key(*key.expr);
      return aggregate ? *aggregate : bind_slot(*key.expr, clause, Place::sort_key);
    }
    // Inside OVER a number is a constant, which makes all rows peers.
    if (clause == Clause::inside_window) return slots().computing(make_constant(Value::int64(0)));
    if (key.position == 0 || key.position > items_.size())
      throw unknown_column(Place::sort_key, std::to_string(key.position));
    return items_[key.position - 1].column.slot;
  };
  return {slot(), key.descending, key.nulls_first.value_or(key.descending)};
}

ExprBindHooks SelectBinder::hooks_for(Clause clause, Place place) {
  return {.place = place,
          .outside = [this, clause](const sql::SqlExpr& expr) { return bind_outside(expr, clause); },
          .column = [this, clause](const sql::Name& name, Place at) { return bind_name(name, clause, at); }};
}

BoundPtr SelectBinder::bind_value(const sql::SqlExpr& expr, Clause clause, Place place) {
  return bind_expression(expr, {}, hooks_for(clause, place), context());
}

Slot SelectBinder::bind_slot(const sql::SqlExpr& expr, Clause clause, Place place) {
  BoundPtr value = bind_value(expr, clause, place);
  if (form_of_call(expr) == KeyForm::other || value->column() || value->is_uniform()) return slots().computing(value);
  return slots().add({.type = value->type(),
                      .inputs = columns_read(*value),
                      .expression = value,
                      .function_name = sql::debug_text(expr)});
}

BoundPtr SelectBinder::bind_outside(const sql::SqlExpr& expr, Clause clause) {
  check_stack_room();
  if (bind_context_.context().speculation == Speculation::forbidden) note_conditional_subqueries(expr);
  if (clause >= Clause::item)
    if (auto slot = find_computed(expr, clause)) return slots().reading(*slot);

  if (clause == Clause::item || clause == Clause::lateral_view)
    if (BoundPtr member = bind_json_member(expr, clause)) return member;
  if (auto* call = expr.as<sql::Function>(); call && clause >= Clause::item && select_->grouping)
    return is_aggregate(*call, true) ? slots().reading(bind_nested_aggregate(expr, clause)) : nullptr;
  if (auto* window = expr.as<sql::Window>()) {
    if (clause == Clause::window_item || clause == Clause::sort_key) return slots().reading(bind_window(*window));
    throw Error{ErrorKind::invalid_input, "The window function ", window->name,
                " may stand only in the select list or in ORDER BY, and not inside another or an aggregate"};
  }

  if (auto* scalar = expr.as<sql::ScalarSubquery>()) return bind_subquery(*scalar->stmt, SubqueryUse::scalar, clause);
  if (auto* exists = expr.as<sql::ExistsSubquery>()) return bind_subquery(*exists->stmt, SubqueryUse::exists, clause);
  if (auto* in = expr.as<sql::InSubquery>())
    return bind_subquery(*in->stmt, SubqueryUse::in, clause, bind_name(in->column, clause, Place::tested), in->negated);

  if (expr.is<sql::FtsMatch>() || expr.is<sql::FtsScore>()) return bind_text_search(expr, clause);
  return nullptr;
}

/// Finds an expression that is written like a group key or, in HAVING and ORDER BY, like a select item.
std::optional<Slot> SelectBinder::find_computed(const sql::SqlExpr& expr, Clause clause) const {
  if (expr.is<sql::Literal>() || expr.is<sql::Column>()) return std::nullopt;
  for (auto [key, slot] : computed_keys_)
    if (sql::equivalent(*key, expr)) return slot;
  if (clause == Clause::sort_key || clause == Clause::having)
    for (const Item& item : items_)
      if (item.expr && item.column.slot != kUnbound && sql::equivalent(*item.expr, expr)) return item.column.slot;
  return std::nullopt;
}

BoundPtr SelectBinder::bind_name(const sql::Name& name, Clause clause, Place place) {
  const Item* item = clause >= Clause::window_item ? find_item(name.column) : nullptr;
  bool merged = select_->grouping || sees_only_results(clause) || (has_windows_ && clause == Clause::sort_key);
  if (item && merged && name.table.empty()) return slots().reading(item->column.slot);
  if (BoundPtr column = find_column(name, clause)) return column;
  if (clause == Clause::sort_key && !merged) {
    // Of several expressions with this alias the last counts.
    for (const Item& other : items_)
      if (other.expr && other.column.any_case && equals_ignoring_case(other.column.name, name.column)) item = &other;
  }
  if (item && (name.table.empty() || item->column.any_case)) return slots().reading(item->column.slot);
  if (clause == Clause::inside_window && place == Place::sort_key && select_->grouping)
    if (const Item* call = find_call_item(name.text())) return slots().reading(call->column.slot);
  throw unknown_column(place, name.text());
}

BoundPtr SelectBinder::find_column(const sql::Name& name, Clause clause) {
  if (name.table.empty()) {
    SourceColumn right =
        clause == Clause::right_operand ? column_of(columns_.sources().back(), name.column) : SourceColumn{};
    return read_column(right ? right : columns_.first_named(name.column), clause);
  }
  for (QualifierMatch match : kQualifierMatches)
    if (auto found = find_qualified(name, match, clause)) return *found;
  return nullptr;
}

std::optional<BoundPtr> SelectBinder::find_qualified(const sql::Name& name, QualifierMatch match, Clause clause) {
  auto outside = [&] { return bind_context_.outer ? bind_context_.outer(name, match) : std::nullopt; };
  auto own = columns_.find(name, match);
  if (match <= QualifierMatch::similar_label) return own ? read_column(*own, clause) : outside();
  // A qualifier that is no label here means the outer query first.
  if (auto found = outside()) return found;
  return own && *own ? std::optional(read_column(*own, clause)) : std::nullopt;
}

BoundPtr SelectBinder::read_column(SourceColumn column, Clause clause) {
  if (!column) return nullptr;
  Slot slot = column.use();
  if (clause < Clause::item) return slots().reading(slot);
  bool is_key = select_->grouping && std::ranges::count(select_->grouping->keys, slot);
  slot = per_group(slot);
  bool is_item = std::ranges::any_of(items_, [&](const Item& item) { return item.column.slot == slot; });
  return is_key || is_item || !sees_only_results(clause) ? slots().reading(slot) : nullptr;
}

/// Tells whether rows have been merged before the clause, so that only keys and select items are visible.
bool SelectBinder::sees_only_results(Clause clause) const {
  return clause == Clause::having || (clause == Clause::sort_key && (select_->grouping || !select_->distinct.empty()));
}

}  // namespace quorvane
