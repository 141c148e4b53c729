// What stands behind a `VrelStorage` object, and the frame in which its methods reach the engine.
//
// A method reads its arguments, gives up the interpreter lock, calls one thing below, and delivers the answer. No lock
// of the engine is taken while the interpreter lock is held, and none is held while Python code may run.
#pragma once

#include <set>

#include "python/methods.h"
#include "query/session/executor_context.h"
#include "storage/table/table.h"

namespace quorvane::python {

/// Is a table with the columns that values are read for.
struct Destination {
  TableRef table;
  SchemaPtr schema;
};

struct Connection {
  Connection(DatabasePtr root, DurabilityLevel durability) : session(std::move(root), durability) {}

  Session session;

  // The interpreter lock guards the rest.

  /// Is where the last row went. The next one most likely finds the same columns, and need not ask for them first.
  std::optional<Destination> last_destination;

  // These only repeat what the connection was told.
  std::string database_name;
  std::set<std::string> memory_databases = {"default"};
  AutoFlush auto_flush{.rows = 0, .bytes = 0};
};

/// Is the work of a method without SQL, which waits for a table at most 30 seconds.
struct MethodContext : CallContext {
  explicit MethodContext(const Connection&);
};

/// Runs `body(Work&)` without the interpreter lock. What storage refuses is an OSError.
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

/// Doesn't look whether the table still exists; `on_table` finds out.
TableRef resolve_current_table_path(const Connection&);

/// Throws the ValueError for a missing table if that is behind the error, else an exception of the class `failure`.
[[noreturn]] void raise_table_error(const TableRef&, const Error&, PyObject* failure);

/// Runs `body(Table&, Work&)` without the interpreter lock.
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

/// Runs `step`. An error gets `failure` before its text, unless the wait for a lock has ended in it.
void failing_as(std::string_view failure, FunctionRef<void()> step);

/// Saves the rows that `store_one_memtable` has left in the table, if there are any.
void save_buffered_rows(Table&, CallContext&);

/// Takes a damaged list of indexes for one that has some.
bool has_indexes(Table&, const TableSchema&);

/// Turns an id from Python into one that the storage knows; a negative one names no row.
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

Callable connection_constructor();

}  // namespace quorvane::python
