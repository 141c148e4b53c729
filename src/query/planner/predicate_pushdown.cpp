#include "query/planner/predicate_pushdown.h"

#include <arrow/type.h>

#include <algorithm>
#include <numeric>

#include "base/sorted.h"
#include "query/expressions/comparison.h"
#include "query/expressions/logic.h"
#include "query/expressions/predicate.h"
#include "query/operators/key_filter.h"
#include "query/planner/null_rejection.h"

namespace quorvane {
namespace {

/// Tells whether the expression consists of tests of columns and constants, which no row can make fail.
bool only_tests_columns(const BoundPtr& expr) {
  if (expr->column() || constant_value(*expr)) return true;
  const bool is_test =
      dynamic_cast<const Predicate*>(expr.get()) || conjuncts(expr).size() > 1 || disjuncts(expr).size() > 1;
  return is_test && std::ranges::all_of(expr->operands(), only_tests_columns);
}

/// Returns the two columns, the lower first, if the condition is an equality of plain columns.
std::optional<std::pair<Slot, Slot>> equal_columns(const BoundExpr& condition) {
  if (!is_equality(condition)) return std::nullopt;
  const auto first = condition.operands()[0]->column(), second = condition.operands()[1]->column();
  if (!first || !second) return std::nullopt;
  return std::pair(std::min(*first, *second), std::max(*first, *second));
}

/// The connected components of the sources, as a union-find structure.
class Components {
 public:
  explicit Components(size_t sources) : parents_(sources) { std::iota(parents_.begin(), parents_.end(), 0); }

  /// Returns whether any of the sources were apart before.
  bool connect(const SourceSet& sources) {
    bool were_apart = false;
    for (size_t source : sources) {
      const size_t first = root(sources.front());
      were_apart |= root(source) != first;
      parents_[root(source)] = first;
    }
    return were_apart;
  }

 private:
  size_t root(size_t source) {
    while (parents_[source] != source) source = parents_[source] = parents_[parents_[source]];
    return source;
  }

  std::vector<size_t> parents_;
};

class Placer {
 public:
  Placer(const BoundSelect& select, const SourceMap& map, const SlotTable& slots, ExecutorContext& context)
      : select_(select), map_(map), slots_(slots), context_(context), components_(select.sources.size()) {}

  JoinPlan plan() && {
    for (const BoundSource& source : select_.sources) plan_.sources.push_back({source.join.kind});
    simplify_outer_joins();
    form_groups();
    if (context_.speculation == Speculation::forbidden) {
      for (const BoundSource& source : select_.sources) connect_by_safe_keys(source.join.on);
      connect_by_safe_keys(select_.where);
    }
    for (size_t step = 1; step < steps(); ++step) place_clause(select_.sources[step].join.on, step, !is_inner(step));
    place_clause(select_.where, steps() - 1, false);
    plan_.key_flows = sorted_without_repeats(std::move(plan_.key_flows));
    return std::move(plan_);
  }

 private:
  size_t steps() const { return select_.sources.size(); }
  JoinKind kind_of(size_t step) const { return plan_.sources[step].kind; }
  bool is_inner(size_t step) const { return kind_of(step) == JoinKind::inner && !select_.sources[step].is_lateral(); }

  void simplify_outer_joins() {
    Conditions above = select_.where;
    auto drops_padded = [&](size_t first, size_t end) {
      auto is_padded = [&](Slot slot) {
        const auto source = map_.source_of(slot);
        return source && first <= *source && *source < end;
      };
      return std::ranges::any_of(
          above, [&](const BoundPtr& test) { return expr_is_null_rejecting(test, is_padded, slots_, context_); });
    };
    for (size_t step = steps(); --step > 0;) {
      JoinKind& kind = plan_.sources[step].kind;
      if (pads_right_side(kind) && drops_padded(step, step + 1))
        kind = kind == JoinKind::full ? JoinKind::right : JoinKind::inner;
      if (pads_left_side(kind) && drops_padded(0, step))
        kind = kind == JoinKind::full ? JoinKind::left : JoinKind::inner;
      if (!pads_right_side(kind) && kind != JoinKind::anti)
        std::ranges::copy(select_.sources[step].join.on, std::back_inserter(above));
    }
  }

  void form_groups() {
    for (size_t step = 0; step < steps(); ++step) {
      if (step == 0 || !is_inner(step)) plan_.groups.push_back({step, step});
      ++plan_.groups.back().end;
    }
  }

  JoinGroup& group_of(size_t step) { return *std::ranges::upper_bound(plan_.groups, step, {}, &JoinGroup::end); }

  bool runs_subquery(const BoundExpr& condition) const {
    return std::ranges::any_of(map_.reach(columns_read(condition)), [&](Slot slot) { return !map_.source_of(slot); });
  }

  bool can_fail(const BoundPtr& condition) const { return !only_tests_columns(condition) || runs_subquery(*condition); }

  void connect_by_safe_keys(const Conditions& clause) {
    for (const BoundPtr& condition : clause)
      if (is_equality(*condition) && !can_fail(condition)) components_.connect(map_.sources_read(*condition));
  }

  /// Returns how many conditions at the start of a clause may move even if they can fail. Without speculation those are
  /// the ones up to a key that nothing else can replace: the query as written evaluates them on a cross product.
  size_t movable_conditions(const Conditions& clause) {
    if (context_.speculation != Speculation::forbidden) {
      if (std::ranges::any_of(clause, [&](const BoundPtr& test) { return can_fail(test); }))
        context_.speculation = Speculation::used;
      return clause.size();
    }
    size_t count = 0;
    for (size_t i = 0; i < clause.size(); ++i)
      if (is_equality(*clause[i]) && components_.connect(map_.sources_read(*clause[i]))) count = i + 1;
    return count;
  }

  void place_clause(const Conditions& clause, size_t step, bool decides_matches) {
    const size_t movable = movable_conditions(clause);
    for (size_t i = 0; i < clause.size(); ++i) {
      const BoundPtr& condition = clause[i];
      if (must_stay(*condition) || (i >= movable && can_fail(condition))) {
        (decides_matches ? plan_.sources[step].on_last : group_of(step).last).push_back(condition);
        continue;
      }
      for (const BoundPtr& test : with_implied_conditions(condition))
        if (decides_matches)
          add_match_condition(test, step);
        else
          add_filter(test, step);
    }
  }

  /// Returns the condition and, before it, what follows from it if it is an OR over several sources: the join keys that
  /// all its branches share, and for each source that all its branches restrict the OR of those column predicates.
  Conditions with_implied_conditions(const BoundPtr& condition) const {
    std::vector<Conditions> branches;
    for (const BoundPtr& branch : disjuncts(condition)) branches.push_back(conjuncts(branch));
    const SourceSet sources = branches.size() > 1 ? map_.sources_read(*condition) : SourceSet{};
    if (sources.size() < 2) return {condition};

    Conditions implied;
    for (const BoundPtr& test : branches.front()) {
      const auto key = equal_columns(*test);
      auto has_key = [&](const Conditions& branch) {
        return std::ranges::any_of(branch, [&](const BoundPtr& other) { return equal_columns(*other) == key; });
      };
      if (key && std::ranges::all_of(branches, has_key) && !can_fail(test)) implied.push_back(test);
    }
    for (size_t source : sources) {
      Conditions restrictions;
      for (Conditions own : branches) {
        std::erase_if(own, [&](const BoundPtr& test) {
          return map_.sources_read(*test) != SourceSet{source} || !test->as_filter() || runs_subquery(*test);
        });
        if (!own.empty()) restrictions.push_back(make_and(std::move(own)));
      }
      if (restrictions.size() == branches.size()) implied.push_back(make_or(std::move(restrictions)));
    }
    implied.push_back(condition);
    return implied;
  }

  /// Places a condition that every row must meet once the sources up to `step` are joined.
  void add_filter(const BoundPtr& condition, size_t step) {
    const SourceSet read = map_.sources_read(*condition);
    // It must wait for all that it reads, and for the last join that may pad that with NULLs.
    while (step > (read.empty() ? 0 : read.back()) && !pads_left_side(kind_of(step))) --step;

    const bool keeps_own_rows = is_inner(step) || kind_of(step) == JoinKind::right;
    const bool is_costly = runs_subquery(*condition);
    PlannedSource& source = plan_.sources[step];
    if (step == 0 || (read == SourceSet{step} && keeps_own_rows))
      return (is_costly ? source.subquery_filters : source.filters).push_back(condition);
    JoinGroup& group = group_of(step);
    (is_costly && !is_equality(*condition) ? group.last : group.conditions).push_back(condition);
    if (const auto flow = key_flow(*condition)) add_key_flows(*flow, JoinKind::inner);
  }

  /// Places a condition that decides which rows match in a join that is no inner one.
  void add_match_condition(const BoundPtr& condition, size_t step) {
    PlannedSource& source = plan_.sources[step];
    if (!pads_left_side(source.kind) && map_.sources_read(*condition) == SourceSet{step})
      return source.filters.push_back(condition);
    source.on.push_back(condition);
    if (const auto flow = key_flow(*condition); flow && map_.source_of(flow->to) == step)
      add_key_flows(*flow, source.kind);
  }

  /// Returns the flow from the earlier source to the later one, if the condition is fit for key filters.
  std::optional<KeyFlow> key_flow(const BoundExpr& condition) const {
    const auto columns = equal_columns(condition);
    if (!columns) return std::nullopt;
    const auto [first, second] = *columns;
    const auto first_source = map_.source_of(first), second_source = map_.source_of(second);
    if (!first_source || !second_source || first_source == second_source || !has_key_filter(*slots_[first].type) ||
        !slots_[first].type->Equals(slots_[second].type))
      return std::nullopt;
    return first_source < second_source ? KeyFlow{first, second} : KeyFlow{second, first};
  }

  /// No key flows into a side whose unmatched rows the join keeps.
  void add_key_flows(KeyFlow rightwards, JoinKind kind) {
    if (!pads_left_side(kind)) plan_.key_flows.push_back(rightwards);
    if (!pads_right_side(kind) && kind != JoinKind::anti) plan_.key_flows.push_back({rightwards.to, rightwards.from});
  }

  const BoundSelect& select_;
  const SourceMap& map_;
  const SlotTable& slots_;
  ExecutorContext& context_;
  Components components_;
  JoinPlan plan_;
};

}  // namespace

JoinPlan push_where_to_sources(const BoundSelect& select, const SourceMap& map, const SlotTable& slots,
                               ExecutorContext& context) {
  return Placer(select, map, slots, context).plan();
}

}  // namespace quorvane
