#include "query/binder/statement_memo.h"

#include <algorithm>

#include "data/storage_error.h"
#include "query/session/views.h"

namespace quorvane {

std::variant<StoredTable, StatementMemo::View> StatementMemo::find(const std::string& name) {
  auto known = std::ranges::find(known_, name, [](const auto& entry) -> const std::string& { return entry.first; });
  if (known != known_.end()) return known->second;

  TableRef table = context_.session.resolve(name);
  if (SnapshotPtr snapshot = context_.snapshot(table))
    return known_.emplace_back(name, StoredTable{std::move(table), std::move(snapshot)}).second;
  if (View view = find_view(*context_.session.current_database(), name))
    return known_.emplace_back(name, std::move(view)).second;
  throw table_does_not_exist(name);
}

std::shared_ptr<SubqueryResult> StatementMemo::result_of(const sql::SelectStatement& subquery, const WithPtr& with) {
  return results_.try_emplace({&subquery, with}, std::make_shared<SubqueryResult>()).first->second;
}

StoredTable StatementMemo::stored_table(const TableRef& table) const {
  SnapshotPtr snapshot = context_.snapshot(table);
  if (!snapshot) throw table_does_not_exist(table.name);
  return {table, std::move(snapshot)};
}

TableRef StatementMemo::current_table() const {
  const Session& session = context_.session;
  return session.current_table().value_or(TableRef{session.current_database(), "default"});
}

}  // namespace quorvane
