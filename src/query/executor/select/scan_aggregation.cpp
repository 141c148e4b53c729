#include "query/executor/select/scan_aggregation.h"

#include <arrow/array.h>

#include <algorithm>
#include <atomic>
#include <numeric>

#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/concatenate.h"
#include "data/take_rows.h"
#include "data/text_column.h"
#include "query/executor/select/fast_paths/fast_paths.h"
#include "query/expressions/branches.h"
#include "query/expressions/evaluate.h"
#include "query/operators/aggregate/aggregate_states.h"
#include "query/operators/aggregate/grouping.h"
#include "query/operators/columns.h"
#include "storage/aggregate/fused_pass.h"
#include "storage/aggregate/group_filter.h"
#include "storage/aggregate/totals.h"

namespace quorvane {
namespace {

std::atomic<uint64_t> run_counts[4];

void count_run(ScanRunner runner) { run_counts[static_cast<size_t>(runner)].fetch_add(1, std::memory_order_relaxed); }

/// Tells whether a ValueBlock can hold values of the type.
bool fits_value_block(const arrow::DataType& type) {
  using arrow::Type;
  const auto id = type.id();
  return id == Type::INT64 || id == Type::DOUBLE || id == Type::DATE32 || id == Type::TIMESTAMP || id == Type::BOOL;
}

template <class T>
T only_value(const arrow::Array& array) {
  return *array.data()->GetValues<T>(1);
}

bool is_zero(const arrow::Array& constant) {
  const bool is_number = constant.type_id() == arrow::Type::INT64 || constant.type_id() == arrow::Type::DOUBLE;
  return is_number && constant.IsValid(0) && only_value<uint64_t>(constant) == 0;
}

/// Says what the slots of a table scan are in the terms of the storage layer.
class ScanSlots {
 public:
  ScanSlots(Relation& rows, RunState& run) : rows_(rows), scan_(*rows.table_scan()), run_(run) {}

  std::optional<int> column(Slot slot) const {
    return rows_.has(slot) ? std::optional(scan_.columns[rows_.position(slot)]) : std::nullopt;
  }

  std::optional<GroupKey> key(Slot slot) const {
    if (const auto stored = column(slot)) return GroupKey{*stored};
    const SlotDefinition& definition = run_.slots[slot];
    if (!definition.expression) return std::nullopt;
    return definition.function_name.empty() ? buckets(*definition.expression) : function_of_column(definition);
  }

  std::optional<std::vector<GroupKey>> keys(const Slots& slots) const {
    std::vector<GroupKey> all;
    for (Slot slot : slots) {
      std::optional<GroupKey> next = key(slot);
      if (!next) return std::nullopt;
      all.push_back(std::move(*next));
    }
    return all;
  }

  /// Returns the spec, without its needs, of a column, of a constant, or of either under a CASE that a scan can test.
  std::optional<AggregateSpec> direct_input(Slot slot) const {
    if (const auto stored = column(slot)) return AggregateSpec{StoredColumn{*stored}};
    const BoundPtr& expression = run_.slots[slot].expression;
    const std::optional<CaseBranches> branches = expression ? case_branches(*expression) : std::nullopt;
    if (!branches || branches->conditions.size() != 1) return std::nullopt;

    const ArrayPtr otherwise = branches->otherwise->constant();
    std::optional<Filter> condition = rows_.as_filter(branches->conditions[0]);
    const std::optional<BlockSource> source = source_of(*branches->results[0]);
    if (!otherwise || !(otherwise->IsNull(0) || is_zero(*otherwise)) || !condition || !source) return std::nullopt;
    return AggregateSpec{
        .input = *source, .condition = std::move(condition), .is_zero_otherwise = otherwise->IsValid(0)};
  }

  /// Returns a function that computes the slots and, once each, the slots between them and the table's columns.
  /// Returns null if one of those is more than an expression over a row.
  ComputeColumns computing(const Slots& wanted) const {
    auto is_stored = [&](Slot slot) { return rows_.has(slot); };
    Slots slots = run_.slots.reach(wanted, is_stored);
    const auto computed = std::ranges::stable_partition(slots, is_stored);
    auto is_plain_expression = [&](Slot slot) {
      const SlotDefinition& definition = run_.slots[slot];
      return definition.expression && !definition.expression->needs_all_rows() && !definition.json_member;
    };
    if (!std::ranges::all_of(computed, is_plain_expression)) return nullptr;

    std::vector<int> columns;
    for (auto slot = slots.begin(); slot != computed.begin(); ++slot) columns.push_back(*column(*slot));
    return [=, &run = run_](SegmentReader& reader, const RowSelection& rows) {
      std::vector<ArrayPtr> arrays;
      for (int stored : columns) arrays.push_back(reader.values(stored, rows));
      const SlotScope scope(slots, arrays);
      while (arrays.size() < slots.size())
        arrays.push_back(evaluate(*run.slots[slots[arrays.size()]].expression, scope, {0, rows.count}, run.context));
      std::vector<ArrayPtr> results;
      for (Slot slot : wanted) results.push_back(without_dictionary(scope.values(slot, {0, rows.count})));
      return results;
    };
  }

 private:
  std::optional<BlockSource> source_of(const BoundExpr& value) const {
    if (const auto slot = value.column(); slot && column(*slot)) return StoredColumn{*column(*slot)};
    const ArrayPtr constant = value.constant();
    if (!constant || constant->IsNull(0)) return std::nullopt;
    if (constant->type_id() == arrow::Type::INT64) return only_value<int64_t>(*constant);
    if (constant->type_id() == arrow::Type::DOUBLE) return only_value<double>(*constant);
    return std::nullopt;
  }

  std::optional<GroupKey> function_of_column(const SlotDefinition& definition) const {
    const Slot input = definition.inputs.front();
    if (!column(input) || !run_.slots[input].type->Equals(definition.type)) return std::nullopt;
    auto apply = [input, expression = definition.expression, &context = run_.context](const ArrayPtr& values) {
      return evaluate(*expression, BatchScope({values}, input), {0, values->length()}, context);
    };
    return GroupKey{*column(input), ValueFunction{definition.function_name, std::move(apply)}};
  }

  std::optional<GroupKey> buckets(const BoundExpr& expression) const {
    std::optional<CaseBranches> branches = case_branches(expression);
    if (!branches || !(expression.kind() == Kind::text || fits_value_block(*expression.type()))) return std::nullopt;
    CaseBuckets buckets;
    for (const BoundPtr& condition : branches->conditions) {
      std::optional<Filter> filter = rows_.as_filter(condition);
      if (!filter) return std::nullopt;
      buckets.conditions.push_back(std::move(*filter));
    }
    branches->results.push_back(branches->otherwise);
    std::vector<ArrayPtr> labels;
    for (const BoundPtr& result : branches->results)
      if (!labels.emplace_back(result->constant())) return std::nullopt;
    buckets.labels = concatenate(expression.type(), labels, run_.context);
    if (buckets.labels->null_count() == buckets.labels->length()) return std::nullopt;
    return GroupKey{.transform = std::move(buckets)};
  }

  const Relation& rows_;
  const TableScan& scan_;
  RunState& run_;
};

/// Converts keys from the types in which the runners return them to those of their slots.
std::vector<ArrayPtr> typed_keys(std::vector<ArrayPtr> keys, const Slots& slots, const SlotTable& table) {
  for (size_t i = 0; i < keys.size(); ++i) keys[i] = narrowed(keys[i], table[slots[i]].type);
  return keys;
}

std::optional<Relation> distinct_of_scans(std::span<Relation> parts, std::span<const GroupKey> keys, const Slots& slots,
                                          uint64_t enough, RunState& run) {
  std::vector<Scan> scans;
  for (Relation& part : parts) scans.push_back(part.table_scan()->start(run.context));
  std::optional<std::vector<ArrayPtr>> columns = distinct_keys(scans, keys, enough);
  if (!columns) return std::nullopt;
  count_run(ScanRunner::bitsets);
  const int64_t count = columns->front()->length();
  return Relation(run, slots, typed_keys(std::move(*columns), slots, run.slots), count);
}

class ScanAggregation {
 public:
  ScanAggregation(Relation& rows, RunState& run) : slots_(rows, run), scan_(*rows.table_scan()), run_(run) {}

  /// Builds the query, and returns whether the fused pass can compute all of it.
  bool plan(const Slots& keys, std::span<const BoundAggregate> aggregates) {
    std::optional<std::vector<GroupKey>> group_keys = slots_.keys(keys);
    if (!group_keys) return false;
    query_.keys = std::move(*group_keys);
    for (const BoundAggregate& aggregate : aggregates) {
      const std::optional<size_t> place =
          uses_bitsets(aggregate.call) ? add_distinct(aggregate.call) : add_spec(aggregate.call);
      if (!place) return false;
      places_.push_back(*place);
    }
    if (!keys.empty()) share_decoded_columns();
    return computed_.empty() || (query_.compute = slots_.computing(computed_));
  }

  std::optional<FusedGroups> run() {
    if (const auto columns = whole_columns()) return from_totals(*columns);
    const bool has_text_key =
        !query_.keys.empty() && std::holds_alternative<PlainValue>(query_.keys[0].transform) &&
        type_of_column(*scan_.snapshot->schema, query_.keys[0].column)->id() == arrow::Type::STRING;
    // The residual predicate may fail, so it must see only rows that have passed the whole filter.
    TableScan scan = scan_;
    if (has_text_key && scan.rest.empty())
      query_.group_filter = extract_group_filter(scan.filter, query_.keys[0].column);

    std::optional<FusedGroups> groups = fused_filter_group_aggregate(scan.start(run_.context), query_);
    if (groups) count_run(query_.distinct.empty() ? ScanRunner::fused_pass : ScanRunner::bitsets);
    if (groups && query_.group_filter) count_run(ScanRunner::per_group_filter);
    return groups;
  }

  /// Returns the column of the aggregate at this position, and charges for the values that it has kept.
  ArrayPtr finish(const FusedGroups& groups, size_t position, const Aggregate& call) const {
    if (!uses_bitsets(call))
      return make_states(call, input_type(call))->finish_tallies(groups.tallies[places_[position]]);
    const DistinctBitsets& values = groups.distinct[places_[position]];
    if (call.kind != AggregateKind::count_distinct)
      return values.extreme_texts(groups.slots, call.kind == AggregateKind::maximum);
    FixedWriter<int64_t> counts(arrow::int64(), groups.slots.size());
    parallel_for_rows(run_.context, groups.slots.size() * values.coder().size() / 64, groups.slots.size(),
                      [&](size_t i) { counts[i] = values.count(groups.slots[i]); });
    run_.charge.add(std::reduce(counts.data(), counts.data() + groups.slots.size()) * kBytesPerKeptValue);
    return counts.finish();
  }

 private:
  static constexpr Slot kNoInput = -1;

  TypePtr input_type(const Aggregate& call) const {
    return call.kind == AggregateKind::count_rows ? nullptr : run_.slots[call.column].type;
  }

  bool uses_bitsets(const Aggregate& call) const {
    const bool is_extreme = call.kind == AggregateKind::minimum || call.kind == AggregateKind::maximum;
    return call.kind == AggregateKind::count_distinct || (is_extreme && is_text(*input_type(call)));
  }

  std::optional<size_t> add_distinct(const Aggregate& call) {
    const size_t place = std::ranges::find(distinct_inputs_, call.column) - distinct_inputs_.begin();
    if (place < distinct_inputs_.size()) return place;
    std::optional<GroupKey> key = slots_.key(call.column);
    if (!key) return std::nullopt;
    distinct_inputs_.push_back(call.column);
    query_.distinct.push_back(std::move(*key));
    return place;
  }

  /// All aggregates of one input share its spec.
  std::optional<size_t> add_spec(const Aggregate& call) {
    const AggregateDefinition& definition = definition_of(call.kind);
    const TypePtr type = input_type(call);
    const bool needs_sum = definition.reads == StateInput::numbers;
    const bool needs_extremes = definition.reads == StateInput::ordered;
    if (!definition.follows_from_tally || (needs_sum && !arrow::is_numeric(type->id()))) return std::nullopt;
    if (type && !fits_value_block(*type) && (needs_sum || needs_extremes || !is_text(*type))) return std::nullopt;

    const Slot input = type ? call.column : kNoInput;
    const size_t place = std::ranges::find(spec_inputs_, input) - spec_inputs_.begin();
    if (place == spec_inputs_.size()) {
      spec_inputs_.push_back(input);
      query_.aggregates.push_back(type ? spec_of(input) : AggregateSpec{});
    }
    TallyNeeds& needs = query_.aggregates[place].needs;
    needs.is_float = type && type->id() == arrow::Type::DOUBLE;
    needs.sum |= needs_sum;
    needs.extremes |= needs_extremes;
    return place;
  }

  AggregateSpec spec_of(Slot input) {
    if (std::optional<AggregateSpec> direct = slots_.direct_input(input)) return std::move(*direct);
    computed_.push_back(input);
    return {ComputedColumn{computed_.size() - 1}};
  }

  /// A column that is decoded for expressions anyway need not be read again for aggregates of its own.
  void share_decoded_columns() {
    const Slots decoded = run_.slots.reach(computed_, [&](Slot slot) { return slots_.column(slot).has_value(); });
    for (size_t i = 0; i < spec_inputs_.size(); ++i) {
      const Slot input = spec_inputs_[i];
      const bool is_decoded = std::ranges::binary_search(decoded, input) && slots_.column(input);
      if (!is_decoded || !query_.aggregates[i].needs.reads_values()) continue;
      query_.aggregates[i].input = ComputedColumn{computed_.size()};
      computed_.push_back(input);
    }
  }

  /// Returns the column of each spec but COUNT(*), if the query needs nothing but totals of a clean table.
  std::optional<std::vector<int>> whole_columns() const {
    if (!query_.keys.empty() || !query_.distinct.empty() || !scan_.passes_every_row()) return std::nullopt;
    std::vector<int> columns;
    for (size_t i = 0; i < spec_inputs_.size(); ++i) {
      if (spec_inputs_[i] == kNoInput) continue;
      const std::optional<int> column = slots_.column(spec_inputs_[i]);
      if (!column || !has_totals(*scan_.snapshot->schema, *column)) return std::nullopt;
      columns.push_back(*column);
    }
    return is_clean(*scan_.snapshot) ? std::optional(columns) : std::nullopt;
  }

  FusedGroups from_totals(std::span<const int> columns) const {
    const std::vector<Tally> tallies = mmap_whole_column_aggregates(*scan_.snapshot, columns, run_.context);
    const Tally rows{.count = static_cast<int64_t>(scan_.snapshot->live_rows)};
    FusedGroups groups{.slots = {0}};
    for (auto next = tallies.begin(); Slot input : spec_inputs_)
      groups.tallies.push_back({input == kNoInput ? rows : *next++});
    count_run(ScanRunner::totals);
    return groups;
  }

  const ScanSlots slots_;
  const TableScan& scan_;
  RunState& run_;
  FusedQuery query_;
  Slots spec_inputs_, distinct_inputs_, computed_;
  std::vector<size_t> places_;  // For each aggregate, its position among the specs or the distinct keys.
};

}  // namespace

std::optional<Relation> group_scan(Relation& rows, const Slots& keys, std::span<const BoundAggregate> aggregates,
                                   RunState& run) {
  if (!rows.table_scan()) return std::nullopt;
  ScanAggregation aggregation(rows, run);
  const std::optional<FusedGroups> groups = aggregation.plan(keys, aggregates) ? aggregation.run() : std::nullopt;
  if (!groups) return std::nullopt;

  Slots slots = keys;
  std::vector<ArrayPtr> columns = typed_keys(groups->keys, keys, run.slots);
  uint64_t bytes = groups->slots.size() * kBytesPerGroup;
  for (const ArrayPtr& key : columns) bytes += text_bytes(*key);
  run.charge.add(bytes);
  for (size_t i = 0; i < aggregates.size(); ++i) {
    slots.push_back(aggregates[i].result);
    columns.push_back(aggregation.finish(*groups, i, aggregates[i].call));
  }
  return Relation(run, std::move(slots), std::move(columns), groups->slots.size());
}

std::optional<Relation> distinct_scan(Relation& rows, const Slots& keys, uint64_t enough, RunState& run) {
  const auto group_keys = rows.table_scan() ? ScanSlots(rows, run).keys(keys) : std::nullopt;
  return group_keys ? distinct_of_scans({&rows, 1}, *group_keys, keys, enough, run) : std::nullopt;
}

std::optional<Relation> union_of_scans(std::span<Relation> parts, RunState& run) {
  const TableScan* first = parts.front().table_scan();
  auto is_like_first = [&](Relation& part) {
    const TableScan* scan = part.table_scan();
    return scan && scan->snapshot == first->snapshot && scan->columns == first->columns;
  };
  if (!first || !std::ranges::all_of(parts, is_like_first)) return std::nullopt;
  std::vector<GroupKey> keys;
  for (int column : first->columns) keys.push_back({column});
  return distinct_of_scans(parts, keys, parts.front().slots(), kNoLimit, run);
}

uint64_t times_run(ScanRunner runner) { return run_counts[static_cast<size_t>(runner)]; }

}  // namespace quorvane
