// Tells which columns a statement would return, without changing anything.
#pragma once

#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "query/ast/statement.h"
#include "query/session/executor_context.h"

namespace quorvane {

/// Binds a query but reads no row of it. A write is described as its count, {result: int64}, without being checked.
ArrowSchemaPtr describe_statement(const sql::SqlStatement&, ExecutorContext&);

/// Remembers the descriptions of queries for all sessions of a server. Any thread may use it.
///
/// An entry is validated on every use: the table names of its query must still lead to the same schemas for the
/// session that asks. A query that depends on anything else, such as a view, a variable or a file, is not cached.
class ResultSchemaCache {
 public:
  /// A cache that is full is emptied before it takes another entry.
  explicit ResultSchemaCache(size_t capacity) : capacity_(capacity) {}

  /// Returns `describe_statement` of what `parse` returns. Within one database, the key must determine the statement
  /// as far as its columns depend on it.
  ArrowSchemaPtr describe(std::string_view key, FunctionRef<sql::SqlStatement()> parse, ExecutorContext&);

 private:
  struct Entry;

  const size_t capacity_;
  std::mutex mutex_;  // Guards `entries_`.
  std::unordered_map<std::string, std::shared_ptr<const Entry>> entries_;
};

}  // namespace quorvane
