#include <arrow/record_batch.h>
#include <arrow/type.h>

#include <algorithm>

#include "data/array_writer.h"
#include "query/binder/binder.h"
#include "query/expressions/casts.h"
#include "query/expressions/functions/vectors.h"

namespace quorvane {
namespace {

/// Tells whether running it once for each reader gives the same rows, and costs no more than a scan.
bool only_selects_and_filters(const BoundQuery& query) {
  const BoundSelect& select = *query.select;
  const BoundSource& source = select.sources.front();
  auto is_plain = [](const BoundPtr& expr) { return !expr || !(expr->is_volatile() || expr->needs_all_rows()); };
  for (Slot slot = 0; slot < query.slots.size(); ++slot)
    if (query.slots[slot].subquery || !is_plain(query.slots[slot].expression)) return false;
  return select.sources.size() == 1 && std::holds_alternative<StoredTable>(source.rows) &&
         std::ranges::all_of(select.where, is_plain) && select.subqueries.empty() &&
         select.keeps_every_row_in_order() && !select.grouping && select.order.empty();
}

}  // namespace

void SelectBinder::bind_from(const sql::SelectStatement& statement, const TableRef* from) {
  if (from) {
    add_stored_table(bind_context_.memo->stored_table(*from), {from->name, from->name});
  } else if (statement.from) {
    bind_source(*statement.from);
  } else if (select_->only_counts_table || !statement.joins.empty()) {
    const TableRef current = bind_context_.memo->current_table();
    add_stored_table(bind_context_.memo->stored_table(current), {current.name, current.name});
  } else {
    static const ArrowSchemaPtr schema = arrow::schema({arrow::field("_dummy", arrow::int64())});
    FixedWriter<int64_t> zero(arrow::int64(), 1);
    zero[0] = 0;
    add_shared_rows(std::make_shared<SharedRows>(SharedRows{{}, {true}, make_batch(schema, 1, {zero.finish()})}),
                    *schema, {});
  }
  for (const sql::JoinClause& join : statement.joins) bind_join(join);
}

void SelectBinder::bind_source(const sql::FromItem& item) {
  if (auto* table = item.as<sql::NamedTable>()) return bind_named_table(*table);
  if (auto* derived = item.as<sql::Subquery>()) {
    if (!is_query(*derived->stmt)) throw Error{ErrorKind::invalid_input, "Subquery must be SELECT or set operation"};
    return add_derived_table(bind_query(*derived->stmt, bind_context_), {derived->alias});
  }
  if (is_file(item)) return bind_file(item);
  if (auto* search = item.as<sql::TopkDistanceTable>()) return bind_topk_table(*search);
  bind_lateral_view(item);
}

void SelectBinder::bind_named_table(const sql::NamedTable& table) {
  NamedSource named{table.alias.value_or(table.table), table.table};
  if (const WithQuery* query = find_with_query(bind_context_.with, table.table))
    return bind_with_query(*query, std::move(named));
  for (const auto& [name, rows] : bind_context_.context().virtual_tables) {
    if (name != table.table) continue;
    auto shared = std::make_shared<SharedRows>(SharedRows{{}, std::vector(rows->num_columns(), true), rows});
    return add_shared_rows(std::move(shared), *rows->schema(), std::move(named));
  }
  auto found = bind_context_.memo->find(table.table);
  if (auto* stored = std::get_if<StoredTable>(&found)) return add_stored_table(std::move(*stored), std::move(named));
  bind_view(*std::get<StatementMemo::View>(found), std::move(named));
}

void SelectBinder::bind_with_query(const WithQuery& query, NamedSource named) {
  bool only_reader = !query.shared && !bind_context_.may_repeat && query.references() == 1;
  if (!only_reader && !query.shared) {
    auto shared = std::make_shared<SharedRows>();
    BoundQuery& body = shared->query.emplace();
    body.select = bind_with_body(query, {bind_context_.memo, &body.slots});
    shared->is_read.resize(body.select->output.size());
    query.schema = output_schema(*body.select, body.slots);
    query.is_inlined = only_selects_and_filters(body);
    query.shared = std::move(shared);
  }
  if (only_reader || query.is_inlined)
    return add_derived_table(bind_with_body(query, {bind_context_.memo, bind_context_.slots}), std::move(named));
  add_shared_rows(query.shared, *query.schema, std::move(named));
}

void SelectBinder::bind_view(const sql::SelectStatement& view, NamedSource named) {
  auto& open_views = bind_context_.memo->open_views;
  if (std::ranges::count(open_views, &view))
    throw Error{ErrorKind::invalid_input, "View '", named.table, "' is made of itself; drop it and create it anew"};
  open_views.push_back(&view);
  SelectPtr select = bind_select(view, {bind_context_.memo, bind_context_.slots});
  open_views.pop_back();
  add_derived_table(std::move(select), std::move(named));
}

void SelectBinder::bind_lateral_view(const sql::FromItem& item) {
  if (select_->sources.empty()) throw Error{ErrorKind::invalid_input, "LATERAL VIEW requires a base FROM source"};
  if (auto* view = item.as<sql::LateralExplode>())
    return bind_explode(*view->expr, view->outer, {view->table_alias}, {}, view->column_alias);
  if (auto* view = item.as<sql::LateralPosExplode>())
    return bind_explode(*view->expr, view->outer, {view->table_alias}, view->position_alias, view->column_alias);
  bind_stack(*item.as<sql::LateralStack>());
}

void SelectBinder::bind_explode(const sql::SqlExpr& expr, bool outer, NamedSource named, const sql::Alias& position,
                                const std::string& element) {
  BoundPtr text = bind_value(expr, Clause::rows);
  if (text->kind() != Kind::text && text->kind() != Kind::null)
    throw Error{ErrorKind::invalid_data, position ? "POSEXPLODE" : "EXPLODE",
                " currently requires a string or SPLIT result"};
  Explode explode{slots().computing(convert(text, arrow::utf8())), outer};
  if (position) named.add_column(*position, slots().add({arrow::int64()}), arrow::int64());
  named.add_column(element, slots().add({arrow::utf8()}), arrow::utf8());
  add_source({explode}, std::move(named));
}

void SelectBinder::bind_stack(const sql::LateralStack& view) {
  size_t width = view.column_aliases.size();
  if (view.rows == 0 || width == 0 || view.values.size() % width || view.values.size() / width != view.rows)
    throw Error{ErrorKind::invalid_input, "Invalid STACK shape"};

  Stack stack{std::vector<Slots>(view.rows)};
  NamedSource named{view.table_alias};
  for (size_t column = 0; column < width; ++column) {
    std::vector<BoundPtr> values;
    for (size_t row = 0; row < view.rows; ++row)
      values.push_back(bind_value(*view.values[row * width + column], Clause::lateral_view));
    TypePtr type = common_type(values);
    for (size_t row = 0; row < view.rows; ++row)
      stack.rows[row].push_back(slots().computing(convert(values[row], type)));
    named.add_column(view.column_aliases[column], slots().add({type}), type);
  }
  add_source({std::move(stack)}, std::move(named));
}

void SelectBinder::add_stored_table(StoredTable table, NamedSource named) {
  const std::vector<Column>& columns = table.snapshot->schema->columns;
  named.columns.reserve(columns.size() + 1);
  named.slots.reserve(columns.size() + 1);
  named.add_column(std::string(kIdColumnName), slots().add({arrow::int64()}), arrow::int64());
  for (const Column& column : columns) {
    TypePtr type = column.arrow_type();
    named.add_column(column.name,
                     slots().add({.type = type, .is_dimensionless_vector = is_dimensionless_vector(column)}), type);
  }
  add_source({std::move(table)}, std::move(named));
}

void SelectBinder::add_derived_table(SelectPtr select, NamedSource named) {
  for (const OutputColumn& column : select->output)
    named.add_column(column.name, column.slot, slots()[column.slot].type);
  add_source({DerivedTable{std::move(select)}}, std::move(named));
}

void SelectBinder::add_shared_rows(std::shared_ptr<SharedRows> rows, const arrow::Schema& schema, NamedSource named) {
  for (const auto& field : schema.fields())
    named.add_column(field->name(), slots().add({field->type()}), field->type());
  named.shared = rows.get();
  add_source({std::move(rows)}, std::move(named));
}

void SelectBinder::add_source(BoundSource source, NamedSource named) {
  if (source.columns.empty()) source.columns = named.slots;
  select_->sources.push_back(std::move(source));
  columns_.add(std::move(named));
}

}  // namespace quorvane
