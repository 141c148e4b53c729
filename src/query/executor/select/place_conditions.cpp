#include "query/executor/select/place_conditions.h"

#include <algorithm>

#include "base/error.h"
#include "query/executor/expressions/comparison.h"

namespace quorvane {
namespace {

bool pads_left_side(const BoundSource& source) {
  return source.join.kind == JoinKind::right || source.join.kind == JoinKind::full;
}

/// Tells whether testing it earlier, and so on other rows or less often, could change its values.
bool must_stay(const BoundExpr& condition) { return condition.is_volatile() || condition.needs_all_rows(); }

class Placer {
 public:
  Placer(BoundSelect& select, SlotTable& slots) : select_(select), slots_(slots) {}

  SourceSpan span_of(const BoundExpr& expr) const { return sources_read(columns_read(expr), select_, slots_); }

  /// Makes a key of an equality between the source and those before it.
  bool add_as_key(const BoundExpr& condition, size_t source) {
    if (!is_equality(condition) || must_stay(condition)) return false;
    BoundPtr left = condition.operands()[0];
    BoundPtr right = condition.operands()[1];
    if (span_of(*left).is_only(source)) std::swap(left, right);
    if (!span_of(*left).lies_before(source) || !span_of(*right).is_only(source)) return false;
    BoundJoin& join = select_.sources[source].join;
    join.left_keys.push_back(slots_.computing(left));
    join.right_keys.push_back(slots_.computing(right));
    return true;
  }

  /// Tells whether each value that the condition reads can be had on one side of the join, before pairs are made.
  bool is_testable_on_pairs(const BoundExpr& condition, size_t source) const {
    return !condition.needs_all_rows() && std::ranges::all_of(columns_read(condition), [&](Slot slot) {
      SourceSpan span = sources_read({slot}, select_, slots_);
      return span.last < source || span.is_only(source);
    });
  }

  /// Places a condition that every row behind an inner join must meet.
  void add_to_inner_join(BoundPtr condition, size_t position) {
    BoundSource& source = select_.sources[position];
    if (!must_stay(*condition) && span_of(*condition).is_only(position)) return source.before.push_back(condition);
    if (add_as_key(*condition, position)) return;
    bool on_pairs = source.after.empty() && is_testable_on_pairs(*condition, position);
    (on_pairs ? source.join.on_pairs : source.after).push_back(std::move(condition));
  }

  void add_to_outer_join(BoundPtr condition, size_t position) {
    BoundSource& source = select_.sources[position];
    if (!must_stay(*condition) && !pads_left_side(source) && span_of(*condition).is_only(position))
      return source.before.push_back(condition);
    if (add_as_key(*condition, position)) return;
    if (!is_testable_on_pairs(*condition, position))
      throw Error{ErrorKind::unsupported,
                  "Only the ON of an INNER JOIN may hold GROUP_CONCAT, or a subquery that names both sides"};
    source.join.on_pairs.push_back(std::move(condition));
  }

 private:
  BoundSelect& select_;
  SlotTable& slots_;
};

}  // namespace

SourceSpan sources_read(const Slots& read, const BoundSelect& select, const SlotTable& slots) {
  auto source_of = [&](Slot slot) { return std::ranges::upper_bound(select.sources, slot, {}, &BoundSource::end); };
  auto is_column = [&](Slot slot) {
    auto source = source_of(slot);
    return source != select.sources.end() && std::ranges::count(source->columns, slot);
  };
  SourceSpan span;
  for (Slot slot : slots.reach(read, is_column)) {
    if (!is_column(slot)) continue;
    size_t source = source_of(slot) - select.sources.begin();
    span = {std::min(span.first, source), std::max(span.last, source)};
  }
  return span;
}

void place_on(Conditions conditions, BoundSelect& select, SlotTable& slots) {
  Placer placer(select, slots);
  size_t last = select.sources.size() - 1;
  for (BoundPtr& condition : conditions) {
    if (select.sources[last].join.kind == JoinKind::inner)
      placer.add_to_inner_join(std::move(condition), last);
    else
      placer.add_to_outer_join(std::move(condition), last);
  }
}

void place_where(Conditions conditions, BoundSelect& select, SlotTable& slots) {
  std::vector<BoundSource>& sources = select.sources;
  // A condition must wait for the last join that may pad what it reads with NULLs.
  size_t last_padding = 0;
  for (size_t i = 1; i < sources.size(); ++i)
    if (pads_left_side(sources[i])) last_padding = i;

  Placer placer(select, slots);
  for (BoundPtr& condition : conditions) {
    size_t step = sources.size() - 1;
    if (step > 0 && !must_stay(*condition)) step = std::max(placer.span_of(*condition).last, last_padding);
    BoundSource& source = sources[step];
    if (must_stay(*condition) || source.is_lateral())
      source.after.push_back(std::move(condition));
    else if (step == 0)
      (source.after.empty() ? source.before : source.after).push_back(std::move(condition));
    else if (source.join.kind == JoinKind::inner)
      placer.add_to_inner_join(std::move(condition), step);
    else if (source.join.kind == JoinKind::right && placer.span_of(*condition).is_only(step))
      source.before.push_back(std::move(condition));
    else
      source.after.push_back(std::move(condition));
  }
}

}  // namespace quorvane
