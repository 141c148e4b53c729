#include "query/planner/predicate_pushdown.h"

#include <arrow/type.h>

#include <algorithm>

#include "query/expressions/comparison.h"

namespace quorvane {
namespace {

bool pads_left_side(const BoundSource& source) {
  return source.join.kind == JoinKind::right || source.join.kind == JoinKind::full;
}

/// Tells whether testing it earlier, and so on other rows or less often, could change its values.
bool must_stay(const BoundExpr& condition) { return condition.is_volatile() || condition.needs_all_rows(); }

/// Is the first and the last of the sources that something reads; `first > last` if it reads none.
struct SourceSpan {
  size_t first = SIZE_MAX;
  size_t last = 0;

  bool is_only(size_t source) const { return first == source && last == source; }
  bool lies_before(size_t source) const { return first <= last && last < source; }
};

class Placer {
 public:
  Placer(std::vector<BoundSource>& sources, SlotTable& slots) : sources_(sources), slots_(slots) {}

  /// Places a condition that every row must meet once all sources so far are joined.
  void add_filter(BoundPtr condition) {
    const size_t step = earliest_step(*condition);
    BoundSource& source = sources_[step];
    const bool keeps_own_rows = step == 0 || source.join.kind == JoinKind::inner || source.join.kind == JoinKind::right;
    if (must_stay(*condition) || source.is_lateral() || !keeps_own_rows) return source.after.push_back(condition);
    if (step == 0) return (source.after.empty() ? source.before : source.after).push_back(condition);
    if (span_of(*condition).is_only(step)) return source.before.push_back(condition);
    if (source.join.kind != JoinKind::inner) return source.after.push_back(condition);
    if (add_key(*condition, step)) return;
    const bool on_pairs = source.after.empty() && is_testable_on_pairs(*condition, step);
    (on_pairs ? source.join.on_pairs : source.after).push_back(condition);
  }

  /// Places a condition that decides who is whose partner in the last join, which is no inner one.
  void add_match_condition(BoundPtr condition) {
    const size_t step = sources_.size() - 1;
    BoundSource& source = sources_[step];
    if (!must_stay(*condition) && !pads_left_side(source) && span_of(*condition).is_only(step))
      return source.before.push_back(condition);
    if (add_key(*condition, step)) return;
    if (!is_testable_on_pairs(*condition, step) && source.join.row_numbers.empty())
      source.join.row_numbers = {slots_.add({arrow::int64()}), slots_.add({arrow::int64()})};
    source.join.on_pairs.push_back(condition);
  }

 private:
  /// A condition must wait for all that it reads, and for the last join that may pad that with NULLs.
  size_t earliest_step(const BoundExpr& condition) const {
    size_t step = sources_.size() - 1;
    if (step == 0 || must_stay(condition)) return step;
    const size_t last_read = span_of(condition).last;
    while (step > last_read && !pads_left_side(sources_[step])) --step;
    return step;
  }

  /// Makes a key of an equality between the source and those before it.
  bool add_key(const BoundExpr& condition, size_t step) {
    if (!is_equality(condition) || must_stay(condition)) return false;
    BoundPtr left = condition.operands()[0];
    BoundPtr right = condition.operands()[1];
    if (span_of(*left).is_only(step)) std::swap(left, right);
    if (!span_of(*left).lies_before(step) || !span_of(*right).is_only(step)) return false;
    sources_[step].join.left_keys.push_back(slots_.computing(left));
    sources_[step].join.right_keys.push_back(slots_.computing(right));
    return true;
  }

  /// Tells whether each value that the condition reads can be had on one side of the join, before pairs are made.
  bool is_testable_on_pairs(const BoundExpr& condition, size_t step) const {
    return !condition.needs_all_rows() && std::ranges::all_of(columns_read(condition), [&](Slot slot) {
      SourceSpan span = span_of({slot});
      return span.last < step || span.is_only(step);
    });
  }

  SourceSpan span_of(const BoundExpr& expr) const { return span_of(columns_read(expr)); }

  SourceSpan span_of(const Slots& read) const {
    auto source_of = [&](Slot slot) { return std::ranges::upper_bound(sources_, slot, {}, &BoundSource::end); };
    auto is_column = [&](Slot slot) {
      auto source = source_of(slot);
      return source != sources_.end() && std::ranges::count(source->columns, slot);
    };
    SourceSpan span;
    for (Slot slot : slots_.reach(read, is_column)) {
      if (!is_column(slot)) continue;
      size_t source = source_of(slot) - sources_.begin();
      span = {std::min(span.first, source), std::max(span.last, source)};
    }
    return span;
  }

  std::vector<BoundSource>& sources_;
  SlotTable& slots_;
};

}  // namespace

std::vector<BoundSource> place_conditions(const BoundSelect& select, SlotTable& slots) {
  std::vector<BoundSource> sources;
  Placer placer(sources, slots);
  for (const BoundSource& source : select.sources) {
    sources.push_back(source);
    for (const BoundPtr& condition : source.join.on) {
      if (source.join.kind == JoinKind::inner)
        placer.add_filter(condition);
      else
        placer.add_match_condition(condition);
    }
  }
  for (const BoundPtr& condition : select.where) placer.add_filter(condition);
  return sources;
}

}  // namespace quorvane
