#include "query/planner/plan_text.h"

#include <algorithm>
#include <cstdio>
#include <ranges>

#include "base/strings.h"
#include "query/ast/forms.h"
#include "query/ast/print.h"
#include "query/ast/walk.h"
#include "query/planner/selectivity.h"

namespace quorvane {
namespace {

using Lines = std::vector<std::string>;

constexpr std::string_view kRouteNames[] = {"OltpIndexLookup", "OltpPrimaryKey", "OlapFullScan", "OlapFilteredScan",
                                            "OlapAggregation", "DirectWrite",    "Ddl"};
constexpr std::string_view kLookupTypeNames[] = {"Equality", "Range",           "InList",        "Intersection",
                                                 "Union",    "CompositePrefix", "CompositeRange"};
constexpr std::string_view kJoinNames[] = {"INNER JOIN", "LEFT JOIN",      "RIGHT JOIN",    "FULL OUTER JOIN",
                                           "CROSS JOIN", "LEFT SEMI JOIN", "LEFT ANTI JOIN"};
constexpr std::string_view kComparisonNames[] = {"Eq", "NotEq", "Lt", "Lte", "Gt", "Gte"};

std::string with_decimals(double number, int decimals) {
  std::string text(std::snprintf(nullptr, 0, "%.*f", decimals, number), '\0');
  std::snprintf(text.data(), text.size() + 1, "%.*f", decimals, number);
  return text;
}

std::string list_of(const auto& items, auto text_of) { return join(items | std::views::transform(text_of), ", "); }

std::string route_text(const QueryRoute& route) {
  const std::string_view name = kRouteNames[size_t(route.kind)];
  if (route.kind == QueryRoute::Kind::primary_key) return concat(name, " { id_value: ", route.id_value, " }");
  if (route.kind != QueryRoute::Kind::index_lookup) return std::string(name);
  return concat(name, " { column: ", sql::debug_quote(route.column),
                ", lookup_type: ", kLookupTypeNames[size_t(route.lookup_type)], " }");
}

/// The conjuncts of a WHERE that an index could look up.
struct IndexPredicates {
  struct Predicate {
    std::string column;
    std::string lookup;
    bool is_equality = false;
  };

  std::vector<Predicate> list;
  bool is_whole_condition = true;

  void add(Predicate predicate) {
    if (predicate.column == kIdColumnName)
      is_whole_condition = false;
    else
      list.push_back(std::move(predicate));
  }

  bool fixes(const std::string& column) const {
    return std::ranges::any_of(list, [&](const Predicate& test) { return test.is_equality && test.column == column; });
  }
};

void collect_range_conditions(const sql::SqlExpr& expr, IndexPredicates& found) {
  using enum sql::BinaryOperator;
  auto text_of = [](const Value& value) { return sql::debug_text(value); };
  if (auto* chain = expr.as<sql::BinaryOp>(); chain && chain->precedence() == sql::Precedence::And) {
    collect_range_conditions(*chain->first, found);
    for (const sql::Operation& next : chain->rest) collect_range_conditions(*next.operand, found);
    return;
  }
  if (const auto test = sql::as_literal_comparison(expr); test && test->op != NotEq)
    return found.add(
        {test->column, concat(kComparisonNames[size_t(test->op)], '(', text_of(test->literal), ')'), test->op == Eq});
  if (auto* in = expr.as<sql::In>(); in && !in->negated) {
    found.is_whole_condition &= !in->values.empty();
    return found.add({in->column.column, concat("In([", list_of(in->values, text_of), "])")});
  }
  if (auto* between = expr.as<sql::Between>(); between && !between->negated) {
    const auto *low = between->low->as<sql::Literal>(), *high = between->high->as<sql::Literal>();
    if (low && high)
      return found.add({between->column.column,
                        concat("Range { low: ", text_of(low->value), ", high: ", text_of(high->value), " }")});
  }
  found.is_whole_condition = false;
}

std::string index_spec_text(const sql::SqlExpr& where, const IndexDefinitions& indexes) {
  IndexPredicates predicates;
  collect_range_conditions(where, predicates);

  const std::vector<std::string>* composite = nullptr;
  size_t fixed_columns = 1;
  for (const IndexDefinition& index : indexes) {
    const auto is_fixed = [&](const std::string& column) { return predicates.fixes(column); };
    const size_t fixed = std::ranges::find_if_not(index.columns, is_fixed) - index.columns.begin();
    if (index.columns.size() > 1 && fixed >= fixed_columns)
      std::tie(composite, fixed_columns) = std::pair(&index.columns, fixed);
  }
  auto is_indexed = [&](const IndexPredicates::Predicate& test) {
    return std::ranges::count(indexes, std::vector{test.column}, &IndexDefinition::columns) > 0 ||
           (composite && std::ranges::count(*composite, test.column) > 0);
  };
  const bool is_covering = predicates.is_whole_condition && std::ranges::all_of(predicates.list, is_indexed) &&
                           (!composite || fixed_columns == composite->size());
  return concat("preds=[", list_of(predicates.list, [](const auto& test) { return test.column + '=' + test.lookup; }),
                "] composite=", composite ? concat("Some([", list_of(*composite, sql::debug_quote), "])") : "None",
                " covering_scan=", is_covering ? "true" : "false",
                " skip_residual_filter=", is_covering && composite ? "true" : "false");
}

void describe_table(const sql::SelectStatement& select, const TablePlan& plan, Lines& lines) {
  const PlanCandidate& chosen = plan.access.chosen;
  lines.push_back(concat("    Rows: ~", plan.snapshot->live_rows));
  lines.push_back(concat("    Columns: ", plan.snapshot->schema->columns.size()));
  lines.push_back(concat("  Chosen Plan: ", route_text(chosen.route), " (estimated_cost=",
                         with_decimals(chosen.cost, 3), ", estimated_rows=", with_decimals(chosen.estimated_rows, 1),
                         ", stats=", plan.inputs.stats ? "available" : "default", ')'));
  lines.push_back("    Planning Time: " + milliseconds_text(plan.planning_time));
  if (plan.access.feedback_applied) lines.push_back("    Feedback: applied");
  if (chosen.route.kind == QueryRoute::Kind::index_lookup)
    lines.push_back("    Index Spec: " + index_spec_text(*select.where_clause, plan.inputs.indexes));
  for (const PlanCandidate& candidate : plan.access.candidates)
    lines.push_back(concat("    Candidate: ", candidate.name, " cost=", with_decimals(candidate.cost, 3),
                           " rows=", with_decimals(candidate.estimated_rows, 1),
                           candidate.route == chosen.route ? " [chosen]" : ""));
}

/// Names a source as a join shows it.
std::string source_text(const sql::FromItem& item) {
  return item.visit(sql::Overloaded{
      [](const sql::NamedTable& table) { return table.table; },
      [](const sql::Subquery& derived) { return "(subquery) " + derived.alias; },
      [](const sql::TableFunction& call) { return concat(call.func, "('", call.file, "')"); },
      [](const sql::TopkDistanceTable& search) {
        return concat("topk_distance(", search.col.text(), ", k=", search.k, ", metric='", search.metric, "')");
      },
      [](const sql::DirectFile& file) { return concat('\'', file.file, '\''); },
      [](const sql::LateralExplode& view) { return "LATERAL VIEW EXPLODE AS " + view.table_alias; },
      [](const sql::LateralPosExplode& view) { return "LATERAL VIEW POSEXPLODE AS " + view.table_alias; },
      [](const sql::LateralStack& view) { return "LATERAL VIEW STACK AS " + view.table_alias; },
  });
}

std::string from_text(const sql::FromItem& item) {
  auto named = [&](std::string_view lead, const sql::Alias& alias) {
    return concat(lead, source_text(item), alias ? " AS " + *alias : "");
  };
  return item.visit(sql::Overloaded{
      [&](const sql::NamedTable& table) { return named("Scan: table=", table.alias); },
      [&](const sql::Subquery& derived) { return "Scan: subquery AS " + derived.alias; },
      [&](const sql::TableFunction& call) { return named("Scan: ", call.alias); },
      [&](const sql::TopkDistanceTable& search) { return named("Scan: ", search.alias); },
      [&](const sql::DirectFile& file) { return named("DirectFile: ", file.alias); },
      [&](const auto&) { return std::string("Scan: lateral view"); },
  });
}

std::string item_text(const sql::SelectColumn& item) {
  return item.visit(sql::Overloaded{
      [](const sql::All&) { return std::string("*"); },
      [](const sql::AllExclude& all) { return concat("* EXCLUDE (", list_of(all.columns, &sql::Name::text), ')'); },
      [](const sql::AllReplace& all) {
        return concat("* REPLACE (", join(std::views::values(all.replacements), ", "), ')');
      },
      [](const sql::Columns& columns) { return concat("COLUMNS('", columns.pattern, "')"); },
      [](const sql::Column& column) { return column.name.text(); },
      [](const sql::ColumnAlias& column) { return concat(column.column.text(), " AS ", column.alias); },
      [](const sql::Aggregate& call) {
        return sql::aggregate_display_text({call.func, call.argument});
      },
      [](const sql::Expression& computed) { return computed.alias.value_or("<expr>"); },
      [](const sql::WindowFunction& computed) {
        const auto calls = sql::window_calls(*computed.expr);
        return computed.alias.value_or(calls.empty() ? "<expr>" : calls.front()->name);
      },
  });
}

std::string sort_key_text(const sql::OrderByClause& key) {
  const std::string_view direction = key.descending ? " DESC" : " ASC";
  if (!key.expr) return concat(key.position, direction);
  const auto aggregate = sql::as_plain_aggregate(*key.expr);
  return concat(aggregate ? sql::aggregate_display_text(*aggregate) : sql::expr_display_text(*key.expr), direction);
}

Lines describe_select(const sql::SelectStatement& select, const std::optional<TablePlan>& plan) {
  Lines lines{"Query Plan:"};
  auto add = [&](const auto&... pieces) { lines.push_back(concat("  ", pieces...)); };
  if (select.from) add(from_text(*select.from));
  if (plan) describe_table(select, *plan, lines);
  for (const sql::JoinClause& clause : select.joins)
    add(kJoinNames[size_t(clause.join_type)], ": ", source_text(clause.right));
  if (select.where_clause) add("Filter: WHERE <predicate>");
  if (!select.group_by.empty())
    add("GroupBy: ", list_of(select.group_by, [](const sql::ExprPtr& key) { return sql::expr_display_text(*key); }));
  if (select.having) add("Filter: HAVING <predicate>");
  if (!select.order_by.empty()) add("Sort: ", list_of(select.order_by, sort_key_text));
  if (select.limit) add("Limit: ", *select.limit);
  if (select.offset) add("Offset: ", *select.offset);
  add("Output: ", list_of(select.columns, item_text));
  return lines;
}

}  // namespace

Lines describe_plan(const sql::SqlStatement& statement, const std::optional<TablePlan>& plan) {
  auto one_step = [](const auto&... pieces) { return Lines{"Query Plan:", concat("  ", pieces...)}; };
  return statement.visit(sql::Overloaded{
      [&](const sql::SelectStatement& select) { return describe_select(select, plan); },
      [&](const sql::UnionStatement&) { return one_step("Union"); },
      [&](const sql::Insert& insert) {
        return one_step("Insert: table=", insert.table, ", rows=", insert.values.size());
      },
      [&](const sql::InsertSelect& insert) { return one_step("InsertSelect: table=", insert.table); },
      [&](const sql::CreateTableAs& create) { return one_step("CreateTableAs: table=", create.table); },
      [&](const sql::Delete& change) { return one_step("Delete: table=", change.table); },
      [&](const sql::Update& change) { return one_step("Update: table=", change.table); },
      [&](const sql::Cte& cte) { return one_step("CTE: ", cte.name); },
      [&](const auto&) { return Lines{concat("Query Plan: Discriminant(", statement.kind.index(), ')')}; },
  });
}

std::string milliseconds_text(std::chrono::nanoseconds time) {
  return with_decimals(std::chrono::duration<double, std::milli>(time).count(), 3) + "ms";
}

}  // namespace quorvane
