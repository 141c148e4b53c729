#include "query/planner/access_plan.h"

#include <algorithm>
#include <cmath>

#include "base/strings.h"
#include "query/ast/forms.h"
#include "query/planner/plan_feedback.h"
#include "query/planner/selectivity.h"
#include "storage/index/index_candidates.h"
#include "storage/statistics/statistics.h"

namespace quorvane {
namespace {

using RouteKind = QueryRoute::Kind;

constexpr double kRowsWithoutStatistics = 10'000;
constexpr double kIndexStartupCost = index_read_cost(0);
constexpr double kIntersectionCostPerRow = 0.05;
constexpr double kUnionCostPerRow = 0.15;
constexpr size_t kFullWidth = 8;  // This many select items cost as much as a star.

ScanHint range_predicate_row_count(const Table& table, const Snapshot& snapshot, const sql::SqlExpr* where) {
  ScanHint hint{.is_file_only = !table.database()->in_memory() && !snapshot.has_memtable_rows};
  auto* between = where ? where->as<sql::Between>() : nullptr;
  if (!between || between->negated) return hint;
  const auto *low = between->low->as<sql::Literal>(), *high = between->high->as<sql::Literal>();
  const auto column = snapshot.schema->column_index_by_name(between->column.column);
  if (!column || !low || !high || !low->value.is_number() || !high->value.is_number()) return hint;
  const auto estimate = zone_map_range_estimate(snapshot, *column, low->value.to_double(), high->value.to_double());
  if (estimate.has_zones) hint.zone_map = estimate;
  return hint;
}

std::optional<int64_t> literal_as_row_id(const Value& value) {
  const bool is_whole = value.is_integer() || value.kind() == ValueKind::date || value.kind() == ValueKind::timestamp;
  return is_whole && !(value.is_unsigned() && value.as_int64() < 0) ? std::optional(value.as_int64()) : std::nullopt;
}

/// Returns the route of a statement for which there is nothing to choose.
std::optional<QueryRoute> fixed_route(const sql::SelectStatement& statement) {
  if (!statement.group_by.empty() || std::ranges::any_of(statement.columns, &sql::SelectColumn::is<sql::Aggregate>))
    return QueryRoute{RouteKind::aggregation};
  if (!statement.joins.empty()) return QueryRoute{RouteKind::full_scan};
  const auto test = statement.where_clause ? sql::as_literal_comparison(*statement.where_clause) : std::nullopt;
  if (!test || test->column != kIdColumnName || test->op != sql::BinaryOperator::Eq || test->is_mirrored)
    return std::nullopt;
  const auto id = literal_as_row_id(test->literal);
  return id ? std::optional(QueryRoute{.kind = RouteKind::primary_key, .id_value = *id}) : std::nullopt;
}

/// How far a condition fixes the columns of an index, from the first on. Better matches compare greater.
struct CompositeMatch {
  size_t equal_columns = 0;
  bool ends_in_range = false;

  auto operator<=>(const CompositeMatch&) const = default;
};

class AccessPlanner {
 public:
  AccessPlanner(const sql::SelectStatement& statement, const PlanInputs& inputs)
      : statement_(statement), inputs_(inputs) {
    if (inputs.stats) table_rows_ = std::max<uint64_t>(inputs.stats->row_count, 1);
    if (!statement.where_clause) return;
    summarize_predicate(*statement.where_clause, summary_);
    selectivity_ = inputs.stats ? estimate_selectivity(*statement.where_clause, *inputs.stats) : summary_.selectivity;
  }

  AccessPlan plan() && {
    add_scan();
    if (summary_.has_or) {
      add_index_union();
    } else {
      add_single_column_lookups();
      add_composite_lookup();
    }
    for (PlanCandidate& candidate : candidates_) {
      weigh_select_list(candidate);
      weigh_order_and_limit(candidate);
    }
    const bool feedback_applied = inputs_.feedback && apply_feedback(*inputs_.feedback);
    PlanCandidate cheapest = *std::ranges::min_element(candidates_, {}, &PlanCandidate::cost);
    return {std::move(cheapest), std::move(candidates_), feedback_applied};
  }

 private:
  double matching_rows() const { return table_rows_ * selectivity_; }

  bool has_index(std::string_view column, IndexLookupType type) const {
    return std::ranges::any_of(inputs_.indexes, [&](const IndexDefinition& index) {
      const bool serves = type == IndexLookupType::equality || index.kind == IndexKind::btree;
      return serves && index.columns.size() == 1 && index.columns.front() == column;
    });
  }

  void add_scan() {
    const bool has_where = !!statement_.where_clause;
    const bool is_filtered = has_where && (selectivity_ < 0.1 || statement_.limit || inputs_.hint.is_file_only);
    PlanCandidate scan{has_where ? "sequential-filtered-scan" : "sequential-scan",
                       {is_filtered ? RouteKind::filtered_scan : RouteKind::full_scan},
                       table_rows_,
                       matching_rows()};
    if (const auto& zones = inputs_.hint.zone_map) {
      scan.name = concat("zone-map-scan(", zones->candidate_segments, '/', zones->segments, ')');
      scan.cost = std::min<double>(zones->candidate_rows, table_rows_);
    }
    candidates_.push_back(std::move(scan));
  }

  void add_lookup(std::string name, std::string_view column, IndexLookupType type, double rows,
                  double merge_cost_per_row = 0) {
    candidates_.push_back({std::move(name),
                           {RouteKind::index_lookup, std::string(column), type},
                           index_read_cost(rows) + rows * merge_cost_per_row,
                           rows});
  }

  void add_single_column_lookups() {
    const size_t earlier = candidates_.size();
    for (std::string_view column : summary_.equality_columns) {
      if (!has_index(column, IndexLookupType::equality)) continue;
      const auto distinct = distinct_count(inputs_.stats.get(), column);
      add_lookup(concat("index-scan(", column, ')'), column, IndexLookupType::equality,
                 distinct ? table_rows_ * (1 / *distinct) : matching_rows());
    }
    for (std::string_view column : summary_.range_columns)
      if (has_index(column, IndexLookupType::range))
        add_lookup(concat("index-range-scan(", column, ')'), column, IndexLookupType::range, matching_rows());
    if (candidates_.size() - earlier > 1)
      add_lookup("index-intersection", summary_.equality_columns.empty() ? "" : summary_.equality_columns.front(),
                 IndexLookupType::intersection, matching_rows(), kIntersectionCostPerRow);
  }

  std::optional<CompositeMatch> match_composite_index(const IndexDefinition& index) const {
    const auto next = std::ranges::find_if(index.columns, [&](const std::string& column) {
      return !std::ranges::count(summary_.equality_columns, column);
    });
    const size_t equal_columns = next - index.columns.begin();
    if (next == index.columns.end()) return CompositeMatch{equal_columns};
    if (equal_columns == 0 || index.kind == IndexKind::hash) return std::nullopt;
    return CompositeMatch{equal_columns, std::ranges::count(summary_.range_columns, *next) > 0};
  }

  void add_composite_lookup() {
    std::optional<CompositeMatch> best;
    std::span<const std::string> columns;
    for (const IndexDefinition& index : inputs_.indexes) {
      const auto match = index.columns.size() > 1 ? match_composite_index(index) : std::nullopt;
      if (match && match >= best) std::tie(best, columns) = std::pair(match, std::span(index.columns));
    }
    if (!best) return;
    auto add = [&](std::string_view name, std::string_view column, IndexLookupType type) {
      const std::string used = join(columns.first(best->equal_columns + best->ends_in_range), ",");
      add_lookup(concat(name, '(', used, ')'), column, type, matching_rows());
    };
    if (best->equal_columns == columns.size())
      return add("composite-index-scan", columns[0], IndexLookupType::equality);
    const std::string& next = columns[best->equal_columns];
    if (best->ends_in_range) return add("composite-prefix-range", next, IndexLookupType::composite_range);
    add("composite-prefix-scan", next, IndexLookupType::composite_prefix);
  }

  void add_index_union() {
    const auto &equalities = summary_.equality_columns, &ranges = summary_.range_columns;
    auto all_have_index = [&](std::span<const std::string_view> columns, IndexLookupType type) {
      return std::ranges::all_of(columns, [&](std::string_view column) { return has_index(column, type); });
    };
    if ((equalities.empty() && ranges.empty()) || !all_have_index(equalities, IndexLookupType::equality) ||
        !all_have_index(ranges, IndexLookupType::range))
      return;
    add_lookup("index-union(deduplicated)", equalities.empty() ? ranges.front() : equalities.front(),
               IndexLookupType::union_of_lookups, matching_rows(), kUnionCostPerRow);
  }

  double select_list_width() const {
    auto is_star = [](const sql::SelectColumn& item) {
      return item.is<sql::All>() || item.is<sql::AllExclude>() || item.is<sql::AllReplace>() || item.is<sql::Columns>();
    };
    if (std::ranges::any_of(statement_.columns, is_star)) return kFullWidth;
    return std::clamp<size_t>(statement_.columns.size(), 1, kFullWidth);
  }

  /// Tells whether a lookup knows the value of every select item, so that no row has to be read.
  bool is_covered() const {
    return std::ranges::all_of(statement_.columns, [&](const sql::SelectColumn& item) {
      auto* plain = item.as<sql::Column>();
      auto* renamed = item.as<sql::ColumnAlias>();
      if (!plain && !renamed) return false;
      const std::string& column = (plain ? plain->name : renamed->column).column;
      return column == kIdColumnName || std::ranges::count(summary_.equality_columns, column) > 0;
    });
  }

  /// The prefix lookups of composite indexes go by other names, and get no discounts.
  static bool is_index_scan(const PlanCandidate& candidate) {
    return candidate.name.find("index") != std::string::npos;
  }

  static void scale_cost_of_rows(PlanCandidate& lookup, double factor) {
    lookup.cost = factor * (lookup.cost - kIndexStartupCost) + kIndexStartupCost;
  }

  void weigh_select_list(PlanCandidate& candidate) const {
    if (!candidate.route.is_lookup())
      candidate.cost *= std::min(0.3 + 0.0875 * select_list_width(), 1.0);
    else if (is_index_scan(candidate))
      scale_cost_of_rows(candidate, is_covered() ? 0.55 : 0.75 + 0.0625 * select_list_width());
  }

  bool needs_sort(const QueryRoute& route) const {
    using enum IndexLookupType;
    const std::vector<sql::OrderByClause>& keys = statement_.order_by;
    if (keys.size() != 1) return !keys.empty();
    auto* key = keys[0].expr && !keys[0].descending ? keys[0].expr->as<sql::Column>() : nullptr;
    const IndexLookupType type = route.lookup_type;
    return !key || key->name.column != route.column ||
           (type != range && type != composite_prefix && type != composite_range);
  }

  void weigh_order_and_limit(PlanCandidate& candidate) const {
    const double rows = std::max(candidate.estimated_rows, 1.0);
    if (needs_sort(candidate.route)) candidate.cost += 0.1 * rows * std::log(rows);
    if (!statement_.limit) return;
    const double wanted = static_cast<double>(*statement_.limit) + statement_.offset.value_or(0);
    if (candidate.estimated_rows <= wanted) return;
    if (is_index_scan(candidate)) scale_cost_of_rows(candidate, wanted / rows);
    candidate.estimated_rows = wanted;
  }

  /// Corrects the recorded route by the rows that it really found, and turns costs into microseconds for the kinds of
  /// path that have been timed. Returns whether there was anything to go by.
  bool apply_feedback(const PlanFeedback& feedback) {
    const bool knows_rows = feedback.rows.samples > 0 && feedback.rows.estimated > 0;
    bool is_applied = knows_rows;
    for (PlanCandidate& candidate : candidates_) {
      if (knows_rows && candidate.route == feedback.route)
        candidate.cost *= std::clamp(feedback.rows.actual / feedback.rows.estimated, 0.25, 4.0);
      const Measurements& times = candidate.route.is_lookup() ? feedback.index : feedback.scan;
      if (times.samples == 0 || !(times.estimated > 0 && times.actual > 0)) continue;
      candidate.cost = candidate.cost * times.actual / times.estimated;
      is_applied = true;
    }
    return is_applied;
  }

  const sql::SelectStatement& statement_;
  const PlanInputs& inputs_;
  PredicateSummary summary_;
  double table_rows_ = kRowsWithoutStatistics;
  double selectivity_ = 1;
  std::vector<PlanCandidate> candidates_;
};

}  // namespace

PlanInputs collect_plan_inputs(const sql::SelectStatement& statement, Table& table, const Snapshot& snapshot,
                               IndexDefinitions indexes) {
  return {std::move(indexes), load_table_stats(table),
          range_predicate_row_count(table, snapshot, statement.where_clause.get()),
          load_plan_feedback(table, statement)};
}

AccessPlan plan_table_access(const sql::SelectStatement& statement, const PlanInputs& inputs) {
  if (auto route = fixed_route(statement)) return {{.route = std::move(*route)}};
  return AccessPlanner(statement, inputs).plan();
}

}  // namespace quorvane
