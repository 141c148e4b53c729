#include <re2/re2.h>

#include <algorithm>

#include "query/ast/print.h"
#include "query/ast/walk.h"
#include "query/binder/aggregate_shape.h"
#include "query/binder/binder.h"

namespace quorvane {
namespace {

bool calls_window(const sql::SelectColumn& item) {
  auto* computed = item.as<sql::Expression>();
  return item.is<sql::WindowFunction>() || (computed && !sql::window_calls(*computed->expr).empty());
}

bool reads_no_column(Slot slot, const SlotTable& slots) { return slots[slot].expression && slots[slot].inputs.empty(); }

}  // namespace

bool only_counts_table(const sql::SelectStatement& statement) {
  auto* count = statement.columns.size() == 1 ? statement.columns.front().as<sql::Aggregate>() : nullptr;
  if (!count || count->func != sql::AggregateFunction::Count || count->distinct) return false;
  auto* literal = count->argument ? count->argument->as<sql::Literal>() : nullptr;
  return (!count->argument || (literal && literal->value.is_number())) && !statement.where_clause &&
         statement.group_by.empty() && !statement.having && statement.joins.empty() &&
         (!statement.from || statement.from->is<sql::NamedTable>());
}

void SelectBinder::bind_items(const sql::SelectStatement& statement, ColumnsBy columns_by) {
  columns_by_ = columns_by;
  has_windows_ = std::ranges::any_of(statement.columns, calls_window);
  auto aggregates = [&](const sql::SelectColumn& item) { return calls_aggregate(item, select_->grouping.has_value()); };
  bool only_aggregates_show =
      columns_by == ColumnsBy::name && statement.group_by.empty() && std::ranges::any_of(statement.columns, aggregates);
  bool compares_rows = statement.distinct && !statement.distinct_on;
  bool lone = statement.columns.size() == 1 && columns_by != ColumnsBy::position && !compares_rows;

  for (const sql::SelectColumn& item : statement.columns) {
    size_t first = items_.size();
    bind_item(item, lone);
    if (only_aggregates_show && !aggregates(item) && !calls_window(item))
      for (size_t i = first; i < items_.size(); ++i) items_[i].shown = reads_no_column(items_[i].column.slot, slots());
  }
  bind_sibling_json_items();
  // A star hides `_id` only if that leaves it something to show.
  const bool starts_with_star = !statement.columns.empty() && statement.columns.front().is<sql::All>();
  if (items_.empty() && starts_with_star) bind_item(statement.columns.front(), true);
}

void SelectBinder::bind_item(const sql::SelectColumn& item, bool lone) {
  item.visit(sql::Overloaded{
      [&](const sql::All& all) { bind_star(all.table, lone, [](SourceColumn) { return true; }); },
      [&](const sql::AllExclude& all) {
        bind_star({}, false, [&](SourceColumn column) {
          return std::ranges::none_of(all.columns,
                                      [&](const sql::Name& name) { return columns_.find(name) == column; });
        });
      },
      [&](const sql::AllReplace& all) {
        bind_star({}, false, [&](SourceColumn column) {
          return std::ranges::none_of(all.replacements, [&](auto& entry) { return entry.second == column->shown_as; });
        });
        for (const auto& [expr, name] : all.replacements) add_computed_item(*expr, name, {});
      },
      [&](const sql::Columns& columns) {
        RE2 pattern(columns.pattern, RE2::Quiet);
        if (!pattern.ok())
          throw Error{ErrorKind::invalid_input, "Invalid regex pattern '", columns.pattern, "': ", pattern.error()};
        bind_star({}, false, [&](SourceColumn column) { return RE2::PartialMatch(column->shown_as, pattern); });
      },
      [&](const sql::Column& column) { bind_named_column(column.name, std::nullopt); },
      [&](const sql::ColumnAlias& column) { bind_named_column(column.column, column.alias); },
      [&](const sql::Aggregate& aggregate) { bind_aggregate_item(aggregate); },
      [&](const sql::Expression& computed) {
        const auto by_shape = select_->shape ? select_->shape->name_of_item(item) : std::nullopt;
        add_computed_item(*computed.expr, computed.alias, by_shape.value_or(has_windows_ ? "expression" : "expr"));
      },
      [&](const sql::WindowFunction& computed) {
        auto calls = sql::window_calls(*computed.expr);
        add_computed_item(*computed.expr, computed.alias, calls.empty() ? "expression" : ascii_lower(calls[0]->name));
      },
  });
}

void SelectBinder::bind_named_column(const sql::Name& name, const sql::Alias& alias) {
  BoundPtr value = bind_name(name, Clause::item, Place::select_item);
  Slot slot = slots().computing(value);
  SourceColumn column = columns_.find(name);
  // Inside a subquery the name may mean the query around instead.
  bool own = column && (value->kind() == Kind::null || per_group(column.use()) == slot);
  if (own && !alias) return list_column(column, column->name, true);
  SourceColumn listed = own && alias == column->name ? column : SourceColumn{};
  items_.push_back({{alias.value_or(name.column), slot, alias.has_value()}, true, listed});
}

void SelectBinder::bind_star(std::string_view qualifier, bool lone, FunctionRef<bool(SourceColumn)> wanted) {
  const NamedSource* named = qualifier.empty() ? nullptr : columns_.source_called(qualifier);
  if (!qualifier.empty() && !named) throw unknown_column(Place::select_item, concat(qualifier, ".*"));
  auto is_never_null = [&](SourceColumn column) {
    if (select_->sources.size() > 1) return false;
    const auto& rows = select_->sources.front().rows;
    if (auto* search = std::get_if<NearestRows>(&rows)) return column.position == 0 || column.use() == search->distance;
    return column.position == 0 && std::holds_alternative<StoredTable>(rows);
  };
  for (const NamedSource& source : columns_.sources()) {
    if (named && named != &source) continue;
    items_.reserve(items_.size() + source.columns.size());
    for (SourceColumn column{&source}; column.position < source.columns.size(); ++column.position) {
      if ((column->hidden && !named) || (!lone && is_id_name(column->name)) || !wanted(column)) continue;
      const std::string& name = named ? column->name : column->shown_as;
      if (lone)
        items_.push_back({{name, per_group(column.use()), false, !is_never_null(column)}, true, column});
      else
        list_column(column, name, false);
    }
  }
}

/// Adds a column under its own name, or with its label if the name is taken. A repeated column is shown again only
/// where columns go by position.
void SelectBinder::list_column(SourceColumn column, std::string name, bool counts_if_repeated) {
  bool repeated = columns_by_ != ColumnsBy::position && std::ranges::count(items_, column, &Item::listed);
  if (repeated && !counts_if_repeated) return;
  if (std::ranges::any_of(items_, [&](const Item& item) { return item.shown && item.column.name == name; }))
    name = column.labelled_name();
  items_.push_back({{std::move(name), per_group(column.use())}, !repeated, column});
}

/// Leaves an item with window calls for later, since they may name the items after it.
void SelectBinder::add_computed_item(const sql::SqlExpr& expr, const sql::Alias& alias, std::string unnamed) {
  Slot slot = sql::window_calls(expr).empty() ? bind_slot(expr, Clause::item) : kUnbound;
  items_.push_back({{alias.value_or(std::move(unnamed)), slot, alias.has_value()}, true, {}, &expr});
}

void SelectBinder::bind_window_items(const sql::SelectStatement& statement) {
  std::vector<std::pair<Item*, Slot>> bound;
  for (Item& item : items_)
    if (item.column.slot == kUnbound) bound.emplace_back(&item, bind_slot(*item.expr, Clause::window_item));
  for (auto [item, slot] : bound) item->column.slot = slot;
  if (statement.window_row_number_limit) bind_row_number_limit(*statement.window_row_number_limit);
}

void SelectBinder::show_items() {
  select_->output.reserve(items_.size());
  for (const Item& item : items_)
    if (item.shown) select_->output.push_back(item.column);
  // Only an empty file has no columns at all. Its star shows none, except in a subquery, which needs a value.
  const bool shows_empty_file = select_->sources.front().columns.empty() && !bind_context_.may_repeat;
  if (select_->output.empty() && !shows_empty_file)
    throw Error{ErrorKind::invalid_data, "The select list leaves no column to show"};
}

const SelectBinder::Item* SelectBinder::find_item(std::string_view name) const {
  const Item* in_other_case = nullptr;
  for (const Item& item : items_) {
    if (item.column.slot == kUnbound) continue;
    if (item.column.name == name) return &item;
    if (item.column.any_case && equals_ignoring_case(item.column.name, name)) in_other_case = &item;
  }
  return in_other_case;
}

/// Finds the first item that is a call of the function. A window over groups may be ordered by just that name.
const SelectBinder::Item* SelectBinder::find_call_item(std::string_view function) const {
  for (const Item& item : items_) {
    auto* call = item.expr ? item.expr->as<sql::Function>() : nullptr;
    std::string_view called = call ? call->name : item.aggregate_text;
    called = called == sql::kCountDistinct ? "COUNT" : called.substr(0, called.find('('));
    if (item.column.slot != kUnbound && !called.empty() && equals_ignoring_case(called, function)) return &item;
  }
  return nullptr;
}

}  // namespace quorvane
