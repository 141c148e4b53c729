#include "query/executor/describe.h"

#include <arrow/record_batch.h>

#include <algorithm>

#include "query/ast/walk.h"
#include "query/executor/dispatch.h"
#include "query/executor/execute_sql.h"
#include "query/executor/select/query.h"
#include "query/executor/statements/statements.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {
namespace {

/// A table name as a query writes it, and the schema that it led to.
struct TableDependency {
  std::string name;
  SchemaPtr schema;
};

/// Runs `step` as a statement, so that it sees the tables as the session's transaction does.
ArrowSchemaPtr as_statement(ExecutorContext& context, FunctionRef<ArrowSchemaPtr()> step) {
  ArrowSchemaPtr schema;
  auto statement = [&] {
    schema = step();
    return ExecutionResult{};
  };
  execute_as_statement(statement, context);
  return schema;
}

bool changes_fts_index(const sql::SqlStatement& statement) {
  return statement.is<sql::CreateFtsIndex>() || statement.is<sql::DropFtsIndex>() ||
         statement.is<sql::AlterFtsIndexEnable>() || statement.is<sql::AlterFtsIndexDisable>();
}

ArrowSchemaPtr result_schema(const sql::SqlStatement& statement, ExecutorContext& context) {
  if (is_query(statement)) return describe_query(statement, context);
  // Running a report is a harmless way to learn its columns.
  if (is_report(statement)) return result_to_record_batch(execute_statement(statement, context))->schema();
  if (statement.is<sql::AnalyzeTable>()) return analyze_table_schema();
  if (changes_fts_index(statement)) return fts_status_schema();
  if (statement.is<sql::Explain>()) return arrow::schema({arrow::field("plan", arrow::utf8(), false)});
  return result_to_record_batch(ExecutionResult::count(0))->schema();
}

/// Returns null if the name is not that of a table.
SchemaPtr schema_of_table(std::string_view name, ExecutorContext& context) {
  try {
    SnapshotPtr snapshot = context.snapshot(context.session.resolve(name));
    return snapshot ? snapshot->schema : nullptr;
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::invalid_input) throw;
    return nullptr;  // A view or a WITH query may have a name that no table can have.
  }
}

/// Returns nothing unless the statement, which has just been bound, is a query that reads only tables that it names.
std::optional<std::vector<TableDependency>> dependencies_of(const sql::SqlStatement& statement,
                                                            ExecutorContext& context) {
  const std::optional<TableRef> current = context.session.current_table();
  if (!is_query(statement) || (current && context.has_read(*current))) return std::nullopt;

  bool reads_only_tables = true;
  std::vector<TableDependency> tables;
  sql::for_each_expr(statement, [&](const sql::SqlExpr& expr) {
    if (expr.is<sql::Variable>()) reads_only_tables = false;
    return sql::Walk::inside;
  });
  sql::for_each_from_item(statement, [&](const sql::FromItem& item) {
    if (item.is<sql::Subquery>()) return;
    const auto* named = item.as<sql::NamedTable>();
    if (SchemaPtr schema = named ? schema_of_table(named->table, context) : nullptr)
      tables.push_back({named->table, std::move(schema)});
    else
      reads_only_tables = false;
  });
  return reads_only_tables ? std::optional(std::move(tables)) : std::nullopt;
}

}  // namespace

ArrowSchemaPtr describe_statement(const sql::SqlStatement& statement, ExecutorContext& context) {
  return as_statement(context, [&] { return result_schema(statement, context); });
}

struct ResultSchemaCache::Entry {
  ArrowSchemaPtr result;
  std::vector<TableDependency> tables;

  bool is_valid(ExecutorContext& context) const {
    return std::ranges::all_of(tables, [&](const TableDependency& table) {
      const SchemaPtr now = schema_of_table(table.name, context);
      return now && (now == table.schema || *now == *table.schema);
    });
  }
};

ArrowSchemaPtr ResultSchemaCache::describe(std::string_view key, FunctionRef<sql::SqlStatement()> parse,
                                           ExecutorContext& context) {
  std::string full_key = concat(context.session.current_database()->directory().native(), '\0', key);
  std::unique_lock lock(mutex_);
  auto found = entries_.find(full_key);
  const std::shared_ptr<const Entry> entry = found == entries_.end() ? nullptr : found->second;
  lock.unlock();

  return as_statement(context, [&] {
    if (entry && entry->is_valid(context)) return entry->result;
    const sql::SqlStatement statement = parse();
    ArrowSchemaPtr result = result_schema(statement, context);
    if (auto tables = dependencies_of(statement, context)) {
      lock.lock();
      if (entries_.size() >= capacity_) entries_.clear();
      entries_[std::move(full_key)] = std::make_shared<Entry>(result, *std::move(tables));
      lock.unlock();
    }
    return result;
  });
}

}  // namespace quorvane
