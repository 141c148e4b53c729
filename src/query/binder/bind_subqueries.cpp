#include <arrow/type.h>

#include <algorithm>

#include "query/ast/forms.h"
#include "query/ast/walk.h"
#include "query/binder/binder.h"
#include "query/expressions/comparison.h"
#include "query/expressions/deferred_errors.h"
#include "query/expressions/membership.h"

namespace quorvane {
namespace {

bool has_only_aggregates(const BoundSelect& select) { return select.grouping && select.grouping->keys.empty(); }

/// Tells whether running it for all keys at once gives each key what it would get alone.
bool can_run_for_all_keys(const BoundSelect& select) {
  bool groups = select.grouping && (!select.grouping->keys.empty() || !select.grouping->having.empty());
  return !groups && select.keeps_every_row_in_order();
}

/// In IN (SELECT …), members that cannot be compared with the tested value match nothing, and neither does NULL.
bool never_matches(Kind tested, Kind members) {
  return members == Kind::null || (members != tested && !can_compare(tested, members));
}

}  // namespace

BoundPtr SelectBinder::bind_subquery(const sql::SelectStatement& statement, SubqueryUse use, Clause clause,
                                     BoundPtr tested, bool negated) {
  auto inner = enter_subquery(clause);
  inner->bind(statement, ColumnsBy::position);
  return finish_subquery(*inner, statement, {use, std::move(tested), negated});
}

std::unique_ptr<SelectBinder> SelectBinder::enter_subquery(Clause clause) {
  auto inner = std::make_unique<SelectBinder>(
      BindContext{bind_context_.memo, bind_context_.slots, bind_context_.with, nullptr, true});
  // Any column may be named from inside, as in a select item.
  inner->bind_context_.outer = [this, seen_from = std::min(clause, Clause::item), &uses = inner->outer_uses_](
                                   const sql::Name& name, QualifierMatch match) -> std::optional<BoundPtr> {
    auto found = find_qualified(name, match, seen_from);
    if (!found || !*found) return found;
    // Even a NULL literal comes in as a column, since it must have the same type when the subquery is bound again.
    uses.push_back({name, match, slots().computing(*found)});
    return make_column(uses.back().value, (*found)->type());
  };
  return inner;
}

BoundPtr SelectBinder::finish_subquery(SelectBinder& inner, const sql::SelectStatement& statement,
                                       CorrelatedSubquery subquery) {
  BoundSelect& select = *inner.select_;
  Slot value = select.output.front().slot;
  TypePtr type = subquery.use == SubqueryUse::scalar ? slots()[value].type : arrow::boolean();
  if (subquery.tested && never_matches(subquery.tested->kind(), slots().reading(value)->kind()))
    return make_constant(Value::boolean(subquery.negated));
  if (subquery.use == SubqueryUse::exists) {
    if (select.offset == 0) select.distinct.clear();
    if (select.offset == 0 && select.limit > 0) select.limit = kNoLimit;
    if (has_only_aggregates(select) && can_run_for_all_keys(select)) return make_constant(Value::boolean(true));
  }

  const bool correlated = !inner.outer_uses_.empty();
  // Making the leaf checks the types of IN, so a correlated subquery makes one too.
  auto result =
      correlated ? std::make_shared<SubqueryResult>() : bind_context_.memo->result_of(statement, bind_context_.with);
  BoundPtr reader = subquery.tested ? make_in_subquery(subquery.tested, result, slots()[value].type, subquery.negated)
                                    : make_scalar_subquery(result, type);
  if (!correlated) {
    select_->subqueries.push_back({subquery.use, inner.finish(), result});
    return reader;
  }

  subquery.is_conditional = std::ranges::count(conditional_subqueries_, &statement) > 0;
  const bool defers_errors = subquery.defers_errors();
  const Slot slot = add_correlated(inner, statement, std::move(subquery), type);
  if (!defers_errors) return slots().reading(slot);
  const Slot errors = slots().add({arrow::utf8(), {slot}});
  return make_values_or_error(slots().reading(slot), slots().reading(errors));
}

Slot SelectBinder::add_correlated(SelectBinder& inner, const sql::SelectStatement& statement,
                                  CorrelatedSubquery subquery, TypePtr type) {
  subquery.type = slots()[inner.select_->output.front().slot].type;
  for (const OuterUse& use : inner.outer_uses_) subquery.outer_values.push_back(use.value);
  subquery.bind = inner.rebinder(statement);
  if (inner.can_be_decorrelated()) subquery.select = inner.finish();
  Slots inputs = slot_union(subquery.tested ? columns_read(*subquery.tested) : Slots{}, subquery.outer_values);
  return slots().add(
      {type, std::move(inputs), nullptr, std::make_shared<const CorrelatedSubquery>(std::move(subquery))});
}

/// Notes the subqueries that some rows may not reach, as in a branch of CASE. They must keep their errors to the rows
/// that do.
void SelectBinder::note_conditional_subqueries(const sql::SqlExpr& expr) {
  auto* chain = expr.as<sql::BinaryOp>();
  // The conjuncts of WHERE become filters of their own, each of which sees only the rows that those before it left.
  const bool is_where = select_->statement && select_->statement->where_clause.get() == &expr;
  const bool short_circuits = chain && (chain->precedence() == sql::Precedence::Or ||
                                        (chain->precedence() == sql::Precedence::And && !is_where));
  if (!expr.is<sql::Case>() && !expr.is<sql::Function>() && !short_circuits) return;
  sql::for_each_expr(expr, [&](const sql::SqlExpr& part) {
    const sql::SelectStatement* subquery = sql::subquery_of(part);
    if (subquery) conditional_subqueries_.push_back(subquery);
    return subquery ? sql::Walk::past : sql::Walk::inside;
  });
}

bool SelectBinder::can_be_decorrelated() const {
  if (outer_uses_in_where_ != outer_uses_.size() || !can_run_for_all_keys(*select_)) return false;
  for (Slot slot = select_->first_slot; slot < slots().size(); ++slot)
    if (slots()[slot].expression && slots()[slot].expression->needs_all_rows()) return false;
  return std::ranges::none_of(select_->where, &BoundExpr::needs_all_rows);
}

CorrelatedSubquery::Rebinder SelectBinder::rebinder(const sql::SelectStatement& statement) const {
  std::vector<TypePtr> types;
  for (const OuterUse& use : outer_uses_) types.push_back(slots()[use.value].type);
  return [&statement, uses = outer_uses_, types = std::move(types), memo = bind_context_.memo,
          with = bind_context_.with](const std::vector<ArrayPtr>& values) {
    OuterNames outer = [&](const sql::Name& name, QualifierMatch match) -> std::optional<BoundPtr> {
      for (size_t i = 0; i < uses.size(); ++i)
        if (uses[i].name == name && uses[i].match == match)
          return make_scalar_subquery(std::make_shared<SubqueryResult>(values[i]), types[i]);
      return std::nullopt;
    };
    BoundQuery query;
    query.select = bind_select(statement, {memo, &query.slots, with, std::move(outer), true}, ColumnsBy::position);
    return query;
  };
}

}  // namespace quorvane
