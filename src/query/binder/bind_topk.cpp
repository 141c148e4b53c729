// The two ways to write a vector search. Both become one source: the k nearest rows of an inner SELECT.
//
//   SELECT … FROM topk_distance(column, [1, 0], k, 'l2') WHERE …                 WHERE filters the hits.
//   SELECT explode_rename(topk_distance(…), 'id', 'distance') FROM t WHERE …     WHERE selects the candidates.
#include <arrow/type.h>

#include "query/binder/binder.h"

namespace quorvane {
namespace {

constexpr std::string_view kDistanceName = "dist";

PreparedQuery prepare_query(const std::vector<double>& written, std::string_view keyword) {
  const std::optional<VectorMetric> metric = parse_vector_metric(keyword);
  if (!metric) throw Error{ErrorKind::invalid_input, "topk_distance: unknown metric '", keyword, "'"};
  std::vector<float> values(written.begin(), written.end());
  if (!is_searchable(values))
    throw Error{ErrorKind::invalid_input,
                "topk_distance: query vector must be non-empty and contain only finite values"};
  return {std::move(values), *metric};
}

}  // namespace

const sql::ExplodeRename* as_topk_explode(const sql::SelectStatement& statement) {
  if (statement.columns.size() != 1 || !statement.joins.empty()) return nullptr;
  if (!statement.from || !statement.from->is<sql::NamedTable>()) return nullptr;
  const auto* item = statement.columns.front().as<sql::Expression>();
  const auto* explode = item ? item->expr->as<sql::ExplodeRename>() : nullptr;
  return explode && explode->inner->is<sql::TopkDistance>() && explode->names.size() >= 2 ? explode : nullptr;
}

void SelectBinder::bind_topk_table(const sql::TopkDistanceTable& call) {
  const TableRef table = bind_context_.memo->current_table();
  if (!bind_context_.context().snapshot(table))
    throw Error{ErrorKind::not_found, "topk_distance: table '",
                (table.database->directory() / concat(table.name, ".vrel")).string(), "' does not exist"};
  NearestRows search{.shape = NearestRows::Shape::table, .query = prepare_query(call.query, call.metric), .k = call.k};

  auto rows = std::make_unique<SelectBinder>(bind_context_);
  rows->add_stored_table(bind_context_.memo->stored_table(table), {table.name, table.name});
  add_nearest_rows(std::move(search), *rows, call.col, {call.alias.value_or(""), table.name});
}

void SelectBinder::bind_topk_explode(const sql::SelectStatement& statement, ColumnsBy columns_by) {
  const sql::ExplodeRename& explode = *as_topk_explode(statement);
  const auto& call = *explode.inner->as<sql::TopkDistance>();
  auto rows = std::make_unique<SelectBinder>(bind_context_);
  rows->bind_source(*statement.from);
  NearestRows search{
      .shape = NearestRows::Shape::explode, .query = prepare_query(call.query, call.metric), .k = call.k};
  if (!statement.where_clause && std::holds_alternative<StoredTable>(rows->select_->sources.front().rows))
    search.scoring = Scoring::quantized;
  rows->bind_where(statement.where_clause);
  const NamedSource& searched = rows->columns_.sources().front();
  add_nearest_rows(std::move(search), *rows, call.col, {searched.label, searched.table});

  sql::SelectStatement over_hits = statement;
  over_hits.columns = {{sql::ColumnAlias{{{}, std::string(kIdColumnName)}, explode.names[0]}},
                       {sql::ColumnAlias{{{}, std::string(kDistanceName)}, explode.names[1]}}};
  bind_after_where(over_hits, columns_by);
  for (OutputColumn& column : select_->output) column.nullable = false;
}

/// `rows` has bound one source and its conditions. The hits have the columns of that source, then their distance.
void SelectBinder::add_nearest_rows(NearestRows search, SelectBinder& rows, const sql::Name& column,
                                    NamedSource named) {
  const NamedSource& searched = rows.columns_.sources().front();
  search.column_name = column.text();
  if (const SourceColumn vectors = rows.columns_.find(column)) search.vectors = vectors.use();

  const SourceColumn id = column_of(searched, kIdColumnName);
  if (!id || id->type->id() != arrow::Type::INT64) {
    search.row_number = slots().add({arrow::int64()});
    named.add_column(std::string(kIdColumnName), *search.row_number, arrow::int64());
  }
  for (SourceColumn own{&searched}; own.position < searched.columns.size(); ++own.position)
    named.add_column(own->name == kDistanceName ? own.labelled_name() : own->name, own.use(), own->type);
  search.distance = slots().add({arrow::float64()});
  named.add_column(std::string(kDistanceName), search.distance, arrow::float64());

  search.rows = rows.finish();
  add_source({std::move(search)}, std::move(named));
}

}  // namespace quorvane
