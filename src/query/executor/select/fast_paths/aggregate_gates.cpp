#include "query/executor/select/fast_paths/aggregate_gates.h"

#include <algorithm>

#include "query/ast/walk.h"
#include "query/binder/predicate_shapes.h"
#include "storage/aggregate/key_coder.h"
#include "storage/aggregate/totals.h"
#include "storage/aggregate/value_numbering.h"
#include "storage/index/index_manager.h"

namespace quorvane {
namespace {

using enum ItemRole;
using enum SelectClause;
using Columns = std::vector<int>;

constexpr uint64_t kMostDistinctCells = 1'000'000;

CallContext& context_of(const AggregateQuery& query) { return query.call.execution.context(); }

/// Applies a recogniser to WHERE, if there is one.
template <class Result>
Result recognise(const AggregateQuery& query, Result recogniser(const sql::SqlExpr&, const TableSchema&)) {
  const sql::ExprPtr& condition = query.shape.statement.where_clause;
  return condition ? recogniser(*condition, query.shape.schema) : Result{};
}

template <class Kind>
const Kind* where_as(const AggregateQuery& query) {
  const sql::ExprPtr& condition = query.shape.statement.where_clause;
  return condition ? condition->as<Kind>() : nullptr;
}

// What the table holds. These may read whole columns once, so they come last in a gate.

bool lack_nulls(const AggregateQuery& query, const Columns& columns) {
  return std::ranges::none_of(columns,
                              [&](int column) { return has_stored_nulls(query.table, column, context_of(query)); });
}

/// Returns the number of codes of a coded column of texts or integers, else 0.
uint64_t count_codes(const AggregateQuery& query, int column) {
  const bool is_integer_column = column == kIdColumn || is_integer(query.shape.schema.columns[column].type);
  if (!is_integer_column && !query.shape.is_text(column)) return 0;
  const auto coder = KeyCoder::make(query.table, {column}, kMostCodedValues, context_of(query));
  return coder && !coder->has_null() ? coder->size() : 0;
}

bool is_coded(const AggregateQuery& query, int column) { return count_codes(query, column) > 0; }

bool has_coded_keys(const AggregateQuery& query) {
  auto is_coded_key = [&](const auto& key) { return key.form == KeyForm::column && is_coded(query, key.column); };
  return query.table.live_rows > 0 && std::ranges::all_of(query.shape.keys, is_coded_key);
}

bool has_index(const AggregateQuery& query) {
  const TableRef& name = std::get<StoredTable>(query.call.query.sources.front().rows).table;
  const TablePtr table = name.database->find_table(name.name);
  return table && has_indexes(*table, query.shape.schema);
}

/// Tells whether the dictionaries of a column prove that every row has the text that WHERE compares it with.
bool holds_for_every_row(const AggregateQuery& query, int column) {
  Filter filter = *query.call.query.where.front()->as_filter();
  filter.tests.front().column = column;
  const PreparedFilter prepared(filter);
  return std::ranges::all_of(query.table.segments, [&](const SegmentView& view) {
    SegmentReader reader(query.shape.schema, view, context_of(query));
    return prepared.on(reader).match == ZoneMatch::all;
  });
}

// What the statement says.

bool are_texts(const AggregateShape& shape, const Columns& columns) {
  return std::ranges::all_of(columns, [&](int column) { return shape.is_text(column); });
}

bool are_numbers(const AggregateShape& shape, const Columns& columns) {
  return std::ranges::all_of(columns, [&](int column) { return has_totals(shape.schema, column); });
}

bool has_plain_aggregates(const AggregateShape& shape) {
  return shape.has_only({count_star, count, sum, average, minimum, maximum}) &&
         are_numbers(shape, shape.columns({minimum, maximum}));
}

bool is_filtered_total(const AggregateShape& shape) {
  return shape.has_aggregate && !shape.lacks({where}) && shape.lacks({group_by, order_by, limit});
}

bool only_counts_rows(const AggregateShape& shape) {
  return is_filtered_total(shape) && shape.items.size() == 1 && shape.has_only({count_star}) &&
         shape.lacks({distinct, having, offset});
}

bool sorts_by_items(const AggregateQuery& query) {
  const Slots output = query.call.query.output_slots();
  return std::ranges::all_of(query.call.query.order,
                             [&](const SortKey& key) { return std::ranges::count(output, key.column); });
}

bool has_only_counts_in_having(const AggregateShape& shape) {
  bool is_supported = true;
  if (shape.lacks({having})) return is_supported;
  sql::for_each_expr(*shape.statement.having, [&](const sql::SqlExpr& part) {
    auto* call = part.as<sql::Function>();
    if (const auto function = call ? sql::find_aggregate(call->name) : std::nullopt)
      is_supported &= function == sql::AggregateFunction::Count && shape.count({count_star}) > 0;
    return sql::Walk::inside;
  });
  return is_supported;
}

/// Returns `values` with the columns that HAVING aggregates, or nothing if it aggregates something else than a column.
std::optional<Columns> with_values_of_having(const AggregateShape& shape, Columns values) {
  if (shape.lacks({having})) return values;
  bool has_only_columns = true;
  sql::for_each_expr(*shape.statement.having, [&](const sql::SqlExpr& part) {
    auto* call = part.as<sql::Function>();
    if (call && sql::find_aggregate(call->name) && !call->args.empty() && !call->args.front()->is<sql::Literal>()) {
      const std::optional<int> value = table_column(*call->args.front(), shape.schema);
      has_only_columns &= value.has_value();
      if (value && !std::ranges::count(values, *value)) values.push_back(*value);
    }
    return sql::Walk::inside;
  });
  return has_only_columns ? std::optional(std::move(values)) : std::nullopt;
}

bool has_text_aggregates_by_text(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  return shape.has_text_key() && shape.has_only({key, count_star, count_distinct, text_counter, maximum}) &&
         has_only_counts_in_having(shape) && !shape.has_only({key, count_star}) &&
         are_texts(shape, shape.columns({count_distinct, text_counter, maximum})) && has_coded_keys(query);
}

bool asks_for_top_groups(const AggregateShape& shape) {
  return shape.has_text_key() && shape.lacks({having}) && !shape.lacks({limit}) &&
         shape.statement.order_by.size() == 1 && shape.count({count_star, count, sum, average}) == 1 &&
         shape.has_only({key, count_star, count, sum, average});
}

}  // namespace

bool distinct_coded_columns(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  if (query.call.query.distinct.empty() || !shape.lacks({where, group_by, having})) return false;
  if (!shape.has_only({column}) || shape.items.size() > 4) return false;
  uint64_t cells = 1;
  for (const AggregateShape::Item& item : shape.items) cells *= cells > 0 ? count_codes(query, item.column) : 0;
  return cells > 0 && cells <= kMostDistinctCells;
}

bool only_distinct_counts(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  auto has_few_values = [&](int column) {
    if (shape.is_text(column)) return is_coded(query, column);
    const std::optional<KeyBounds> range = integer_key_range(query.table, column, context_of(query));
    return range && range->span > 0 && range->span <= kMostDistinctCells;
  };
  return shape.has_only({count_distinct}) && shape.lacks({distinct, where, group_by, having}) &&
         std::ranges::all_of(shape.columns({count_distinct}), has_few_values);
}

bool only_range_counters(const AggregateQuery& query) { return query.shape.is_counter_list(range_counter); }

bool only_null_counters(const AggregateQuery& query) { return query.shape.is_counter_list(null_counter); }

bool whole_column_aggregates(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  const bool counts_texts =
      shape.items.size() == 1 && shape.has_only({count_distinct}) && shape.is_text(shape.items[0].column);
  return shape.lacks({where, group_by}) && (counts_texts || has_plain_aggregates(shape));
}

bool count_under_two_negations(const AggregateQuery& query) {
  return only_counts_rows(query.shape) && recognise(query, is_not_between_and_not_like);
}

bool text_filter_without_index(const AggregateQuery& query) {
  if (!is_filtered_total(query.shape) || !has_plain_aggregates(query.shape)) return false;
  if (recognise(query, string_equality_predicate)) return !has_index(query);
  const std::optional<int> prefixed = recognise(query, prefix_like_predicate);
  return prefixed && !has_index(query) && KeyCoder::make(query.table, {*prefixed}, kMostCodedValues, context_of(query));
}

bool text_equality_with_index(const AggregateQuery& query) {
  return aggregates_under_text_equality(query) && has_index(query);
}

bool aggregates_under_ranges(const AggregateQuery& query) {
  return is_filtered_total(query.shape) && has_plain_aggregates(query.shape) &&
         !recognise(query, range_conjunction_list).empty();
}

bool count_under_in_subquery(const AggregateQuery& query) {
  const auto* in = where_as<sql::InSubquery>(query);
  const std::optional<int> tested = in && !in->negated ? table_column(in->column, query.shape.schema) : std::nullopt;
  return only_counts_rows(query.shape) && tested && query.shape.is_text(*tested) &&
         !query.call.query.subqueries.empty();
}

bool count_under_text_function(const AggregateQuery& query) {
  const std::optional<int> tested =
      only_counts_rows(query.shape) ? recognise(query, text_function_predicate) : std::nullopt;
  return tested && is_coded(query, *tested);
}

bool count_under_exists(const AggregateQuery& query) {
  return only_counts_rows(query.shape) && where_as<sql::ExistsSubquery>(query);
}

bool aggregates_under_text_equality(const AggregateQuery& query) {
  return is_filtered_total(query.shape) && recognise(query, string_equality_predicate);
}

bool one_range_by_text(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  const std::optional<int> tested = recognise(query, simple_column_predicate);
  const Columns values = shape.columns({sum, average});
  return tested && shape.has_text_key() && shape.has_aggregate && shape.lacks({distinct, having}) &&
         shape.has_only({key, count_star, sum, average}) && values.size() <= 1 && sorts_by_items(query) &&
         is_coded(query, shape.keys[0].column) && lack_nulls(query, {*tested}) && lack_nulls(query, values);
}

bool fused_filter_by_text(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  const auto of_values = {count, sum, average, minimum, maximum};
  if (!shape.has_text_key() || !shape.has_aggregate || shape.lacks({where}) || !shape.lacks({distinct})) return false;
  const auto lanes = fused_predicate_lanes(*shape.statement.where_clause, shape.keys[0].column, shape.schema);
  const Columns values = shape.columns(of_values);
  return lanes && shape.count(of_values) <= 1 && with_values_of_having(shape, values) == values &&
         shape.has_only({key, count_star, count, sum, average, minimum, maximum}) && are_numbers(shape, values) &&
         sorts_by_items(query) && is_coded(query, shape.keys[0].column) && lack_nulls(query, *lanes) &&
         lack_nulls(query, values);
}

bool constant_text_filter(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  const std::optional<int> tested = recognise(query, string_equality_predicate);
  return tested && shape.has_aggregate && !shape.keys.empty() && shape.lacks({having, order_by, limit, offset}) &&
         holds_for_every_row(query, *tested);
}

bool constant_text_filter_and_text_aggregates(const AggregateQuery& query) {
  return constant_text_filter(query) && has_text_aggregates_by_text(query);
}

bool groups_under_text_equality(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  return recognise(query, string_equality_predicate) && shape.has_aggregate && !shape.keys.empty() &&
         shape.lacks({having, order_by, limit, offset}) && shape.count({count_distinct}) == 0;
}

bool top_groups_under_text_equality(const AggregateQuery& query) {
  return asks_for_top_groups(query.shape) && query.shape.count({average}) == 0 &&
         recognise(query, string_equality_predicate);
}

bool top_groups_under_between(const AggregateQuery& query) {
  return asks_for_top_groups(query.shape) && recognise(query, between_range_predicate);
}

bool scan_then_group(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  auto is_plain = [](const AggregateShape::Key& key) { return key.form == KeyForm::column; };
  return !shape.keys.empty() && std::ranges::all_of(shape.keys, is_plain) && shape.lacks({distinct}) &&
         query.call.query.windows.empty() && recognise(query, is_scan_predicate);
}

bool batched_scan(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  const std::optional<Columns> values = with_values_of_having(shape, shape.columns({sum, average, minimum, maximum}));
  return shape.keys.size() <= 2 && shape.has_only({key, count_star, sum, average, minimum, maximum}) && values &&
         values->size() <= 1 && are_numbers(shape, *values) && scan_then_group(query);
}

bool by_substring(const AggregateQuery& query) {
  return query.shape.aggregates_by_substring() && lack_nulls(query, {query.shape.keys[0].column});
}

bool ratios_by_coded_key(const AggregateQuery& query) {
  return query.shape.averages_ratios_by_key() && has_coded_keys(query);
}

bool by_integer(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  return shape.aggregates_by_number() && are_numbers(shape, shape.columns({minimum, maximum})) &&
         query.table.live_rows > 0 && integer_key_range(query.table, shape.keys[0].column, context_of(query)) &&
         lack_nulls(query, {shape.keys[0].column});
}

bool text_aggregates_by_text(const AggregateQuery& query) {
  return query.shape.lacks({where}) && has_text_aggregates_by_text(query);
}

bool range_counters_by_text(const AggregateQuery& query) {
  return query.shape.counts_ranges_by_text() && has_coded_keys(query);
}

bool by_coded_keys(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  const bool has_sums_by_text = shape.has_text_key() && shape.has_only({key, count_star, count, sum, average});
  const bool has_two_keys =
      shape.keys.size() == 2 && shape.has_only({key, count_star, count, sum, average, minimum, maximum});
  const Columns extremes = shape.columns({minimum, maximum});
  return (has_sums_by_text || has_two_keys) && shape.has_aggregate && shape.lacks({where}) &&
         are_numbers(shape, extremes) && has_coded_keys(query) &&
         (extremes.empty() || lack_nulls(query, shape.columns({count, sum, average, minimum, maximum})));
}

bool range_count_by_text(const AggregateQuery& query) {
  const AggregateShape& shape = query.shape;
  return shape.has_text_key() && shape.lacks({distinct, where, having}) && shape.has_only({key, range_count}) &&
         shape.count({range_count}) == 1 && sorts_by_items(query) && has_coded_keys(query) &&
         lack_nulls(query, shape.columns({range_count}));
}

}  // namespace quorvane
