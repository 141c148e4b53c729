#include "query/planner/decorrelation.h"

#include <algorithm>

#include "query/expressions/comparison.h"

namespace quorvane {
namespace {

Conditions both(Conditions first, const Conditions& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

BoundSelect rewritten(const CorrelatedSubquery& subquery, Conditions where, const Slots& keys) {
  BoundSelect select = *subquery.select;
  select.where = std::move(where);
  if (select.grouping) select.grouping->keys = slot_union(keys, {});
  select.order.clear();
  select.statement = nullptr;
  select.looked_up_id.reset();
  return select;
}

}  // namespace

std::optional<Correlation> cut_correlation(const CorrelatedSubquery& subquery, const SlotTable& slots) {
  if (!subquery.select) return std::nullopt;
  auto is_outer = [&](Slot slot) { return std::ranges::count(subquery.outer_values, slot) > 0; };
  auto names_outer = [&](const BoundPtr& expr) {
    return std::ranges::any_of(slots.reach(columns_read(*expr), is_outer), is_outer);
  };
  Correlation cut;
  for (const BoundPtr& condition : subquery.select->where) {
    const bool is_correlated = names_outer(condition);
    if (is_correlated && condition->is_volatile()) return std::nullopt;
    (is_correlated ? cut.correlated : cut.local).push_back(condition);
    if (!is_correlated || !is_equality(*condition)) continue;
    BoundPtr inner = condition->operands()[0], outer = condition->operands()[1];
    if (names_outer(inner)) std::swap(inner, outer);
    if (names_outer(inner) || !std::ranges::all_of(columns_read(*outer), is_outer)) continue;
    cut.inner_keys.push_back(std::move(inner));
    cut.outer_keys.push_back(std::move(outer));
  }
  return cut.inner_keys.empty() ? std::nullopt : std::optional(std::move(cut));
}

BoundSelect for_all_keys(const CorrelatedSubquery& subquery, const Correlation& cut, const Slots& keys) {
  return rewritten(subquery, cut.local, keys);
}

BoundSelect joined_with(const CorrelatedSubquery& subquery, BoundSource outer, Slot number, const Conditions& extra) {
  BoundSelect select = rewritten(subquery, both(subquery.select->where, extra), {number});
  select.sources.push_back(std::move(outer));
  return select;
}

BoundSelect semi_joined_with(const CorrelatedSubquery& subquery, const Correlation& cut, BoundSource outer,
                             const Conditions& extra) {
  BoundSource inner{DerivedTable{std::make_shared<const BoundSelect>(rewritten(subquery, cut.local, {}))}};
  for (const BoundSource& source : subquery.select->sources)
    inner.columns = slot_union(std::move(inner.columns), source.columns);
  inner.join = {.kind = JoinKind::semi, .on = both(cut.correlated, extra)};
  BoundSelect select;
  select.text_searches = subquery.select->text_searches;
  select.sources = {std::move(outer), std::move(inner)};
  return select;
}

}  // namespace quorvane
