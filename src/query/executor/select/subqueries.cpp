#include "query/executor/select/subqueries.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include "data/array_writer.h"
#include "data/concatenate.h"
#include "data/take_rows.h"
#include "query/expressions/deferred_errors.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/membership.h"
#include "query/operators/aggregate/grouping.h"
#include "query/operators/columns.h"

namespace quorvane {
namespace {

/// Runs a subquery once for each combination of outer values that some rows have.
class SubqueryRunner {
 public:
  SubqueryRunner(const CorrelatedSubquery& subquery, const Scope& scope, const RowSelection& rows,
                 ExecutorContext& context)
      : subquery_(subquery),
        context_(context),
        outer_(batch_of(subquery.outer_values, scope, rows)),
        groups_(number_groups(outer_, all_positions(*outer_->schema()), context)) {}

  /// Returns the columns of a scalar subquery or of EXISTS.
  [[gnu::noinline]] std::vector<ArrayPtr> values() {
    const TypePtr type = subquery_.use == SubqueryUse::scalar ? subquery_.type : arrow::boolean();
    std::vector<ArrayPtr> values;
    for (uint32_t row : groups_.first_rows) values.push_back(run_or_defer(row, type));
    return with_errors(for_each_row(type, values));
  }

  /// Returns the columns of IN.
  [[gnu::noinline]] std::vector<ArrayPtr> memberships(const arrow::Array& tested) {
    std::vector<std::vector<uint32_t>> members(groups_.first_rows.size());
    for (uint32_t row = 0; row < tested.length(); ++row) members[groups_.group_of_row[row]].push_back(row);
    BoolWriter found(tested.length());
    for (const std::vector<uint32_t>& rows : members)
      mark_members(tested, rows, run_or_defer(rows.front(), subquery_.type), found);
    return with_errors(found.finish());
  }

 private:
  ArrayPtr run_or_defer(uint32_t row, const TypePtr& type) {
    if (!subquery_.defers_errors()) return run_for(row);
    const FallibleValues outcome = attempt([&] { return run_for(row); }, type);
    errors_.push_back(outcome.errors);
    return outcome.values;
  }

  std::vector<ArrayPtr> with_errors(ArrayPtr values) const {
    if (!subquery_.defers_errors()) return {std::move(values)};
    return {std::move(values), for_each_row(arrow::utf8(), errors_)};
  }

  [[gnu::noinline]] ArrayPtr for_each_row(const TypePtr& type, const std::vector<ArrayPtr>& one_for_each_run) const {
    return take_rows(*concatenate(type, one_for_each_run, context_), groups_.group_of_row, context_);
  }

  ArrayPtr run_for(uint32_t row) const {
    context_.check_cancelled();
    BoundQuery query = subquery_.bind(outer_->Slice(row, 1)->columns());
    return run_subquery(*query.select, subquery_.use, query.slots, context_);
  }

  [[gnu::noinline]] void mark_members(const arrow::Array& tested, std::span<const uint32_t> rows, ArrayPtr values,
                                      BoolWriter& found) const {
    BoundPtr is_in =
        make_in_subquery(make_column(0, subquery_.tested->type()), std::make_shared<const SubqueryResult>(values),
                         subquery_.type, subquery_.negated);
    Bitmap bits(rows.size(), false);
    evaluate_mask(*is_in, BatchScope({take_rows(tested, rows)}), {0, std::ssize(rows)}, bits.words(), context_);
    for_each_set_bit(bits.words(), rows.size(), [&](size_t i) { found.set(rows[i], true); });
  }

  const CorrelatedSubquery& subquery_;
  ExecutorContext& context_;
  const BatchPtr outer_;
  const GroupAssignment groups_;
  std::vector<ArrayPtr> errors_;  // One for each run, if the subquery defers errors.
};

[[gnu::noinline]] Computation for_each_value(Slot slot, const CorrelatedSubquery& subquery, ExecutorContext& context) {
  auto compute = [&subquery, &context](const Scope& scope, const RowSelection& rows) {
    SubqueryRunner runner(subquery, scope, rows, context);
    return subquery.tested ? runner.memberships(*evaluate(*subquery.tested, scope, rows, context)) : runner.values();
  };
  return {result_slots(slot, subquery), compute, true};
}

/// A join can't tell which outer rows an error belongs to. So if it fails, the subquery runs for each value after all.
[[gnu::noinline]] Computation with_fallback(const Computation& join, const CorrelatedSubquery& subquery,
                                            ExecutorContext& context) {
  auto compute = [join, each_value = for_each_value(join.slots.front(), subquery, context)](const Scope& scope,
                                                                                            const RowSelection& rows) {
    std::vector<ArrayPtr> columns;
    const FallibleValues outcome =
        attempt([&] { return (columns = join.values(scope, rows)).front(); }, arrow::boolean());
    if (outcome.errors->IsValid(0)) return each_value.values(scope, rows);
    if (columns.size() == 1) columns.push_back(make_null_array(arrow::utf8(), rows.count));  // EXISTS or IN.
    return columns;
  };
  return {join.slots, compute, true};
}

}  // namespace

ArrayPtr run_subquery(const BoundSelect& select, SubqueryUse use, SlotTable& slots, ExecutorContext& context) {
  const Slot first = select.output.front().slot;
  const Slots wanted = use == SubqueryUse::exists ? Slots{} : Slots{first};
  const auto execution = std::make_unique<Execution>(slots, context);
  Relation rows = execution->open(select, wanted);
  execution->project(rows, wanted);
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

Computation correlated_subquery(Slot slot, Relation& outer, Execution& execution) {
  const SlotTable& slots = execution.run_state().slots;
  const CorrelatedSubquery& subquery = *slots[slot].subquery;
  ExecutorContext& context = execution.context();
  // The subquery runs for all outer rows, on the guess that each of them reaches it.
  if (context.speculation == Speculation::allowed) context.speculation = Speculation::used;

  std::optional<Correlation> cut = cut_correlation(subquery, slots);
  if (!cut) return for_each_value(slot, subquery, context);
  Computation decorrelated = decorrelated_subquery(slot, std::move(*cut), outer, execution);
  if (!subquery.is_conditional) return decorrelated;
  return with_fallback(decorrelated, subquery, context);
}

Error many_rows() { return Error{ErrorKind::invalid_data, "Scalar subquery returned more than one row"}; }

BatchPtr batch_of(std::vector<ArrayPtr> columns, int64_t rows) {
  arrow::FieldVector fields;
  for (const ArrayPtr& column : columns) fields.push_back(arrow::field("", column->type()));
  return arrow::RecordBatch::Make(arrow::schema(std::move(fields)), rows, std::move(columns));
}

BatchPtr batch_of(const Slots& slots, const Scope& scope, const RowSelection& rows) {
  std::vector<ArrayPtr> columns;
  for (Slot slot : slots) columns.push_back(scope.values(slot, rows));
  return batch_of(std::move(columns), rows.count);
}

Slots result_slots(Slot slot, const CorrelatedSubquery& subquery) {
  return subquery.defers_errors() ? Slots{slot, slot + 1} : Slots{slot};
}

}  // namespace quorvane
