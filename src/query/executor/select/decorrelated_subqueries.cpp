#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <cmath>
#include <numeric>

#include "data/array_writer.h"
#include "data/concatenate.h"
#include "query/executor/select/subqueries.h"
#include "query/expressions/comparison.h"
#include "query/expressions/deferred_errors.h"
#include "query/expressions/evaluate.h"
#include "query/operators/aggregate/grouping.h"
#include "query/operators/cardinality.h"
#include "query/operators/columns.h"
#include "query/operators/key_index.h"
#include "query/operators/work_sizes.h"

namespace quorvane {
namespace {

/// Holding the outer rows to join with them pays if the subquery's table has this many times more.
constexpr double kInnerRowsPerOuterRow = 8;

/// It also takes this many more values of a key, or the outer rows would ask for most of the table anyway.
constexpr double kInnerKeysPerOuterRow = 2;

/// The rows of a decorrelated subquery: its keys and then, unless only existence matters, its value.
class KeyedRows {
 public:
  KeyedRows(const BatchPtr& rows, size_t keys, CallContext& context)
      : keys_(first_positions(keys)), index_(rows, keys_, context), values_(rows->columns().back()) {}

  /// Sets the value for keys without rows. A failure to compute it counts only once some key needs it.
  void set_value_of_no_rows(FunctionRef<ArrayPtr()> compute, const TypePtr& type, CallContext& context) {
    missing_row_ = values_->length();
    const FallibleValues missing = attempt(compute, type);
    values_ = concatenate(type, std::vector{values_, missing.values}, context);
    missing_error_ = errors_->length();
    errors_ = concatenate(arrow::utf8(), std::vector{errors_, missing.errors}, context);
  }

  ArrayPtr have_rows(const arrow::RecordBatch& keys, bool negated) const {
    PoolVector<uint32_t> matches = index_.first_matches(keys, keys_);
    BoolWriter found(matches.size());
    write_bits(found.words(), matches.size(), [&](size_t i) { return (matches[i] != kNoRow) != negated; });
    return found.finish();
  }

  FallibleValues values(const arrow::RecordBatch& keys) const {
    PoolVector<uint32_t> matches = index_.first_matches(keys, keys_);
    PoolVector<uint32_t> errors(matches.size(), kNoRow);
    for (size_t i = 0; i < matches.size(); ++i) {
      if (matches[i] == kNoRow) {
        matches[i] = missing_row_;
        errors[i] = missing_error_;
      } else if (index_.next_match(matches[i]) != kNoRow) {
        errors[i] = 0;
      }
    }
    return {take_rows(*values_, matches), take_rows(*errors_, errors)};
  }

 private:
  static std::vector<int> first_positions(size_t count) {
    std::vector<int> positions(count);
    std::iota(positions.begin(), positions.end(), 0);
    return positions;
  }

  std::vector<int> keys_;
  KeyIndex index_;
  ArrayPtr values_;
  ArrayPtr errors_ = defer_error(many_rows());
  uint32_t missing_row_ = kNoRow;
  uint32_t missing_error_ = kNoRow;
};

/// Tells for each row whether the two values are equal, or the opposite. It is never NULL.
ArrayPtr are_equal(const BoundExpr& equality, const std::vector<ArrayPtr>& values, bool negated, CallContext& context) {
  const int64_t rows = values.front()->length();
  Bitmap equal(rows, false);
  evaluate_mask(equality, BatchScope(values), {0, rows}, equal.words(), context);
  BoolWriter result(rows);
  write_bits(result.words(), rows, [&](size_t i) { return get_bit(equal.words(), i) != negated; });
  return result.finish();
}

/// Returns the one value that a query of aggregates gives where it finds no rows.
ArrayPtr aggregate_no_rows(const Grouping& grouping, Slot value, Execution& execution) {
  const SlotTable& slots = execution.run_state().slots;
  Slots inputs;
  for (const BoundAggregate& aggregate : grouping.aggregates)
    inputs = slot_union(std::move(inputs), slots[aggregate.result].inputs);
  std::vector<ArrayPtr> empty;
  for (Slot input : inputs) empty.push_back(make_null_array(slots[input].type, 0));
  Relation rows(execution.run_state(), std::move(inputs), std::move(empty), 0);
  execution.group(rows, {}, grouping.aggregates, {value});
  execution.project(rows, {value});
  return rows.batch()->column(0);
}

/// Returns the rows of the largest table that the SELECT reads itself, or 0.
double rows_of_largest_table(const BoundSelect& select) {
  uint64_t rows = 0;
  for (const BoundSource& source : select.sources)
    if (auto* table = std::get_if<StoredTable>(&source.rows)) rows = std::max(rows, table->snapshot->live_rows);
  return rows;
}

/// Returns a bound on the distinct values that a key of the SELECT has.
double most_distinct(const BoundSelect& select, const BoundExpr& key) {
  const std::optional<Slot> slot = key.column();
  for (const BoundSource& source : select.sources) {
    auto* table = std::get_if<StoredTable>(&source.rows);
    if (slot && table && std::ranges::count(source.columns, *slot) > 0)
      return span_of_column(*table->snapshot, *slot - source.columns.front() + kIdColumn);
  }
  return HUGE_VAL;
}

/// Tells whether the subquery is better run for the keys that the outer rows have than for all keys.
[[gnu::noinline]] bool asks_for_few_keys(Relation& outer, const BoundSelect& inner, const Correlation& cut) {
  const double inner_rows = rows_of_largest_table(inner);
  if (inner_rows <= work_sizes().unplanned_rows) return false;
  double inner_keys = 1;
  for (const BoundPtr& key : cut.inner_keys) inner_keys *= most_distinct(inner, *key);
  return outer.estimate_rows() <= std::min(inner_rows / kInnerRowsPerOuterRow, inner_keys / kInnerKeysPerOuterRow);
}

/// The outer rows for which a subquery runs, and for each outer row its number among them.
struct OuterRows {
  BatchPtr rows;
  ArrayPtr numbers;
};

/// Equal rows share a number, and so their work, unless they are too few to be worth finding.
OuterRows number_outer_rows(const BatchPtr& all, CallContext& context) {
  if (is_mostly_distinct(all, context)) return {all, row_numbers(all->num_rows())};
  const GroupAssignment groups = number_groups(all, all_positions(*all->schema()), context);
  FixedWriter<int64_t> numbers(arrow::int64(), all->num_rows());
  std::ranges::copy(groups.group_of_row, numbers.data());
  return {take_rows(*all, groups.first_rows, context), numbers.finish()};
}

class DecorrelatedSubquery {
 public:
  [[gnu::noinline]] DecorrelatedSubquery(const CorrelatedSubquery& subquery, Correlation&& cut, SlotTable& slots,
                                         ExecutorContext& context)
      : subquery_(subquery), cut_(std::move(cut)), slots_(slots), context_(context) {
    if (!subquery.tested) return;
    if (asks_existence())
      in_operands_ = make_comparable(subquery.tested, slots.reading(value()));
    else
      in_equality_ =
          make_comparison(make_column(0, subquery.tested->type()), Comparator::equal, make_column(1, subquery.type));
  }

  /// Runs the subquery now. Afterwards any thread may call `look_up_keys`.
  void run_for_all_keys() {
    if (in_operands_) {
      cut_.outer_keys.push_back(in_operands_->first);
      cut_.inner_keys.push_back(in_operands_->second);
    }
    Slots keys;
    for (const BoundPtr& key : cut_.inner_keys) keys.push_back(slots_.computing(key));
    run(for_all_keys(subquery_, cut_, keys), keys);
  }

  std::vector<ArrayPtr> look_up_keys(const Scope& scope, const RowSelection& rows) const {
    std::vector<ArrayPtr> keys;
    for (const BoundPtr& key : cut_.outer_keys) keys.push_back(evaluate(*key, scope, rows, context_));
    return answers(*batch_of(std::move(keys), rows.count), scope, rows);
  }

  /// Runs the subquery for the outer values that these rows have.
  std::vector<ArrayPtr> run_as_join(const Scope& scope, const RowSelection& rows) {
    Slots columns = slot_union(subquery_.outer_values, {});
    std::vector<ArrayPtr> values = batch_of(columns, scope, rows)->columns();
    Conditions membership;
    if (in_operands_) {
      const auto& [tested, member] = *in_operands_;
      values.push_back(evaluate(*tested, scope, rows, context_));
      columns.push_back(slots_.add({tested->type()}));
      membership = {make_comparison(slots_.reading(columns.back()), Comparator::equal, member)};
    }
    const OuterRows asking = number_outer_rows(batch_of(std::move(values), rows.count), context_);
    const Slot number = slots_.add({arrow::int64()});
    BoundSource outer{numbered_rows(*asking.rows), slot_list(columns, {number})};

    // One match is enough for existence, and a further condition may give each outer row many.
    const bool is_semi_join =
        asks_existence() && !cut_.has_only_keys() && context_.speculation != Speculation::forbidden;
    run(is_semi_join ? semi_joined_with(subquery_, cut_, std::move(outer), membership)
                     : joined_with(subquery_, std::move(outer), number, membership),
        {number});
    return answers(*batch_of({asking.numbers}, rows.count), scope, rows);
  }

 private:
  Slot value() const { return subquery_.select->output.front().slot; }
  bool asks_existence() const { return subquery_.use != SubqueryUse::scalar && !subquery_.select->grouping; }

  /// Returns the rows with their numbers as a last column.
  static std::shared_ptr<SharedRows> numbered_rows(const arrow::RecordBatch& rows) {
    std::vector<ArrayPtr> columns = rows.columns();
    columns.push_back(row_numbers(rows.num_rows()));
    return std::make_shared<SharedRows>(std::nullopt, std::vector<bool>(columns.size(), true),
                                        batch_of(columns, rows.num_rows()));
  }

  void run(const BoundSelect& select, const Slots& keys) {
    const auto execution = std::make_unique<Execution>(slots_, context_);
    // Run for each outer row on its own, the subquery would have no groups to be charged for.
    const double table_rows = rows_of_largest_table(*subquery_.select);
    const RoomForGroups room(execution->run_state(), table_rows > 0 ? table_rows : HUGE_VAL);
    const std::string stage = context_.stage.text;
    const Slots columns = asks_existence() ? keys : slot_list(keys, {value()});
    Relation inner = execution->open(select, columns);
    context_.stage.text = stage;
    execution->project(inner, columns);
    index_rows(inner, keys.size(), *execution);
  }

  [[gnu::noinline]] void index_rows(Relation& inner, size_t keys, Execution& execution) {
    rows_.emplace(inner.batch(), keys, context_);
    if (const auto& grouping = subquery_.select->grouping)
      rows_->set_value_of_no_rows([&] { return aggregate_no_rows(*grouping, value(), execution); }, subquery_.type,
                                  context_);
  }

  std::vector<ArrayPtr> answers(const arrow::RecordBatch& keys, const Scope& scope, const RowSelection& rows) const {
    if (asks_existence()) return {rows_->have_rows(keys, subquery_.negated)};
    const FallibleValues found = rows_->values(keys);
    if (!in_equality_) return {found.values, found.errors};
    const ArrayPtr tested = evaluate(*subquery_.tested, scope, rows, context_);
    return {are_equal(*in_equality_, {tested, values_or_error(found)}, subquery_.negated, context_)};
  }

  const CorrelatedSubquery& subquery_;
  Correlation cut_;
  SlotTable& slots_;
  ExecutorContext& context_;
  // IN is one more key or, if the subquery aggregates, a comparison with its one value.
  std::optional<std::pair<BoundPtr, BoundPtr>> in_operands_;
  BoundPtr in_equality_;
  std::optional<KeyedRows> rows_;
};

}  // namespace

Computation decorrelated_subquery(Slot slot, Correlation&& cut, Relation& outer, Execution& execution) {
  SlotTable& slots = execution.run_state().slots;
  const CorrelatedSubquery& subquery = *slots[slot].subquery;
  // Only the join keeps the subquery's expressions away from the rows that no outer row asks for.
  const bool runs_as_join = !cut.has_only_keys() || execution.context().speculation == Speculation::forbidden ||
                            asks_for_few_keys(outer, *subquery.select, cut);

  auto decorrelated = std::make_shared<DecorrelatedSubquery>(subquery, std::move(cut), slots, execution.context());
  if (runs_as_join)
    return {result_slots(slot, subquery), std::bind_front(&DecorrelatedSubquery::run_as_join, decorrelated), true};
  decorrelated->run_for_all_keys();
  return {result_slots(slot, subquery), std::bind_front(&DecorrelatedSubquery::look_up_keys, decorrelated)};
}

}  // namespace quorvane
