#include "storage/table/table_version.h"

#include "base/bytes.h"
#include "storage/format/file_header.h"
#include "storage/on_demand/on_demand_storage.h"

namespace quorvane {

std::optional<std::string> stored_version(Table& table, const Snapshot& snapshot) {
  OnDemandStorage& storage = table.state();
  const SharedCounters& counters = storage.lock_file().counters();
  ByteWriter version;
  version.write<uint64_t>(counters.epoch);
  version.write<uint64_t>(shared_incarnation(snapshot));
  const TablePaths paths(table.path());
  for (const Path* path : {&paths.table, &paths.delta, &paths.log, &paths.store})
    version.write<FileStamp>(file_stamp(*path).value_or(FileStamp{}));
  if (std::optional<File> file = File::open_if_exists(paths.table, File::Mode::read))
    version.bytes(file->read(0, kFileHeaderSize));
  // A change that the stamps include has either been published by now, or its writer is still active.
  const bool describes_snapshot =
      counters.activity == Activity::none && !storage.has_memtable_rows() && table.is_current(snapshot);
  return describes_snapshot ? std::optional(version.finish()) : std::nullopt;
}

uint64_t shared_incarnation(const Snapshot& snapshot) { return LockFile::shared_count(snapshot.incarnation); }

RowId highest_id_given(Table& table, const Snapshot& snapshot) {
  return std::max(snapshot.highest_id(), RowId{table.state().lock_file().counters().last_id.load()});
}

}  // namespace quorvane
