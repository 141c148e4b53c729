#include "query/executor/select/fast_paths/join_paths.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "query/ast/select.h"
#include "query/binder/predicate_shapes.h"
#include "query/executor/select/join_pipeline.h"
#include "query/operators/key_index.h"
#include "storage/scan/read.h"

namespace quorvane {
namespace {

constexpr int64_t kMostCountedKeys = 1024;

/// A written join of exactly two stored tables.
struct TablePair {
  const BoundSelect& query;
  const sql::SelectStatement& statement;
  sql::JoinType type;

  const Snapshot& table(size_t side) const { return *std::get<StoredTable>(query.sources[side].rows).snapshot; }

  /// Returns the table's column if the slot is one.
  std::optional<int> column(size_t side, Slot slot) const {
    const Slots& slots = query.sources[side].columns;
    return slots.front() <= slot && slot <= slots.back() ? std::optional(slot - slots.front() + kIdColumn)
                                                         : std::nullopt;
  }

  /// Returns the key of one side if ON is just an equality between a column of each.
  std::optional<Slot> key(size_t side, const SlotTable& slots) const {
    const Conditions& on = query.sources[1].join.on;
    const auto operands = on.size() == 1 ? SourceMap(query.sources, slots).key_operands(*on[0], 1) : std::nullopt;
    if (!operands) return std::nullopt;
    const auto left = operands->first->column(), right = operands->second->column();
    return left && right && column(0, *left) && column(1, *right) ? (side == 0 ? left : right) : std::nullopt;
  }
};

std::optional<TablePair> table_pair(const BoundSelect& query) {
  auto is_stored = [](const BoundSource& source) { return std::holds_alternative<StoredTable>(source.rows); };
  if (query.sources.size() != 2 || !query.statement || query.statement->distinct || query.statement->having ||
      !query.subqueries.empty() || !std::ranges::all_of(query.sources, is_stored))
    return std::nullopt;
  return TablePair{query, *query.statement, query.statement->joins.front().join_type};
}

bool is_plain_column(const sql::SelectColumn& item) { return item.is<sql::Column>() || item.is<sql::ColumnAlias>(); }

/// Recognises an inner join by one pair of columns that has no WHERE, one group key, and only that key and plain
/// aggregates as items.
std::optional<TablePair> grouped_table_pair(const SelectCall& call) {
  const auto pair = table_pair(call.query);
  if (!pair || pair->type != sql::JoinType::Inner || pair->statement.where_clause || !call.query.grouping ||
      call.query.grouping->keys.size() != 1 || !pair->key(0, call.execution.run_state().slots))
    return std::nullopt;
  const auto& items = pair->statement.columns;
  auto is_plain = [](const sql::SelectColumn& item) {
    return is_plain_column(item) || (item.is<sql::Aggregate>() && !item.as<sql::Aggregate>()->distinct);
  };
  auto is_other_column = [](const BoundAggregate& aggregate) { return aggregate.call.kind == AggregateKind::first; };
  const bool applies = std::ranges::all_of(items, is_plain) && !std::ranges::all_of(items, is_plain_column) &&
                       std::ranges::none_of(call.query.grouping->aggregates, is_other_column);
  return applies ? pair : std::nullopt;
}

/// Runs the query, with its first table aggregated before the join. The path keeps its name if that has happened and
/// the second table has no key twice, and between `fewest` and `most` of them.
Relation run_aggregating_early(const SelectCall& call, int64_t fewest, int64_t most) {
  Execution& execution = call.execution;
  execution.begin(call.query);
  JoinPipeline pipeline(execution, call.query);
  Relation groups = pipeline.join_and_group(SlotsRead(call.query, call.wanted).after_grouping, true);

  auto has_fitting_keys = [&] {
    const TablePair pair = *table_pair(call.query);
    const int column = *pair.column(1, *pair.key(1, execution.run_state().slots));
    const BatchPtr keys = read(pair.table(1), {{column}}, execution.context());
    const int64_t count = keys->num_rows() - keys->column(0)->null_count();
    return fewest <= count && count <= most && KeyIndex(keys, std::array{0}, execution.context()).is_unique();
  };
  if (execution.context().stage.is_recorded && !(pipeline.has_aggregated_early() && has_fitting_keys()))
    call.stage = kHashJoinStage;
  return execution.finish_groups(call.query, std::move(groups), call.wanted);
}

[[gnu::noinline]] Relation run_grouped_join(const SelectCall& call) {
  Execution& execution = call.execution;
  execution.begin(call.query);
  const Slots later = SlotsRead(call.query, call.wanted).after_grouping;
  Relation groups = std::make_unique<JoinPipeline>(execution, call.query)->join_and_group(later, false);
  return execution.finish_groups(call.query, std::move(groups), call.wanted);
}

}  // namespace

bool joins(const SelectCall& call) { return call.query.sources.size() > 1; }

std::optional<Relation> run_hash_join(const SelectCall& call) {
  return call.query.grouping ? run_grouped_join(call) : call.execution.generic_pipeline(call.query, call.wanted);
}

bool counts_join(const SelectCall& call) {
  const auto pair = table_pair(call.query);
  if (!pair || pair->statement.columns.size() != 1 || !pair->statement.columns[0].is<sql::Aggregate>()) return false;
  const sql::SelectStatement& statement = pair->statement;
  const Grouping& grouping = *call.query.grouping;
  return grouping.keys.empty() && grouping.aggregates.front().call.kind == AggregateKind::count_rows &&
         statement.order_by.empty() && !statement.limit && !statement.offset && pair->type != sql::JoinType::Full &&
         (pair->type != sql::JoinType::Cross || statement.where_clause);
}

std::optional<Relation> try_join_count_fast_path(const SelectCall& call) {
  Execution& execution = call.execution;
  execution.begin(call.query);
  JoinPipeline pipeline(execution, call.query);
  Relation count = pipeline.join_and_group(call.wanted, false);
  const size_t written_keys = table_pair(call.query)->type == sql::JoinType::Cross ? 0 : 1;
  if (pipeline.counted_by_keys() != written_keys) call.stage = kHashJoinStage;
  return count;
}

bool groups_by_dimension(const SelectCall& call) {
  const auto pair = grouped_table_pair(call);
  if (!pair) return false;
  const SlotTable& slots = call.execution.run_state().slots;
  const Slot group_key = call.query.grouping->keys.front(), fact_key = *pair->key(0, slots);
  auto kind = [&](Slot slot) { return kind_of(*slots[slot].type); };
  const int fact_column = *pair->column(0, fact_key);
  return pair->column(1, group_key) && kind(group_key) == Kind::text && kind(fact_key) == Kind::integer &&
         kind(*pair->key(1, slots)) == Kind::integer && is_clean(pair->table(0)) &&
         (fact_column == kIdColumn || pair->table(0).count_nulls(fact_column) == 0);
}

std::optional<Relation> try_join_preaggregated_dimension(const SelectCall& call) {
  return run_aggregating_early(call, 0, INT64_MAX);
}

bool counts_by_join_key(const SelectCall& call) {
  const auto pair = grouped_table_pair(call);
  if (!pair) return false;
  const SlotTable& slots = call.execution.run_state().slots;
  const Slot key = call.query.grouping->keys.front();
  auto counts = [&](const BoundAggregate& aggregate) {
    return aggregate.call.kind == AggregateKind::count_rows ||
           (aggregate.call.kind == AggregateKind::count && aggregate.call.column == key);
  };
  auto is_plain_key = [](const sql::OrderByClause& order) {
    return order.expr && order.expr->is<sql::Column>() && !order.nulls_first;
  };
  return key == pair->key(0, slots) && kind_of(*slots[key].type) == Kind::text &&
         std::ranges::any_of(pair->statement.columns, is_plain_column) &&
         std::ranges::all_of(call.query.grouping->aggregates, counts) &&
         std::ranges::all_of(pair->statement.order_by, is_plain_key);
}

std::optional<Relation> try_join_groupby_count_pushdown(const SelectCall& call) {
  return run_aggregating_early(call, 1, kMostCountedKeys);
}

bool is_bounded_full_outer_join(const SelectCall& call) {
  const auto pair = table_pair(call.query);
  if (!pair || pair->type != sql::JoinType::Full) return false;
  const sql::SelectStatement& statement = pair->statement;
  const SlotTable& slots = call.execution.run_state().slots;
  if (!statement.limit || statement.offset || !statement.order_by.empty() || !statement.where_clause ||
      call.query.grouping || !std::ranges::all_of(statement.columns, is_plain_column) || !pair->key(0, slots))
    return false;

  std::vector<const sql::SqlExpr*> written{statement.where_clause.get()};
  if (auto* chain = written[0]->as<sql::BinaryOp>(); chain && chain->precedence() == sql::Precedence::And) {
    written = {chain->first.get()};
    for (const sql::Operation& next : chain->rest) written.push_back(next.operand.get());
  }
  auto is_range = [&](const sql::SqlExpr* test) { return !!simple_column_predicate(*test, *pair->table(0).schema); };
  const auto range = std::ranges::find_if(written, is_range);
  if (range == written.end()) return false;

  // BETWEEN is bound as two conditions. All others must be on the second table.
  const SourceMap map(call.query.sources, slots);
  auto count_on = [&](size_t side) {
    return std::ranges::count(call.query.where, SourceSet{side},
                              [&](const BoundPtr& test) { return map.sources_read(*test); });
  };
  const int on_first = (*range)->is<sql::Between>() ? 2 : 1;
  return count_on(0) == on_first && on_first + count_on(1) == std::ssize(call.query.where);
}

}  // namespace quorvane
