#include "storage/table/table_locks.h"

#include <algorithm>

#include "storage/on_demand/on_demand_storage.h"
#include "storage/table/table.h"

namespace quorvane {

TableLock::TableLock(Table& table, CallContext& context) : table_(table) { table.state().lock(context); }

TableLock::~TableLock() { table_.state().unlock(); }

TableLocks::TableLocks(std::vector<TablePtr> tables, CallContext& context) : tables_(std::move(tables)) {
  std::ranges::sort(tables_, is_locked_before, [](const TablePtr& table) -> Table& { return *table; });
  for (const TablePtr& table : tables_) locks_.emplace_back(*table, context);
  for (const TablePtr& table : tables_) table->state().begin_write(context);
}

bool is_locked_before(const Table& a, const Table& b) {
  return std::tie(a.path().native(), a.name()) < std::tie(b.path().native(), b.name());
}

}  // namespace quorvane
