// INSERT … VALUES, DEFAULT VALUES and SELECT.

#include <arrow/record_batch.h>

#include "base/error.h"
#include "data/coerce.h"
#include "data/defaults.h"
#include "query/ast/forms.h"
#include "query/executor/statements/change_rows.h"
#include "query/executor/statements/insert_columns.h"
#include "query/executor/statements/statements.h"
#include "storage/table/table_writer.h"

namespace quorvane {
namespace {

BatchPtr row_of_defaults(const TableSchema& schema, Instant now) {
  TargetColumns targets = target_columns(std::nullopt, schema);
  std::vector<ArrayPtr> cells;
  for (const Column* column : targets) cells.push_back(coerce_repeated(default_value_of(*column, now), 1, *column));
  return rows_of_arrays(std::move(cells), 1, targets);
}

BatchPtr rows_by_position(const BatchPtr& source, const sql::InsertSelect& insert, const TableSchema& schema) {
  if (source->num_rows() == 0) return nullptr;
  size_t wanted = insert.columns ? insert.columns->size() : schema.columns.size();
  if (source->columns().size() != wanted)
    throw Error{ErrorKind::invalid_input,
                "INSERT SELECT returns ",
                source->num_columns(),
                " columns but target has ",
                wanted,
                " columns"};
  return rows_of_arrays(source->columns(), source->num_rows(), target_columns(insert.columns, schema));
}

/// Returns the one row of VALUES with a coerced value for each column of the table. Returns nothing if it needs a
/// default or is wrong, which the general path then reports.
std::optional<std::vector<Value>> complete_row(const sql::Insert& insert, const TableSchema& schema) try {
  const std::span<const Value> given = insert.values.row(0);
  const TargetColumns targets = target_columns(insert.columns, schema);
  if (given.empty() || given.size() != targets.size()) return std::nullopt;
  auto has_default = [](const Column& column) { return column.constraints.default_value.has_value(); };
  if (targets.size() < schema.columns.size() && std::ranges::any_of(schema.columns, has_default)) return std::nullopt;
  std::vector<Value> row(schema.columns.size());
  auto store = [&](size_t i, const Value& value) {
    row[targets[i] - schema.columns.data()] = coerce(value, *targets[i]);
  };
  for (size_t i = 0; i < given.size(); ++i) store(i, given[i]);
  for (const auto& [i, text] : insert.values.spellings)
    if (is_text(targets[i]->type)) store(i, Value::string(text));
  return row;
} catch (const Error&) {
  return std::nullopt;
}

bool try_insert_one_row(const TableRef& target, const sql::Insert& insert, ExecutorContext& context) {
  if (context.transaction || insert.values.size() != 1 || !insert.values.defaults.empty()) return false;
  TableWriter writer(target.table(), context);
  std::optional<std::vector<Value>> row = complete_row(insert, *writer.schema());
  if (!row || !writer.try_insert_row(*row)) return false;
  writer.publish();
  context.written_tables.push_back(writer.table().shared_from_this());
  return true;
}

/// Returns the SELECT with each parameter that is a whole item, and fills a text column, as the text that was sent.
sql::SelectStatement with_text_parameters(sql::SelectStatement select, const std::vector<bool>& takes_text) {
  if (select.columns.size() != takes_text.size()) return select;  // A star hides which item fills which column.
  for (size_t i = 0; i < takes_text.size(); ++i) {
    auto* item = std::get_if<sql::Expression>(&select.columns[i].kind);
    const auto* literal = item ? item->expr->as<sql::Literal>() : nullptr;
    if (literal && literal->spelling && takes_text[i])
      item->expr = sql::make_expr(sql::Literal{Value::string(*literal->spelling)});
  }
  return select;
}

sql::SqlStatement with_text_parameters(sql::SqlStatement query, const std::vector<bool>& takes_text) {
  auto rewrite = [&]<class T>(sql::Node<T>& node) {
    node = sql::make_node<T>(with_text_parameters(*node, takes_text));
  };
  if (const auto* select = query.as<sql::SelectStatement>()) return with_text_parameters(*select, takes_text);
  if (auto* with = std::get_if<sql::Cte>(&query.kind)) rewrite(with->main);
  if (auto* chain = std::get_if<sql::UnionStatement>(&query.kind)) {
    rewrite(chain->first);
    for (sql::SetOperation& operation : chain->rest) rewrite(operation.operand);
  }
  return query;
}

/// Tells for each target column whether it holds text. A missing table or column is reported after the query has run.
std::vector<bool> text_targets(const TableRef& target, const sql::InsertSelect& insert) try {
  const SchemaPtr schema = target.table()->schema();
  std::vector<bool> takes_text;
  for (const Column* column : target_columns(insert.columns, *schema)) takes_text.push_back(is_text(column->type));
  return takes_text;
} catch (const Error&) {
  return {};
}

}  // namespace

ExecutionResult execute_insert(const sql::Insert& insert, ExecutorContext& context) {
  const TableRef target = context.session.resolve(insert.table);
  if (try_insert_one_row(target, insert, context)) return ExecutionResult::count(1);
  auto rows = [&](const TableSchema& schema) {
    if (insert.columns && insert.columns->empty()) return row_of_defaults(schema, context.now);
    return rows_of_values(insert.values, target_columns(insert.columns, schema), context.now);
  };
  return insert_rows(target, rows, context);
}

ExecutionResult execute_insert_select(const sql::InsertSelect& insert, ExecutorContext& context) {
  TableRef target = context.session.resolve(insert.table);
  auto insert_result = [&](const BatchPtr& result) {
    auto rows = [&](const TableSchema& schema) { return rows_by_position(without_ids(result), insert, schema); };
    return insert_rows(target, rows, context);
  };
  // A lone star gives the columns that it gives to CREATE TABLE AS, among them the ids of joined tables.
  const auto* select = insert.query->as<sql::SelectStatement>();
  const ColumnsBy columns_by = select && sql::is_lone_star(*select) ? ColumnsBy::stored_name : ColumnsBy::position;
  const sql::SqlStatement query = with_text_parameters(*insert.query, text_targets(target, insert));
  return with_query_result(target, query, columns_by, insert_result, context);
}

}  // namespace quorvane
