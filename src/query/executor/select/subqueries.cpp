// Runs subqueries: once if uncorrelated, once for all keys if decorrelated, else once for each distinct outer value.
#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <numeric>

#include "data/array_writer.h"
#include "data/concatenate.h"
#include "query/executor/select/execution.h"
#include "query/expressions/comparison.h"
#include "query/expressions/deferred_errors.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/membership.h"
#include "query/operators/aggregate/grouping.h"
#include "query/operators/key_index.h"

namespace quorvane {
namespace {

Error many_rows() { return Error{ErrorKind::invalid_data, "Scalar subquery returned more than one row"}; }

std::vector<int> first_columns(size_t count) {
  std::vector<int> columns(count);
  std::iota(columns.begin(), columns.end(), 0);
  return columns;
}

BatchPtr batch_of(const Slots& slots, const Scope& scope, const RowSelection& rows) {
  arrow::FieldVector fields;
  std::vector<ArrayPtr> columns;
  for (Slot slot : slots) fields.push_back(arrow::field("", columns.emplace_back(scope.values(slot, rows))->type()));
  return arrow::RecordBatch::Make(arrow::schema(std::move(fields)), rows.count, std::move(columns));
}

Computation computing(Slot slot, auto values, bool needs_all_rows = false) {
  return {{slot},
          [values](const Scope& scope, const RowSelection& rows) { return std::vector<ArrayPtr>{values(scope, rows)}; },
          needs_all_rows};
}

Computation computing_with_errors(Slot slot, auto values_and_errors, bool needs_all_rows = false) {
  auto both = [values_and_errors](const Scope& scope, const RowSelection& rows) {
    const FallibleValues outcome = values_and_errors(scope, rows);
    return std::vector{outcome.values, outcome.errors};
  };
  return {{slot, slot + 1}, both, needs_all_rows};
}

/// The rows of a decorrelated subquery: its keys and then, unless only existence matters, its value.
class KeyedRows {
 public:
  KeyedRows(const BatchPtr& rows, size_t keys, CallContext& context)
      : keys_(first_columns(keys)), index_(rows, keys_, context), values_(rows->columns().back()) {}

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

/// Runs a subquery once for each combination of outer values that some rows have.
class SubqueryRunner {
 public:
  SubqueryRunner(const CorrelatedSubquery& subquery, const Scope& scope, const RowSelection& rows,
                 ExecutorContext& context)
      : subquery_(subquery),
        repeated_(std::get<CorrelatedSubquery::Repeated>(subquery.strategy)),
        context_(context),
        outer_(batch_of(repeated_.outer_values, scope, rows)),
        groups_(number_groups(outer_, first_columns(outer_->num_columns()), context)) {}

  [[gnu::noinline]] ArrayPtr existences() const {
    std::vector<ArrayPtr> answers;
    for (uint32_t row : groups_.first_rows) answers.push_back(run_for(row));
    return for_each_row(arrow::boolean(), answers);
  }

  [[gnu::noinline]] FallibleValues scalars() const {
    std::vector<ArrayPtr> values, errors;
    for (uint32_t row : groups_.first_rows) {
      const FallibleValues outcome = attempt([&] { return run_for(row); }, repeated_.type);
      values.push_back(outcome.values);
      errors.push_back(outcome.errors);
    }
    return {for_each_row(repeated_.type, values), for_each_row(arrow::utf8(), errors)};
  }

  [[gnu::noinline]] ArrayPtr memberships(const arrow::Array& tested) const {
    std::vector<std::vector<uint32_t>> members(groups_.first_rows.size());
    for (uint32_t row = 0; row < tested.length(); ++row) members[groups_.group_of_row[row]].push_back(row);
    BoolWriter found(tested.length());
    for (const std::vector<uint32_t>& rows : members) mark_members(tested, rows, run_for(rows.front()), found);
    return found.finish();
  }

 private:
  [[gnu::noinline]] ArrayPtr for_each_row(const TypePtr& type, const std::vector<ArrayPtr>& one_for_each_run) const {
    return take_rows(*concatenate(type, one_for_each_run, context_), groups_.group_of_row, context_);
  }

  ArrayPtr run_for(uint32_t row) const {
    context_.check_cancelled();
    BoundQuery query = repeated_.bind(outer_->Slice(row, 1)->columns());
    return run_subquery(*query.select, subquery_.use, query.slots, context_);
  }

  [[gnu::noinline]] void mark_members(const arrow::Array& tested, std::span<const uint32_t> rows, ArrayPtr values,
                                      BoolWriter& found) const {
    BoundPtr is_in =
        make_in_subquery(make_column(0, subquery_.tested->type()), std::make_shared<const SubqueryResult>(values),
                         repeated_.type, subquery_.negated);
    Bitmap bits(rows.size(), false);
    evaluate_mask(*is_in, BatchScope({take_rows(tested, rows)}), {0, std::ssize(rows)}, bits.words(), context_);
    for_each_set_bit(bits.words(), rows.size(), [&](size_t i) { found.set(rows[i], true); });
  }

  const CorrelatedSubquery& subquery_;
  const CorrelatedSubquery::Repeated& repeated_;
  ExecutorContext& context_;
  const BatchPtr outer_;
  const GroupAssignment groups_;
};

}  // namespace

ArrayPtr run_subquery(const BoundSelect& select, SubqueryUse use, SlotTable& slots, ExecutorContext& context) {
  const Slot first = select.output.front().slot;
  const Slots wanted = use == SubqueryUse::exists ? Slots{} : Slots{first};
  Execution execution(slots, context);
  Relation rows = execution.open(select, wanted);
  execution.project(rows, wanted);
  if (use != SubqueryUse::in) rows.slice(0, use == SubqueryUse::exists ? 1 : 2);
  const BatchPtr batch = rows.batch();

  if (use == SubqueryUse::exists) {
    BoolWriter exists(1);
    exists.set(0, batch->num_rows() > 0);
    return exists.finish();
  }
  if (use == SubqueryUse::scalar && batch->num_rows() > 1) throw many_rows();
  return use == SubqueryUse::scalar && batch->num_rows() == 0 ? make_null_array(slots[first].type, 1)
                                                              : batch->column(0);
}

Computation Execution::look_up(Slot slot, const CorrelatedSubquery& subquery) {
  const auto& keyed = std::get<CorrelatedSubquery::Keyed>(subquery.strategy);
  Slots columns = keyed.inner_keys;
  if (subquery.use == SubqueryUse::scalar || keyed.select->grouping)
    columns.push_back(keyed.select->output.front().slot);
  Relation inner = open(*keyed.select, columns);
  project(inner, columns);
  return look_up(slot, subquery, inner);
}

Computation Execution::look_up(Slot slot, const CorrelatedSubquery& subquery, Relation& inner) {
  const auto& keyed = std::get<CorrelatedSubquery::Keyed>(subquery.strategy);
  const BoundSelect& select = *keyed.select;
  const Slot value = select.output.front().slot;
  const TypePtr& type = run_.slots[value].type;
  auto rows = std::make_shared<KeyedRows>(inner.batch(), keyed.inner_keys.size(), run_.context);
  if (select.grouping)
    rows->set_value_of_no_rows([&] { return aggregate_no_rows(*select.grouping, value); }, type, run_.context);

  if (inner.slots().size() == keyed.inner_keys.size())
    return computing(slot, [rows, &keyed, &subquery](const Scope& scope, const RowSelection& asked) {
      return rows->have_rows(*batch_of(keyed.outer_keys, scope, asked), subquery.negated);
    });
  auto values = [rows, &keyed](const Scope& scope, const RowSelection& asked) {
    return rows->values(*batch_of(keyed.outer_keys, scope, asked));
  };
  if (subquery.use == SubqueryUse::scalar) return computing_with_errors(slot, values);

  BoundPtr equality = make_comparison(make_column(0, subquery.tested->type()), Comparator::equal, make_column(1, type));
  return computing(
      slot, [values, equality, &subquery, &context = run_.context](const Scope& scope, const RowSelection& asked) {
        ArrayPtr tested = evaluate(*subquery.tested, scope, asked, context);
        return are_equal(*equality, {tested, values_or_error(values(scope, asked))}, subquery.negated, context);
      });
}

/// Returns the one value that a query of aggregates gives where it finds no rows.
ArrayPtr Execution::aggregate_no_rows(const Grouping& grouping, Slot value) {
  Slots inputs;
  for (const BoundAggregate& aggregate : grouping.aggregates)
    inputs = slot_union(std::move(inputs), run_.slots[aggregate.result].inputs);
  std::vector<ArrayPtr> empty;
  for (Slot input : inputs) empty.push_back(make_null_array(run_.slots[input].type, 0));
  Relation rows(run_, std::move(inputs), std::move(empty), 0);
  group(rows, {}, grouping.aggregates, {value});
  project(rows, {value});
  return rows.batch()->column(0);
}

Computation Execution::repeat(Slot slot, const CorrelatedSubquery& subquery) {
  auto scalars = [&subquery, &context = context_](const Scope& scope, const RowSelection& asked) {
    return SubqueryRunner(subquery, scope, asked, context).scalars();
  };
  if (subquery.use == SubqueryUse::scalar) return computing_with_errors(slot, scalars, true);
  auto values = [&subquery, &context = context_](const Scope& scope, const RowSelection& asked) {
    SubqueryRunner runs(subquery, scope, asked, context);
    return subquery.tested ? runs.memberships(*evaluate(*subquery.tested, scope, asked, context)) : runs.existences();
  };
  return computing(slot, values, true);
}

}  // namespace quorvane
