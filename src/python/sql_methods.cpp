// The methods that take SQL. They see the connection's transaction and join it, except for the two that delete.
// Failures are RuntimeErrors.

#include <arrow/record_batch.h>

#include <algorithm>

#include "base/parallel.h"
#include "data/storage_error.h"
#include "python/answers.h"
#include "python/connection.h"
#include "python/selections.h"
#include "python/values.h"
#include "query/executor/execute_sql.h"
#include "query/executor/preparse_paths.h"
#include "query/executor/select/query.h"
#include "query/executor/statements/delete.h"
#include "query/executor/statements/transaction_control.h"
#include "query/expressions/variables.h"
#include "query/parser/parse.h"
#include "query/session/statement_cache.h"

namespace quorvane::python {
namespace {

// Whole texts

ExecutionResult run(Session& session, const SqlText& text) {
  ExecutorContext context(session);
  return execute_sql(text, context);
}

/// Makes the table current that a lone CREATE TABLE has named.
ExecutionResult run_and_select(Session& session, const SqlText& text) {
  ExecutionResult result = run(session, text);
  const std::optional<DdlTarget>& target = text.signature().target;
  if (target && target->action == DdlAction::Create && text.statements().size() == 1)
    session.use_table(session.resolve(target->table));
  return result;
}

BatchPtr run_text(Connection& connection, std::string_view text) {
  return without_gil([&] { return result_to_record_batch(run(connection.session, *sql_text(text))); });
}

/// Returns the name under which `execute` reports the count of a text, or null if it reports none.
const char* count_name(const SqlText& text, bool in_transaction) {
  if (text.signature().write) return in_transaction ? "rows_buffered" : "rows_affected";
  if (text.signature().is_plain_read()) return "rows_affected";
  const std::vector<sql::SqlStatement>& statements = text.statements();
  if (statements.size() != 1) return "rows_affected";
  const sql::SqlStatement& statement = statements[0];
  if (statement.is<sql::BeginTransaction>()) return "txn_id";
  if (statement.is<sql::Commit>() && in_transaction) return "rows_applied";
  if (controls_transaction(statement)) return nullptr;
  return in_transaction && changes_rows(statement) ? "rows_buffered" : "rows_affected";
}

Object execute(Connection& connection, std::string_view text) {
  Session& session = connection.session;
  std::optional<PlainRows> few_rows;
  const char* name = nullptr;
  ExecutionResult result;
  without_gil([&] {
    const auto statement = sql_text(text);
    if (statement->signature().is_plain_read()) {
      ExecutorContext context(session);
      auto read = [&](const FoundRows& found) {
        if (count_rows(found.rows) <= PlainRows::kMostRows) {
          few_rows = read_plain_rows(found);
        } else {
          result.batch = found.to_batch(context);
        }
      };
      if (try_preparse_read(statement->signature(), read, context)) return;
    }
    bool in_transaction = session.transaction().id().has_value();
    name = count_name(*statement, in_transaction);
    if (name || in_transaction) result = run_and_select(session, *statement);
  });
  if (few_rows) return columns_result(*few_rows);
  if (result.batch) return columns_result(columns_to_py_dict(*result.batch));
  return count_result(name, result.affected);
}

Object execute_pylist(Connection& connection, std::string_view text) {
  return columns_to_py_dict(*run_text(connection, text));
}

ExportedBatch execute_arrow_ffi(Connection& connection, std::string_view text) {
  return export_batch(*run_text(connection, text));
}

void free_arrow_ffi(Connection&, uint64_t schema, uint64_t array) { free_exported_batch({schema, array}); }

BufferPtr execute_arrow_ipc(Connection& connection, std::string_view text) {
  return without_gil(
      [&] { return serialize_ipc(*result_to_record_batch(run_and_select(connection.session, *sql_text(text)))); });
}

/// Runs a text that controls its own transaction. The connection's is shared by all texts, so it gets another session.
ExecutionResult run_self_contained(Session& connection, const SqlText& text) {
  Session session(connection.root(), connection.durability());
  session.use_database(connection.current_database());
  session.use_table(connection.current_table());
  session.borrow_temporary_database(connection.temporary_database());
  ExecutionResult result = run(session, text);
  if (session.transaction().id())
    throw Error{ErrorKind::invalid_input,
                "execute_batch runs its texts in no fixed order and cannot control a transaction that spans them: "
                "end the text with COMMIT, or send it through execute"};
  return result;
}

BufferPtr run_in_batch(Session& session, std::string_view text) {
  const auto parsed = sql_text(text);
  const bool has_own_transaction =
      !parsed->signature().is_plain_read() && std::ranges::any_of(parsed->statements(), controls_transaction);
  return serialize_ipc(
      *result_to_record_batch(has_own_transaction ? run_self_contained(session, *parsed) : run(session, *parsed)));
}

std::vector<BufferPtr> execute_batch(Connection& connection, const std::vector<std::string>& texts) {
  return without_gil([&] {
    std::vector<BufferPtr> streams(texts.size());
    std::vector<std::exception_ptr> failures(texts.size());
    const SqlVariables variables = thread_variables();
    CallContext context;
    parallel_for(context, texts.size(), [&](size_t i) {
      try {
        BorrowedVariables borrowed(variables);
        streams[i] = run_in_batch(connection.session, texts[i]);
      } catch (...) {
        failures[i] = std::current_exception();
      }
    });
    for (const std::exception_ptr& failure : failures) {
      if (failure) std::rethrow_exception(failure);
    }
    return streams;
  });
}

std::string_view route_family(Connection&, std::string_view text) {
  return query_route_family(SqlText(text).signature());
}

// Filters of the current table

/// Runs `body(const TableRef&, ExecutorContext&)` as one statement of the session.
template <class Body>
ExecutionResult run_on_table(Connection& connection, const TableRef& table, PyObject* failure, Body body) {
  auto as_statement = [&](Table&, CallContext&) {
    ExecutorContext context(connection.session);
    return execute_as_statement([&] { return body(table, context); }, context);
  };
  return on_table(connection, table, as_statement, failure);
}

BatchPtr select_where(Connection& connection, std::string_view filter, std::optional<uint64_t> limit) {
  auto select = [&](const TableRef& table, ExecutorContext& context) {
    sql::SelectStatement statement = sql::parse_filter(filter);
    if (limit) statement.limit = std::min(*limit, statement.limit.value_or(*limit));
    return ExecutionResult::rows(run_query_on(table, statement, context));
  };
  return run_on_table(connection, resolve_current_table_path(connection), PyExc_RuntimeError, select).batch;
}

Object query(Connection& connection, std::string_view filter, std::optional<uint64_t> limit) {
  return rows_to_py_list(*select_where(connection, filter, limit));
}

ExportedBatch export_unless_empty(const BatchPtr& batch) {
  return batch && batch->num_rows() > 0 ? export_batch(*batch) : ExportedBatch{};
}

ExportedBatch query_arrow_ffi(Connection& connection, std::string_view filter, std::optional<uint64_t> limit) {
  return export_unless_empty(select_where(connection, trim(filter).empty() ? "1=1" : filter, limit));
}

/// Acts at once, outside the connection's transaction, as the other write methods do.
uint64_t delete_rows(Connection& connection, std::optional<std::string_view> filter) {
  const TableRef table = resolve_current_table_path(connection);
  return on_table(connection, table, [&](Table&, CallContext& method) {
    ExecutorContext context(connection.session);
    context.lock_deadline = method.lock_deadline;
    return quorvane::delete_where(table, filter ? sql::parse_condition(*filter) : nullptr, context).affected;
  });
}

uint64_t delete_where(Connection& connection, std::string_view filter) { return delete_rows(connection, filter); }

uint64_t delete_all(Connection& connection) { return delete_rows(connection, {}); }

// Fast paths for one shape of statement each. They leave all others, and all errors, to `execute`.

/// Runs `attempt` without the interpreter lock, and ignores its error.
void try_fast_path(std::string_view text, FunctionRef<void(const SqlText&)> attempt) {
  without_gil([&] {
    try {
      attempt(*sql_text(text));
    } catch (const Error&) {
    }
  });
}

ExportedBatch execute_like_ffi(Connection& connection, std::string_view text) {
  BatchPtr rows;
  try_fast_path(text, [&](const SqlText& statement) {
    if (statement.signature().kind == SignatureKind::LikeScan) rows = run(connection.session, statement).batch;
  });
  return export_unless_empty(rows);
}

std::optional<Object> execute_pk(Connection& connection, std::string_view text) {
  std::optional<SingleRow> row;
  BatchPtr rows;
  try_fast_path(text, [&](const SqlText& statement) {
    const QuerySignature& lookup = statement.signature();
    if (lookup.ids.empty()) return;
    ExecutorContext context(connection.session);
    auto read = [&](const FoundRows& found) {
      if (lookup.kind == SignatureKind::IdSetLookup || lookup.kind == SignatureKind::IdSetLookupColumns) {
        rows = read_every_id(*found.snapshot, row_ids_from(lookup.ids), lookup.column_names(), context);
      } else if (!found.rows.empty()) {
        row = SingleRow{read_plain_rows(found)};
      }
    };
    try_preparse_read(lookup, read, context);
  });
  if (row) return Dict().set("row", *row);
  if (rows) return Dict().set("columns_dict", columns_to_py_dict(*rows));
  return {};
}

/// Returns a SELECT of the list alone, if the text is one SELECT of plain aggregates from a table with at most a WHERE.
std::optional<sql::SelectStatement> plain_aggregates(std::span<const sql::SqlStatement> statements) {
  const auto* select = statements.size() == 1 ? statements[0].as<sql::SelectStatement>() : nullptr;
  auto is_plain = [](const sql::SelectColumn& item) {
    return item.is<sql::Aggregate>() && !item.as<sql::Aggregate>()->distinct;
  };
  const bool has_shape = select && select->from && select->from->is<sql::NamedTable>() && select->joins.empty() &&
                         !select->distinct && select->group_by.empty() && !select->having && select->order_by.empty() &&
                         !select->limit && !select->offset && std::ranges::all_of(select->columns, is_plain);
  if (!has_shape) return {};
  return sql::SelectStatement{.columns = select->columns};
}

std::optional<Object> execute_filtered_numeric_agg(Connection& connection, std::string_view text,
                                                   std::string_view table_name, const std::string& column,
                                                   std::string_view op, const Number& number) {
  auto comparison = parse_comparison(column, op, number.value);
  if (table_name.empty() || column.empty() || !comparison) return {};
  std::optional<sql::SelectStatement> aggregates;
  try_fast_path(text, [&](const SqlText& statement) { aggregates = plain_aggregates(statement.statements()); });
  if (!aggregates) return {};

  TableRef current = resolve_current_table_path(connection);
  auto aggregate = [&](const TableRef&, ExecutorContext& context) -> ExecutionResult {
    if (!current.database->find_table(current.name)) throw table_not_found(current.name);
    try {
      bool is_current = equals_ignoring_case(without_quotes(table_name), "default");
      TableRef table = is_current ? current : connection.session.resolve(table_name);
      if (SnapshotPtr snapshot = context.snapshot(table))
        aggregates->where_clause = as_expression(*comparison, *snapshot->schema);
      if (aggregates->where_clause) return ExecutionResult::rows(run_query_on(table, *aggregates, context));
    } catch (const Error& error) {
      if (error.kind() == ErrorKind::io) throw;
    }
    return {};
  };
  BatchPtr row = run_on_table(connection, current, PyExc_OSError, aggregate).batch;
  return row ? std::optional(columns_result(columns_to_py_dict(*row))) : std::nullopt;
}

}  // namespace

std::vector<Callable> sql_methods() {
  return {
      method<execute>("execute(sql)",
                      "Run SQL statements, separated by semicolons, and return the result of the last.\n\n"
                      "Rows come under 'columns_dict', as a list for each column. The count of a write is\n"
                      "result['rows'][0][0]. Raises RuntimeError if a statement fails."),
      method<execute_batch>("execute_batch(queries)",
                            "Run SQL texts in parallel, in no fixed order, and return an Arrow IPC stream for\n"
                            "each.\n\n"
                            "If some fail, the others still run, and the first failure is raised as a\n"
                            "RuntimeError."),
      method<execute_pylist>(
          "_execute_pylist(sql)",
          "Run a SQL text and return a dict with a list for each column. Raises what execute() does."),
      method<execute_arrow_ffi>("_execute_arrow_ffi(sql)",
                                "Run a SQL text and return the addresses (schema, array) of its result in Arrow's C\n"
                                "data interface.\n\n"
                                "Free them with _free_arrow_ffi(). Raises RuntimeError if a statement fails."),
      method<execute_arrow_ipc>("_execute_arrow_ipc(sql)",
                                "Run a SQL text and return its result as the bytes of an Arrow IPC stream.\n\n"
                                "Raises RuntimeError if a statement fails."),
      method<free_arrow_ffi>("_free_arrow_ffi(schema_ptr, array_ptr)",
                             "Free the two structures of an exported result. A batch that was imported from them\n"
                             "stays valid.\n\n"
                             "Raises ValueError for addresses that were not exported or are freed already."),
      method<route_family>("_query_route_family(sql)",
                           "Return the name of the family of statements that a SQL text belongs to, without\n"
                           "running it."),
      method<query>("query(where_clause, limit=None)",
                    "Return the rows of the current table that pass a SQL condition, each as a dict.\n\n"
                    "Raises RuntimeError for a faulty condition."),
      method<query_arrow_ffi>("_query_arrow_ffi(where_clause, limit=None)",
                              "Like query(), but return Arrow addresses as _execute_arrow_ffi() does, or (0, 0)\n"
                              "without rows."),
      method<delete_where>("delete_where(where_clause)",
                           "Delete the rows of the current table that pass a SQL condition, and return their\n"
                           "number.\n\n"
                           "It acts at once, outside any transaction. Raises OSError for a faulty condition."),
      method<delete_all>("delete_all()",
                         "Delete every row of the current table at once, outside any transaction, and return\n"
                         "their number."),
      method<execute_like_ffi>("_execute_like_ffi(sql)",
                               "Run SELECT * FROM t WHERE s LIKE '...' as _execute_arrow_ffi() does.\n\n"
                               "Returns (0, 0) for any other text, after an error, and without rows."),
      method<execute_pk>("execute_pk(sql)",
                         "One FFI call that classifies and direct-reads primary-key lookups.\n"
                         "Returns `None` when the general executor must handle the statement."),
      method<execute_filtered_numeric_agg>(
          "execute_filtered_numeric_agg(sql, table, filter_column, op, value)",
          "Compute the plain aggregates of a SELECT over the rows of `table` whose column is\n"
          "`op` a number.\n\n"
          "The arguments replace the text's own FROM and WHERE. Returns what execute() does, or\n"
          "None for any other shape of statement."),
  };
}

}  // namespace quorvane::python
