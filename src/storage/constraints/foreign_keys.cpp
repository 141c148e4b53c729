#include "storage/constraints/foreign_keys.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <set>

#include "base/error.h"
#include "storage/catalog/catalog.h"
#include "storage/index/find_keys.h"
#include "storage/on_demand/on_demand_storage.h"
#include "storage/scan/read.h"

namespace quorvane {
namespace {

Error violation(const auto&... pieces) {
  return Error{ErrorKind::constraint, "FOREIGN KEY constraint violated: ", pieces...};
}

/// Ignores damaged and just-dropped tables, which must not stop the writers of all other tables.
void unless_broken(FunctionRef<void()> read) {
  try {
    read();
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::invalid_data && error.kind() != ErrorKind::not_found) throw;
  }
}

/// Caches which tables of a database refer to which. Only CREATE TABLE adds a foreign key, so the cache is valid for
/// one catalog generation.
class Referrers {
 public:
  std::set<std::string> of(Table& table) {
    Database& database = *table.database();
    uint64_t generation = database.generation();
    std::unique_lock guard(mutex_);
    if (generation != generation_) {
      guard.unlock();
      Names names = collect(database, table.state().catalog());
      guard.lock();
      names_ = std::move(names);
      generation_ = generation;
    }
    auto found = names_.find(table.name());
    return found == names_.end() ? std::set<std::string>() : found->second;
  }

 private:
  using Names = std::map<std::string, std::set<std::string>>;

  static Names collect(Database& database, Catalog& catalog) {
    Names names;
    std::map<std::string, TableSchema> declared;
    unless_broken([&] { declared = catalog.declared_schemas(); });
    for (const std::string& name : catalog.names()) {
      if (!declared.contains(name)) unless_broken([&] { declared[name] = *database.table(name)->schema(); });
      for (const Column& column : declared[name].columns)
        if (column.constraints.foreign_key) names[column.constraints.foreign_key->table].insert(name);
    }
    return names;
  }

  std::mutex mutex_;  // Guards the members below.
  std::optional<uint64_t> generation_;
  Names names_;
};

/// Saves the writers of most tables a read of the catalog. If no table referred to this one at the first check, none of
/// its values is in use until a writer sets `is_referenced` in its lock file.
bool may_have_values_in_use(Table& table) {
  struct FirstCheck {
    std::atomic<bool> found_none = false;
  };
  if (table.state().lock_file().counters().is_referenced) return true;
  auto check = table.attachments().get<FirstCheck>();
  if (!check->found_none) check->found_none = references_to(table).empty();
  return !check->found_none;
}

using TablesAfter = FunctionRef<SnapshotPtr(const TablePtr&)>;

/// Marks the keys that a column holds. Of equal keys the first is marked; a column that is missing holds none.
std::vector<bool> keys_held(const Snapshot& snapshot, std::string_view column, const HashedKeys& keys,
                            CallContext& context) {
  std::vector<bool> held(keys.keys().size());
  std::optional<size_t> position = snapshot.schema->column_index_by_name(column);
  if (!position && column != kIdColumnName) return held;
  for (KeyMatch match : find_keys(snapshot, position ? static_cast<int>(*position) : kIdColumn, keys, context))
    held[match.key] = true;
  return held;
}

void check_found(const ChangedTable& changed, int position, TablesAfter tables_after) {
  const Column& column = changed.schema().columns[position];
  const ForeignKey& key = *column.constraints.foreign_key;
  bool is_given = changed.inserted_rows() > 0 && changed.given().GetFieldByName(column.name);
  if (!is_given && changed.updated_ids(std::array{position}).empty()) return;
  TablePtr referenced = changed.table()->database()->find_table(key.table);
  if (!referenced) throw Error{ErrorKind::not_found, "FOREIGN KEY: referenced table '", key.table, "' does not exist"};
  referenced->state().lock_file().counters().is_referenced = 1;

  HashedKeys values{Keys(changed.arriving(std::array{position})->column(0))};
  std::vector<bool> found = keys_held(*tables_after(referenced), key.column, values, changed.context());
  for (uint32_t row = 0; row < found.size(); ++row) {
    if (std::optional<uint32_t> first = values.find(values.keys(), row); !first || found[*first]) continue;
    throw violation("value in column '", column.name, "' not found in ", key.table, ".", key.column,
                    row < changed.inserted_rows() ? concat(" (row ", row + 1, ")") : "");
  }
}

/// Throws if one of the values that the table had is in use and is not in the table any more.
void check_still_there(Table& table, const ArrayPtr& old_values, const Reference& reference, std::string_view verb,
                       TablesAfter tables_after, CallContext& context) {
  HashedKeys values{Keys(old_values)};
  std::vector<bool> used = keys_held(*tables_after(reference.table), reference.column, values, context);
  if (!std::ranges::count(used, true)) return;
  std::vector<bool> kept =
      keys_held(*tables_after(table.shared_from_this()), reference.referenced_column, values, context);
  if (!std::ranges::equal(used, kept, std::less_equal<bool>()))
    throw violation("cannot ", verb, " '", table.name(), "' — value referenced by '", reference.table->name(), ".",
                    reference.column, "'");
}

std::optional<int> referenced_position(const Reference& reference, const TableSchema& schema) {
  if (reference.referenced_column == kIdColumnName) return kIdColumn;
  return schema.column_index_by_name(reference.referenced_column);
}

void check_not_taken_away(const ChangedTable& changed, const Reference& reference, TablesAfter tables_after) {
  std::optional<int> position = referenced_position(reference, *changed.before()->schema);
  if (!position) return;
  auto check = [&](std::span<const RowId> ids, std::string_view verb) {
    if (ids.empty()) return;
    ArrayPtr old_values = read(*changed.before(), {{*position}, ids}, changed.context())->column(0);
    check_still_there(*changed.table(), old_values, reference, verb, tables_after, changed.context());
  };
  check(changed.deleted_ids(), "delete from");
  check(changed.updated_ids(std::array{*position}), "update");
}

}  // namespace

std::vector<Reference> references_to(Table& table) {
  std::vector<Reference> references;
  for (const std::string& name : table.database()->attachments().get<Referrers>()->of(table)) {
    TablePtr referrer = table.database()->find_table(name);
    if (!referrer) continue;
    SchemaPtr schema = referrer->schema();
    for (const Column& column : schema->columns)
      if (const auto& key = column.constraints.foreign_key; key && key->table == table.name())
        references.push_back({referrer, column.name, key->column});
  }
  return references;
}

std::vector<TablePtr> related_tables(const TablePtr& table) {
  std::vector<TablePtr> tables{table};
  if (may_have_values_in_use(*table))
    for (const Reference& reference : references_to(*table)) tables.push_back(reference.table);
  SchemaPtr schema = table->schema();
  for (const Column& column : schema->columns)
    if (const auto& key = column.constraints.foreign_key)
      if (TablePtr referenced = table->database()->find_table(key->table)) tables.push_back(std::move(referenced));
  return tables;
}

void check_foreign_keys(const ChangedTable& changed, std::span<const ChangedTable> all) {
  auto tables_after = [&](const TablePtr& table) {
    auto found = std::ranges::find(all, table, &ChangedTable::table);
    return found == all.end() ? table->snapshot() : found->after();
  };
  for (int position = 0; position < std::ssize(changed.schema().columns); ++position)
    if (changed.schema().columns[position].constraints.foreign_key) check_found(changed, position, tables_after);
  if (!changed.takes_values_away() || !may_have_values_in_use(*changed.table())) return;
  for (const Reference& reference : references_to(*changed.table()))
    check_not_taken_away(changed, reference, tables_after);
}

void check_unreferenced(Table& table) {
  for (const Reference& reference : references_to(table)) {
    if (reference.table.get() == &table) continue;
    SnapshotPtr referrer = reference.table->snapshot();
    int column = static_cast<int>(*referrer->schema->column_index_by_name(reference.column));
    if (referrer->count_nulls(column) < referrer->live_rows)
      throw violation("cannot delete from '", table.name(), "' — referenced by '", reference.table->name(), ".",
                      reference.column, "'");
  }
}

void check_replacement(Table& table, const Snapshot& before, const SnapshotPtr& after, CallContext& context) {
  auto tables_after = [&](const TablePtr& other) { return other.get() == &table ? after : other->snapshot(); };
  for (const Reference& reference : references_to(table))
    if (std::optional<int> position = referenced_position(reference, *before.schema))
      check_still_there(table, read(before, {{*position}}, context)->column(0), reference, "delete from", tables_after,
                        context);
}

}  // namespace quorvane
