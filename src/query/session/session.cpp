#include "query/session/session.h"

#include "base/assert.h"
#include "base/error.h"
#include "fts/manager.h"
#include "storage/table/table.h"
#include "storage/table/temporary_database.h"

namespace quorvane {
namespace {

constexpr std::string_view kDefaultTable = "default";

}  // namespace

std::string_view without_quotes(std::string_view name) {
  for (char quote : {'"', '`'}) {
    while (name.starts_with(quote)) name.remove_prefix(1);
    while (name.ends_with(quote)) name.remove_suffix(1);
  }
  return name;
}

Session::Session(DatabasePtr root, DurabilityLevel durability)
    : root_(std::move(root)), durability_(durability), database_(root_) {}

Session::~Session() {
  transaction_.roll_back();
  try {
    drop_temporary_tables();
  } catch (const std::exception&) {
    // A destructor can't report this. A later process removes the leftovers.
  }
}

TableRef Session::resolve(std::string_view name) const {
  name = without_quotes(name);
  if (std::optional<TableRef> temporary = find_temporary_table(name)) return *std::move(temporary);
  if (size_t dot = name.find('.'); dot != name.npos)
    return {root_->named(trim(name.substr(0, dot))), std::string(trim(name.substr(dot + 1)))};
  DatabasePtr database = current_database();
  if (name == kDefaultTable && !database->find_table(name))
    if (std::optional<TableRef> current = current_table()) return *std::move(current);
  return {std::move(database), std::string(name)};
}

std::optional<TableRef> Session::find_temporary_table(std::string_view name) const {
  std::unique_lock lock(mutex_);
  DatabasePtr temporary = temporary_;
  lock.unlock();
  if (!temporary || !temporary->find_table(name)) return std::nullopt;
  return TableRef{std::move(temporary), std::string(name)};
}

bool Session::drop_table(const TableRef& table, CallContext& context) {
  if (!table.database->drop_table(table.name, context)) return false;
  fts::fts_after_drop_table(table, context);
  std::lock_guard lock(mutex_);
  if (table_ && *table_ == table) table_ = nullptr;
  return true;
}

void Session::close(CallContext& context) {
  transaction_.roll_back();
  std::exception_ptr failure;
  auto attempt = [&](FunctionRef<void()> step) {
    try {
      step();
    } catch (const Error&) {
      if (!failure) failure = std::current_exception();
    }
  };
  attempt([&] { drop_temporary_tables(); });
  attempt([&] { root_->close(context); });
  // Closing a table may rewrite its files, and a full-text index records which files it reflects.
  attempt([&] { fts::close_fts_engines_in_dir(root_->directory(), context); });
  if (failure) std::rethrow_exception(failure);
}

DatabasePtr Session::current_database() const {
  std::lock_guard lock(mutex_);
  return database_;
}

void Session::use_database(DatabasePtr database) {
  std::lock_guard lock(mutex_);
  database_ = std::move(database);
  table_ = nullptr;
}

std::optional<TableRef> Session::current_table() const {
  std::lock_guard lock(mutex_);
  return table_ ? std::optional(*table_) : std::nullopt;
}

void Session::use_table(const std::optional<TableRef>& table) {
  std::lock_guard lock(mutex_);
  table_ = table ? std::make_shared<const TableRef>(*table) : nullptr;
}

DatabasePtr Session::temporary_database() {
  std::lock_guard lock(mutex_);
  if (!temporary_) temporary_ = create_temporary_database(*root_);
  return temporary_;
}

void Session::borrow_temporary_database(DatabasePtr database) {
  std::lock_guard lock(mutex_);
  QV_ASSERT(!temporary_);
  temporary_ = std::move(database);
  borrows_temporary_ = true;
}

void Session::drop_temporary_tables() {
  std::unique_lock lock(mutex_);
  if (borrows_temporary_) return;
  DatabasePtr temporary = std::exchange(temporary_, nullptr);
  if (table_ && table_->database == temporary) table_ = nullptr;
  lock.unlock();

  if (!temporary) return;
  CallContext context;
  fts::discard_fts_engines(*temporary, context);
  remove_temporary_database(*temporary);
}

}  // namespace quorvane
