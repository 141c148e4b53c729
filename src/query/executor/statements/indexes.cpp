// CREATE INDEX, DROP INDEX and REINDEX.

#include "query/executor/statements/statements.h"
#include "storage/index/index_manager.h"

namespace quorvane {
namespace {

IndexKind index_kind(const std::optional<std::string>& word) {
  if (!word || word == "HASH") return IndexKind::hash;
  if (word == "BTREE" || word == "B-TREE" || word == "B_TREE") return IndexKind::btree;
  throw Error{ErrorKind::invalid_input, "Unknown index type: ", *word, ". Use HASH or BTREE"};
}

}  // namespace

ExecutionResult execute_create_index(const sql::CreateIndex& statement, ExecutorContext& context) {
  if (statement.columns.empty()) throw Error{ErrorKind::invalid_input, "CREATE INDEX requires at least one column"};
  IndexDefinition index{statement.name, statement.columns, index_kind(statement.index_type), statement.unique};
  TablePtr table = context.session.resolve(statement.table).table();
  std::optional<uint64_t> rows = IndexManager(*table).create(std::move(index), context);
  if (!rows && !statement.if_not_exists)
    throw Error{ErrorKind::invalid_input,      "Index '",       statement.name,
                "' already exists on table '", statement.table, "'"};
  return ExecutionResult::count(rows.value_or(0));
}

ExecutionResult execute_drop_index(const sql::DropIndex& statement, ExecutorContext& context) {
  auto [database, name] = context.session.resolve(statement.table);
  TablePtr table = database->find_table(name);
  if (!(table && IndexManager(*table).drop(statement.name, context)) && !statement.if_exists)
    throw Error{ErrorKind::not_found, "Index '", statement.name, "' not found on table '", statement.table, "'"};
  return ExecutionResult::count(0);
}

ExecutionResult execute_reindex(const sql::Reindex& statement, ExecutorContext& context) {
  TablePtr table = context.session.resolve(statement.table).table();
  return ExecutionResult::count(IndexManager(*table).rebuild(context));
}

}  // namespace quorvane
