#include "storage/table/temporary_database.h"

#include <signal.h>
#include <unistd.h>

#include <random>

#include "base/numbers.h"
#include "base/strings.h"
#include "storage/format/stale_temporaries.h"

namespace quorvane {
namespace {

struct FolderLock {
  std::optional<File> folder;
};

std::optional<pid_t> owner_of(std::string_view folder_name) {
  return parse_number<int64_t>(folder_name.substr(0, folder_name.find('-')));
}

/// The process id alone says nothing about an owner in another container, and the lock alone nothing about a folder
/// that is just being created.
bool is_abandoned(const Path& folder) {
  const std::optional<pid_t> owner = owner_of(folder.filename().native());
  if (!owner || ::kill(*owner, 0) == 0 || errno != ESRCH) return false;
  std::optional<File> handle = File::open_if_exists(folder, File::Mode::read);
  return handle && handle->try_lock(LockMode::exclusive);
}

}  // namespace

DatabasePtr create_temporary_database(const Database& root) {
  std::random_device random;
  DatabasePtr database =
      Database::open(root.directory() / kTemporaryTablesFolder / concat(::getpid(), '-', random(), '-', random()));
  if (database->in_memory()) return database;
  make_directories(database->directory(), Sync::no);
  std::optional<File>& folder = database->attachments().get<FolderLock>()->folder;
  folder.emplace(database->directory(), File::Mode::read).try_lock(LockMode::exclusive);
  return database;
}

void remove_temporary_database(Database& database) {
  if (owner_of(database.directory().filename().native()) != ::getpid()) return;
  CallContext context;
  database.drop_all_tables(context);
  if (!database.in_memory()) remove_tree(database.directory());
}

void remove_abandoned_temporary_databases(const Database& root) {
  const Path parent = root.directory() / kTemporaryTablesFolder;
  for (const std::string& name : list_directory(parent))
    if (is_abandoned(parent / name)) remove_tree(parent / name);
}

}  // namespace quorvane
