// What must stay the same however often a part of one statement is bound: what its names in FROM mean, and the
// results of its uncorrelated subqueries.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "query/ast/statement.h"
#include "query/binder/bound_select.h"
#include "query/binder/with_query.h"
#include "query/session/executor_context.h"
#include "query/session/result.h"

namespace quorvane {

class StatementMemo {
 public:
  using View = sql::Node<sql::SelectStatement>;

  /// Runs a statement. It is passed in because the executor is a layer above the binder.
  using Executor = ExecutionResult (*)(const sql::SqlStatement&, ExecutorContext&);

  StatementMemo(ExecutorContext& context, Executor execute) : context_(context), execute_(execute) {}

  ExecutorContext& context() const { return context_; }

  /// Finds a table, else a view, or throws "Table '{}' does not exist".
  std::variant<StoredTable, View> find(const std::string& name);
  StoredTable stored_table(const TableRef&) const;
  /// Returns the session's current table, or else the one called "default". It need not exist.
  TableRef current_table() const;

  BatchPtr run_report(const sql::SqlStatement& report) const {
    return result_to_record_batch(execute_(report, context_));
  }

  /// Returns the same result holder each time for an uncorrelated subquery, so that it runs only once even if the
  /// outer query is bound many times.
  std::shared_ptr<SubqueryResult> result_of(const sql::SelectStatement&, const WithPtr&);

  /// The views whose bodies are being bound, to detect cycles.
  std::vector<const sql::SelectStatement*> open_views;

  /// The distinct full-text searches of the statement.
  std::vector<std::shared_ptr<TextSearch>> text_searches;

 private:
  ExecutorContext& context_;
  Executor execute_;
  std::vector<std::pair<std::string, std::variant<StoredTable, View>>> known_;
  std::map<std::pair<const sql::SelectStatement*, WithPtr>, std::shared_ptr<SubqueryResult>> results_;
};

}  // namespace quorvane
