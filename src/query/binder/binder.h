// The binder resolves the names and types of one SELECT, clause by clause. It reads no row.
//
// SelectBinder is spread over several files: bind_select.cpp has the order of the clauses and the rules for names, the
// other bind_*.cpp one kind of clause each.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "query/binder/query_kinds.h"
#include "query/binder/source_columns.h"
#include "query/binder/statement_memo.h"
#include "query/expressions/bind.h"

namespace quorvane {

/// Resolves a subquery's reference to an outer query. It returns nothing if no outer source matches the qualifier, and
/// null if the source that matches has no such column.
using OuterNames = std::function<std::optional<BoundPtr>(const sql::Name&, QualifierMatch)>;

/// What a SELECT inherits from the statement that contains it.
struct BindContext {
  StatementMemo* memo;
  SlotTable* slots;
  WithPtr with = nullptr;
  OuterNames outer = nullptr;
  bool may_repeat = false;  // Inside a subquery or a recursion, a SELECT may be bound and run many times.

  ExecutorContext& context() const { return memo->context(); }
};

/// Binds a statement that `gives_rows`.
std::shared_ptr<BoundSelect> bind_query(const sql::SqlStatement&, const BindContext&, ColumnsBy = ColumnsBy::name);
std::shared_ptr<BoundSelect> bind_select(const sql::SelectStatement&, const BindContext&, ColumnsBy = ColumnsBy::name);

/// Tells whether a column is called `_id`, with or without the label of its source.
inline bool is_id_name(std::string_view name) { return name.substr(name.rfind('.') + 1) == kIdColumnName; }

/// Binds the body of a WITH query, under the names of its columns.
SelectPtr bind_with_body(const WithQuery&, BindContext);

/// Binds one SELECT. A binder is large and nests as deeply as queries do, so recursive callers put it on the heap.
class SelectBinder {
 public:
  explicit SelectBinder(BindContext);

  /// If `from` is given, it stands for the FROM clause that the statement lacks.
  void bind(const sql::SelectStatement&, ColumnsBy, const TableRef* from = nullptr);

  /// Binds the query behind `matching_rows`.
  void bind_matching(const TableRef&, const sql::ExprPtr& where, std::span<const sql::ExprPtr> values);

  /// Selects the rows of a set operation, a recursion or a report, under the given names and with the statement's order
  /// and limit.
  void bind_combined(BoundSource, const std::vector<OutputColumn>& names, const sql::UnionStatement&);

  std::shared_ptr<BoundSelect> finish() { return std::move(select_); }

 private:
  /// The clause that contains an expression, which decides what its names and calls may mean.
  enum class Clause {
    rows,           // FROM, WHERE, GROUP BY and the arguments of aggregates, which see the rows of the sources.
    lateral_view,   // Like `rows`, and shares the parsing of JSON as select items do.
    right_operand,  // Like `rows`, but a name that both sides of a join have means the right side.
    item,
    window_item,  // From here on, the names of select items count too.
    inside_window,
    having,
    sort_key,
  };

  /// An entry of the select list, after stars have been expanded.
  struct Item {
    OutputColumn column;
    bool shown = true;
    SourceColumn listed = {};            // Set if the item shows that column under the column's own name.
    const sql::SqlExpr* expr = nullptr;  // Set if the item is computed.
    std::string aggregate_text = {};
  };

  /// A subquery's reference to a column of an outer query.
  struct OuterUse {
    sql::Name name;
    QualifierMatch match;
    Slot value;
  };

  /// The placeholder for the slot of an item with window calls until all other items are bound.
  static constexpr Slot kUnbound = -1;

  // bind_select.cpp
  void bind_where(const sql::ExprPtr&);
  void bind_after_where(const sql::SelectStatement&, ColumnsBy);
  void bind_order(const std::vector<sql::OrderByClause>&);
  SortKey bind_sort_key(const sql::OrderByClause&, Clause);
  ExprBindHooks hooks_for(Clause, Place = Place::expression);
  BoundPtr bind_value(const sql::SqlExpr&, Clause, Place = Place::expression);
  Slot bind_slot(const sql::SqlExpr&, Clause, Place = Place::expression);
  BoundPtr bind_outside(const sql::SqlExpr&, Clause);
  void bind_sibling_json_items();
  BoundPtr bind_json_member(const sql::SqlExpr&, Clause);
  std::optional<Slot> find_computed(const sql::SqlExpr&, Clause) const;
  BoundPtr bind_name(const sql::Name&, Clause, Place);
  BoundPtr find_column(const sql::Name&, Clause);
  std::optional<BoundPtr> find_qualified(const sql::Name&, QualifierMatch, Clause);
  BoundPtr read_column(SourceColumn, Clause);
  bool sees_only_results(Clause) const;

  // bind_sources.cpp
  void bind_from(const sql::SelectStatement&, const TableRef* from);
  void bind_source(const sql::FromItem&);
  void bind_named_table(const sql::NamedTable&);
  void bind_with_query(const WithQuery&, NamedSource);
  void bind_view(const sql::SelectStatement&, NamedSource);
  void bind_lateral_view(const sql::FromItem&);
  void bind_explode(const sql::SqlExpr&, bool outer, NamedSource, const sql::Alias& position,
                    const std::string& element);
  void bind_stack(const sql::LateralStack&);
  void add_stored_table(StoredTable, NamedSource);
  void add_derived_table(SelectPtr, NamedSource);
  void add_shared_rows(std::shared_ptr<SharedRows>, const arrow::Schema&, NamedSource);
  void add_source(BoundSource, NamedSource);

  // bind_topk.cpp
  void bind_topk_table(const sql::TopkDistanceTable&);
  void bind_topk_explode(const sql::SelectStatement&, ColumnsBy);
  void add_nearest_rows(NearestRows, SelectBinder& rows, const sql::Name& column, NamedSource);

  // bind_files.cpp
  void bind_file(const sql::FromItem&);
  bool bind_file_count(const sql::SelectStatement&);
  Slot null_without_values(Slot result, const sql::Aggregate&);

  // bind_joins.cpp
  void bind_join(const sql::JoinClause&);
  Conditions bind_on(const sql::SqlExpr&);
  void show_key(const sql::SqlExpr& on, JoinKind);

  // bind_items.cpp
  void bind_items(const sql::SelectStatement&, ColumnsBy);
  void bind_item(const sql::SelectColumn&, bool lone);
  void bind_named_column(const sql::Name&, const sql::Alias&);
  void bind_star(std::string_view qualifier, bool lone, FunctionRef<bool(SourceColumn)> wanted);
  void list_column(SourceColumn, std::string name, bool counts_if_repeated);
  void add_computed_item(const sql::SqlExpr&, const sql::Alias&, std::string unnamed);
  void bind_window_items(const sql::SelectStatement&);
  void show_items();
  const Item* find_item(std::string_view name) const;
  const Item* find_call_item(std::string_view function) const;

  // bind_grouping.cpp
  void bind_group_keys(const sql::SelectStatement&);
  void describe_aggregation(const sql::SelectStatement&);
  Slot bind_group_key(const sql::SqlExpr&, const std::vector<sql::SelectColumn>&);
  void bind_having(const sql::ExprPtr&);
  void bind_aggregate_item(const sql::Aggregate&);
  Slot bind_aggregate(const sql::Aggregate&);
  Slot bind_aggregate(const sql::Function&, AggregateStyle);
  Slot bind_nested_aggregate(const sql::SqlExpr& call, Clause);
  Slot bind_aggregated_value(const sql::SqlExpr&);
  std::optional<Slot> bind_aggregate_key(const sql::SqlExpr&);
  Slot add_aggregate(const Aggregate&);
  Slot per_group(Slot);

  // bind_windows.cpp
  Slot bind_window(const sql::Window&);
  void bind_row_number_limit(const std::pair<std::string, uint64_t>&);

  // bind_text_search.cpp
  BoundPtr bind_text_search(const sql::SqlExpr&, Clause);
  std::pair<StoredTable, SourceColumn> find_searched_table() const;

  // bind_subqueries.cpp
  BoundPtr bind_subquery(const sql::SelectStatement&, SubqueryUse, Clause, BoundPtr tested = nullptr,
                         bool negated = false);
  std::unique_ptr<SelectBinder> enter_subquery(Clause);
  BoundPtr finish_subquery(SelectBinder& inner, const sql::SelectStatement&, CorrelatedSubquery);
  Slot add_correlated(SelectBinder& inner, const sql::SelectStatement&, CorrelatedSubquery, TypePtr);
  void note_conditional_subqueries(const sql::SqlExpr&);
  bool can_be_decorrelated() const;
  CorrelatedSubquery::Rebinder rebinder(const sql::SelectStatement&) const;

  SlotTable& slots() const { return *bind_context_.slots; }
  CallContext& context() const { return bind_context_.context(); }

  BindContext bind_context_;
  std::shared_ptr<BoundSelect> select_;
  SourceColumns columns_;
  ColumnsBy columns_by_ = ColumnsBy::name;
  bool has_windows_ = false;
  bool sums_need_values_ = false;  // The items SUM and AVG are NULL for a group without values.
  std::vector<Item> items_;
  std::vector<std::pair<const sql::SqlExpr*, Slot>> computed_keys_;
  std::vector<std::pair<const sql::SqlExpr*, Slot>> aggregated_values_;
  std::vector<OuterUse> outer_uses_;  // Empty unless this is a correlated subquery.
  size_t outer_uses_in_where_ = 0;
  std::vector<const sql::SelectStatement*> conditional_subqueries_;
};

/// Tells whether the expression calls an aggregate outside of its subqueries. GROUP_CONCAT alone makes no groups, so
/// it counts only where there are some.
bool calls_aggregate(const sql::SqlExpr&, bool grouped);
bool calls_aggregate(const sql::SelectColumn&, bool grouped);
bool is_aggregate(const sql::Function&, bool grouped);

/// Tells whether the statement is written SELECT COUNT(*) FROM t, whatever it says of order and limit.
bool only_counts_table(const sql::SelectStatement&);

/// Returns the select item if the statement is written SELECT explode_rename(topk_distance(…), …) FROM t, else null.
const sql::ExplodeRename* as_topk_explode(const sql::SelectStatement&);

bool is_file(const sql::FromItem&);

/// Returns the names and types of the output.
ArrowSchemaPtr output_schema(const BoundSelect&, const SlotTable&);

}  // namespace quorvane
