#include "storage/statistics/statistics.h"

#include <mutex>

#include "base/error.h"
#include "storage/side_files/table_paths.h"

namespace quorvane {
namespace {

struct CachedStats {
  std::mutex mutex;  // Guards the members below.
  std::shared_ptr<const TableStats> stats;
  uint64_t epoch = 0;
  std::optional<FileStamp> file;  // The stamp of the file that they were read from or written to.
};

Path stats_path(const Table& table) { return table.path().native() + ".cbo_stats"; }

std::optional<FileStamp> stamp_of(const Table& table, const Path& file) {
  return table.database()->in_memory() ? std::nullopt : file_stamp(file);
}

uint64_t table_data_size(const Table& table) {
  uint64_t size = 0;
  const TablePaths paths(table.path());
  for (const Path& file : {paths.table, paths.delta, paths.store})
    size += stamp_of(table, file).value_or(FileStamp{}).size;
  return size;
}

bool is_up_to_date(const TableStats& stats, const Table& table) {
  const TablePaths paths(table.path());
  for (const Path& file : {paths.table, paths.delta, paths.store, paths.log})
    if (auto stamp = stamp_of(table, file);
        stamp && std::cmp_greater(stamp->modified_nanoseconds / 1'000'000, stats.collected_at))
      return false;
  return stats.data_size == 0 || stats.data_size == table_data_size(table);
}

}  // namespace

void store_table_stats(Table& table, const Snapshot& snapshot, TableStats stats) {
  using namespace std::chrono;
  uint64_t epoch = table.local_epoch();
  stats.collected_at = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
  stats.data_size = table_data_size(table);
  if (!table.is_current(snapshot)) return;
  try {
    if (!table.database()->in_memory()) replace_file(stats_path(table), serialize_table_stats(stats), Sync::no);
  } catch (const Error&) {
    // The statistics stay cached in this process.
  }
  auto known = table.attachments().get<CachedStats>();
  std::lock_guard guard(known->mutex);
  known->stats = std::make_shared<const TableStats>(std::move(stats));
  known->epoch = epoch;
  known->file = stamp_of(table, stats_path(table));
}

std::shared_ptr<const TableStats> load_table_stats(Table& table) try {
  auto known = table.attachments().get<CachedStats>();
  std::lock_guard guard(known->mutex);
  if (auto file = stamp_of(table, stats_path(table)); file != known->file) {
    known->epoch = table.local_epoch();
    std::optional<TableStats> stats = parse_table_stats(read_file(stats_path(table)).value_or(""));
    known->stats = stats ? std::make_shared<const TableStats>(std::move(*stats)) : nullptr;
    known->file = file;
  }
  // The epoch reveals changes that the coarse modification times of files miss.
  bool hold = known->stats && known->epoch == table.local_epoch() && is_up_to_date(*known->stats, table);
  return hold ? known->stats : nullptr;
} catch (const Error&) {
  return nullptr;
}

void keeping_table_stats(Table& table, FunctionRef<void()> reorganize) {
  const std::shared_ptr<const TableStats> stats = load_table_stats(table);
  reorganize();
  if (stats) store_table_stats(table, *table.snapshot(), *stats);
}

}  // namespace quorvane
