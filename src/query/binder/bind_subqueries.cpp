#include <arrow/type.h>

#include <algorithm>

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

}  // namespace

BoundPtr SelectBinder::bind_subquery(const sql::SelectStatement& statement, SubqueryUse use, Clause clause,
                                     BoundPtr tested, bool negated) {
  auto inner = enter_subquery(clause);
  inner->bind(statement, ColumnsBy::position);
  return finish_subquery(*inner, statement, {use, {}, std::move(tested), negated});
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
  if (subquery.tested && slots().reading(value)->kind() == Kind::null)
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

  const bool is_scalar = subquery.use == SubqueryUse::scalar;
  const Slot slot = add_correlated(inner, statement, std::move(subquery), type);
  if (!is_scalar) return slots().reading(slot);
  const Slot errors = slots().add({arrow::utf8(), {slot}});
  return make_values_or_error(slots().reading(slot), slots().reading(errors));
}

Slot SelectBinder::add_correlated(SelectBinder& inner, const sql::SelectStatement& statement,
                                  CorrelatedSubquery subquery, TypePtr type) {
  const Slot value = inner.select_->output.front().slot;
  Slots inputs = subquery.tested ? columns_read(*subquery.tested) : Slots{};
  if (auto keyed = inner.cut_correlation()) {
    if (subquery.tested && !inner.select_->grouping) {
      auto [outer_value, inner_value] = make_comparable(subquery.tested, slots().reading(value));
      keyed->outer_keys.push_back(slots().computing(outer_value));
      keyed->inner_keys.push_back(slots().computing(inner_value));
    }
    keyed->select = inner.finish();
    inputs = slot_union(std::move(inputs), keyed->outer_keys);
    subquery.strategy = std::move(*keyed);
  } else {
    auto& repeated = subquery.strategy.emplace<CorrelatedSubquery::Repeated>(inner.repeat(statement));
    inputs = slot_union(std::move(inputs), repeated.outer_values);
  }
  return slots().add(
      {type, std::move(inputs), nullptr, std::make_shared<const CorrelatedSubquery>(std::move(subquery))});
}

/// Takes the equality with the outer query out of WHERE and returns its sides, if nothing else names that query.
std::optional<CorrelatedSubquery::Keyed> SelectBinder::cut_correlation() {
  if (outer_uses_in_where_ != outer_uses_.size() || !can_run_for_all_keys(*select_)) return std::nullopt;
  for (Slot slot = select_->first_slot; slot < slots().size(); ++slot)
    if (slots()[slot].expression && slots()[slot].expression->needs_all_rows()) return std::nullopt;
  if (std::ranges::any_of(select_->where, &BoundExpr::needs_all_rows)) return std::nullopt;

  auto is_outer = [&](Slot slot) { return std::ranges::count(outer_uses_, slot, &OuterUse::value) > 0; };
  auto names_outer = [&](const BoundPtr& expr) {
    return std::ranges::any_of(slots().reach(columns_read(*expr), is_outer), is_outer);
  };
  auto equality = std::ranges::find_if(select_->where, names_outer);
  if (std::ranges::count_if(select_->where, names_outer) != 1 || !is_equality(**equality)) return std::nullopt;
  BoundPtr inner = (*equality)->operands()[0];
  BoundPtr outer = (*equality)->operands()[1];
  if (names_outer(inner)) std::swap(inner, outer);
  bool sides_apart = !names_outer(inner) && std::ranges::all_of(columns_read(*outer), is_outer);
  if (!sides_apart || (*equality)->is_volatile()) return std::nullopt;

  select_->where.erase(equality);
  select_->order.clear();
  select_->statement = nullptr;
  select_->looked_up_id.reset();
  CorrelatedSubquery::Keyed keyed{nullptr, {slots().computing(inner)}, {slots().computing(outer)}};
  if (select_->grouping) select_->grouping->keys = keyed.inner_keys;
  return keyed;
}

CorrelatedSubquery::Repeated SelectBinder::repeat(const sql::SelectStatement& statement) const {
  CorrelatedSubquery::Repeated repeated{.type = slots()[select_->output.front().slot].type};
  std::vector<TypePtr> types;
  for (const OuterUse& use : outer_uses_) {
    repeated.outer_values.push_back(use.value);
    types.push_back(slots()[use.value].type);
  }
  repeated.bind = [&statement, uses = outer_uses_, types = std::move(types), memo = bind_context_.memo,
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
  return repeated;
}

}  // namespace quorvane
