// The state of a `VrelStorage` object, and the wrappers through which its methods call the engine.
//
// A method converts its arguments, releases the interpreter lock, calls the engine, and converts the result. No lock
// of the engine is taken while the interpreter lock is held, and none is held while Python code may run.
#pragma once

#include <set>

#include "python/methods.h"
#include "query/session/executor_context.h"
#include "storage/table/table.h"

namespace quorvane::python {

/// The table that a write goes to, with the schema that its Python values are coerced to.
struct Destination {
  TableRef table;
  SchemaPtr schema;
};

struct Connection {
  Connection(DatabasePtr root, DurabilityLevel durability) : session(std::move(root), durability) {}

  Session session;

  // The interpreter lock guards the rest.

  /// Where the last row went. The next insert assumes that the schema is unchanged, which saves looking it up.
  std::optional<Destination> last_destination;

  /// Set by `_init_fts`, without which the full-text methods do nothing.
  bool fts_initialized = false;

  // Settings that are kept only so that their getters can report them.
  std::string database_name;
  std::set<std::string> memory_databases = {"default"};
  AutoFlush auto_flush{.rows = 0, .bytes = 0};
};

/// Returns the database directory for the path of a table file. A path in memory without a folder is its own.
Path folder_of_table(Path file);

/// The context of a method that runs no SQL. It waits at most 30 seconds for a table lock.
struct MethodContext : CallContext {
  explicit MethodContext(const Connection&);
};

/// Runs `body(CallContext&)` without the interpreter lock. An Error from storage becomes an OSError.
template <class Body>
decltype(auto) in_storage(const Connection& connection, Body&& body) {
  return without_gil([&]() -> decltype(auto) {
    MethodContext context(connection);
    return raising(PyExc_OSError, [&]() -> decltype(auto) { return body(context); });
  });
}

// These need no interpreter lock, and throw a ValueError if there is no such table or no table can have the name.

/// Finds a temporary table, else one of the current database, else the one that "db.t" spells out.
TableRef resolve_named_table(const Connection&, std::string_view name);

/// Returns the current table without checking that it still exists; `on_table` does that.
TableRef resolve_current_table_path(const Connection&);

/// Throws the ValueError for a missing table if that caused the error, else an exception of the class `failure`.
[[noreturn]] void raise_table_error(const TableRef&, const Error&, PyObject* failure);

/// Runs `body(Table&, CallContext&)` without the interpreter lock.
template <class Body>
decltype(auto) on_table(const Connection& connection, const TableRef& table, Body&& body,
                        PyObject* failure = PyExc_OSError) {
  return without_gil([&]() -> decltype(auto) {
    MethodContext context(connection);
    try {
      return body(*table.table(), context);
    } catch (const Error& error) {
      raise_table_error(table, error, failure);
    }
  });
}

template <class Body>
decltype(auto) on_current_table(const Connection& connection, Body&& body, PyObject* failure = PyExc_OSError) {
  return on_table(connection, resolve_current_table_path(connection), body, failure);
}

/// Runs `step` and prefixes the text of its error with `failure`. A lock timeout passes unchanged.
void failing_as(std::string_view failure, FunctionRef<void()> step);

/// Writes out the table's memtable, if `store_one_memtable` has left rows in it.
void flush_memtable(Table&, CallContext&);

/// Converts an id from Python. A negative one becomes 0, which no row has.
inline RowId row_id_from(int64_t id) { return RowId(std::max<int64_t>(id, 0)); }
RowIds row_ids_from(const std::vector<int64_t>&);

template <>
struct Convert<RowId> {
  static Object to(RowId id) { return to_python(number_of(id)); }
};

// Each of these is the method table of one file.
std::vector<Callable> connection_methods();
std::vector<Callable> table_methods();
std::vector<Callable> sql_methods();
std::vector<Callable> read_methods();
std::vector<Callable> blob_methods();
std::vector<Callable> write_methods();
std::vector<Callable> state_methods();
std::vector<Callable> vector_methods();
std::vector<Callable> fts_methods();

Callable connection_constructor();

}  // namespace quorvane::python
