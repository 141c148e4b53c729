// Runs subqueries: once for an answer, once for all keys, or once for each combination of outer values.
#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <numeric>

#include "data/array_writer.h"
#include "data/concatenate.h"
#include "query/executor/expressions/comparison.h"
#include "query/executor/expressions/evaluate.h"
#include "query/executor/expressions/membership.h"
#include "query/executor/operators/grouping.h"
#include "query/executor/operators/key_index.h"
#include "query/executor/select/execution.h"

namespace quorvane {
namespace {

[[noreturn]] void refuse_many_rows() {
  throw Error{ErrorKind::invalid_data, "Scalar subquery returned more than one row"};
}

std::vector<int> first_columns(size_t count) {
  std::vector<int> columns(count);
  std::iota(columns.begin(), columns.end(), 0);
  return columns;
}

BatchPtr batch_of(const Slots& slots, const Scope& scope, const Rows& rows) {
  arrow::FieldVector fields;
  std::vector<ArrayPtr> columns;
  for (Slot slot : slots) fields.push_back(arrow::field("", columns.emplace_back(scope.values(slot, rows))->type()));
  return arrow::RecordBatch::Make(arrow::schema(std::move(fields)), rows.count, std::move(columns));
}

Computation computing(Slot slot, auto values, bool needs_all_rows = false) {
  return {{slot},
          [values](const Scope& scope, const Rows& rows) { return std::vector<ArrayPtr>{values(scope, rows)}; },
          needs_all_rows};
}

/// Holds the rows of a subquery that has run for all keys: the keys, then the value unless only rows are asked for.
class KeyedRows {
 public:
  KeyedRows(const BatchPtr& rows, size_t keys, Work& work)
      : keys_(first_columns(keys)), index_(rows, keys_, work), values_(rows->columns().back()) {}

  /// Names the value for keys without rows. A failure to compute it counts only once some key needs it.
  void set_value_of_no_rows(FunctionRef<ArrayPtr()> compute, const TypePtr& type, Work& work) {
    missing_row_ = values_->length();
    try {
      values_ = concatenate(type, std::vector{values_, compute()}, work);
    } catch (const Error& error) {
      if (error.kind() == ErrorKind::interrupted || error.kind() == ErrorKind::out_of_memory) throw;
      missing_failure_ = std::current_exception();
    }
  }

  ArrayPtr have_rows(const arrow::RecordBatch& keys, bool negated) const {
    PoolVector<uint32_t> matches = index_.first_matches(keys, keys_);
    BoolWriter found(matches.size());
    write_bits(found.words(), matches.size(), [&](size_t i) { return (matches[i] != kNoRow) != negated; });
    return found.finish();
  }

  ArrayPtr values(const arrow::RecordBatch& keys) const {
    PoolVector<uint32_t> matches = index_.first_matches(keys, keys_);
    for (uint32_t& row : matches) {
      if (row != kNoRow && index_.next_match(row) != kNoRow) refuse_many_rows();
      if (row == kNoRow && missing_failure_) std::rethrow_exception(missing_failure_);
      if (row == kNoRow) row = missing_row_;
    }
    return take_rows(*values_, matches);
  }

 private:
  std::vector<int> keys_;
  KeyIndex index_;
  ArrayPtr values_;
  uint32_t missing_row_ = kNoRow;
  std::exception_ptr missing_failure_;
};

/// Tells for each row whether the two values are equal, or the opposite. It is never NULL.
ArrayPtr are_equal(const BoundExpr& equality, const Slots& slots, const std::vector<ArrayPtr>& values, bool negated,
                   Work& work) {
  const int64_t rows = values.front()->length();
  Bitmap equal(rows, false);
  evaluate_mask(equality, SlotScope(slots, values), {0, rows}, equal.words(), work);
  BoolWriter result(rows);
  write_bits(result.words(), rows, [&](size_t i) { return get_bit(equal.words(), i) != negated; });
  return result.finish();
}

}  // namespace

ArrayPtr subquery_answer(const BoundSelect& select, SubqueryUse use, const SlotTable& slots, QueryContext& context) {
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
  if (use == SubqueryUse::scalar && batch->num_rows() > 1) refuse_many_rows();
  return use == SubqueryUse::scalar && batch->num_rows() == 0 ? make_null_array(slots[first].type, 1)
                                                              : batch->column(0);
}

Computation Execution::look_up(Slot slot, const CorrelatedSubquery& subquery) {
  const auto& keyed = std::get<CorrelatedSubquery::Keyed>(subquery.way);
  const BoundSelect& select = *keyed.select;
  const Slot value = select.output.front().slot;
  const TypePtr& type = place_.slots[value].type;
  const bool needs_values = subquery.use == SubqueryUse::scalar || select.grouping;

  Slots columns = keyed.inner_keys;
  if (needs_values) columns.push_back(value);
  Relation inner = open(select, columns);
  project(inner, columns);
  auto rows = std::make_shared<KeyedRows>(inner.batch(), keyed.inner_keys.size(), place_.work);
  if (select.grouping)
    rows->set_value_of_no_rows([&] { return aggregate_no_rows(*select.grouping, value); }, type, place_.work);

  if (!needs_values)
    return computing(slot, [rows, &keyed, &subquery](const Scope& scope, const Rows& asked) {
      return rows->have_rows(*batch_of(keyed.outer_keys, scope, asked), subquery.negated);
    });
  auto values = [rows, &keyed](const Scope& scope, const Rows& asked) {
    return rows->values(*batch_of(keyed.outer_keys, scope, asked));
  };
  if (subquery.use == SubqueryUse::scalar) return computing(slot, values);

  BoundPtr equality = make_comparison(make_column(0, subquery.tested->type()), Comparator::equal, make_column(1, type));
  return computing(slot, [values, equality, &subquery, &work = place_.work](const Scope& scope, const Rows& asked) {
    ArrayPtr tested = evaluate(*subquery.tested, scope, asked, work);
    return are_equal(*equality, {0, 1}, {tested, values(scope, asked)}, subquery.negated, work);
  });
}

/// Returns the one value that a query of aggregates gives where it finds no rows.
ArrayPtr Execution::aggregate_no_rows(const Grouping& grouping, Slot value) {
  Slots inputs;
  for (const BoundAggregate& aggregate : grouping.aggregates)
    inputs = united(std::move(inputs), place_.slots[aggregate.result].inputs);
  std::vector<ArrayPtr> empty;
  for (Slot input : inputs) empty.push_back(make_null_array(place_.slots[input].type, 0));
  Relation rows(place_, std::move(inputs), std::move(empty), 0);
  group(rows, {}, grouping.aggregates, {value});
  project(rows, {value});
  return rows.batch()->column(0);
}

Computation Execution::repeat(Slot slot, const CorrelatedSubquery& subquery) {
  auto values = [&subquery, &type = place_.slots[slot].type, &context = context_](const Scope& scope,
                                                                                  const Rows& asked) {
    const auto& repeated = std::get<CorrelatedSubquery::Repeated>(subquery.way);
    const BatchPtr outer = batch_of(repeated.outer_values, scope, asked);
    const RowGroups groups = number_groups(outer, first_columns(outer->num_columns()), context);
    auto run = [&](uint32_t row) {
      context.check_cancelled();
      BoundQuery query = repeated.bind(outer->Slice(row, 1)->columns());
      return subquery_answer(*query.select, subquery.use, query.slots, context);
    };

    if (subquery.use != SubqueryUse::in) {
      std::vector<ArrayPtr> answers;
      for (uint32_t row : groups.first_rows) answers.push_back(run(row));
      return take_rows(*concatenate(type, answers, context), groups.group_of_row, context);
    }

    std::vector<std::vector<uint32_t>> members(groups.first_rows.size());
    for (uint32_t row = 0; row < asked.count; ++row) members[groups.group_of_row[row]].push_back(row);
    const ArrayPtr tested = evaluate(*subquery.tested, scope, asked, context);
    BoolWriter found(asked.count);
    for (const std::vector<uint32_t>& rows : members) {
      auto answer = std::make_shared<const Answer>(run(rows.front()));
      BoundPtr is_in = make_in_answer(make_column(0, subquery.tested->type()), answer, repeated.type, subquery.negated);
      Bitmap bits(rows.size(), false);
      evaluate_mask(*is_in, SlotScope({0}, {take_rows(*tested, rows)}), {0, std::ssize(rows)}, bits.words(), context);
      for_each_set_bit(bits.words(), rows.size(), [&](size_t i) { found.set(rows[i], true); });
    }
    return found.finish();
  };
  return computing(slot, values, true);
}

}  // namespace quorvane
