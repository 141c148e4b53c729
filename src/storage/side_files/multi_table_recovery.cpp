#include "storage/side_files/multi_table_recovery.h"

#include <map>
#include <set>

#include "storage/side_files/table_paths.h"

namespace quorvane {
namespace {

Path resolve(const Path& table, const std::string& listed) { return (table.parent_path() / listed).lexically_normal(); }

/// Returns how the records of a log end, without the changes of an open transaction.
LogEnd read_log_end(const std::optional<File>& log) {
  std::string bytes = log ? log->read() : "";
  std::optional<LogHeader> header = parse_log_header(bytes);
  if (!header) return {};
  LogEnd end = read_log_records(std::string_view(bytes).substr(kLogHeaderSize), *header, [](RowChange&&) {});
  if (end.open) end.open->changes.clear();
  return end;
}

void commit_in_log(const Path& table, const std::set<uint64_t>& decided) {
  std::optional<File> log = File::open_if_exists(TablePaths(table).log, File::Mode::write);
  if (!log) return;
  LogEnd end = read_log_end(log);
  if (end.open && decided.contains(end.open->transaction.number))
    log->write(kLogHeaderSize + end.whole, encode_log_commit(end.open->transaction));
  log->sync();
}

}  // namespace

std::vector<std::string> tables_as_seen_from(const Path& table, const std::vector<Path>& tables) {
  std::vector<std::string> listed;
  for (const Path& other : tables) listed.push_back(other.lexically_relative(table.parent_path()));
  return listed;
}

bool is_decided_elsewhere(const Path& table, const LogTransaction& open) {
  if (open.tables.empty()) return false;
  Path deciding = resolve(table, open.tables[0]);
  if (deciding == table) return false;
  // Every reader that overlaps a COMMIT gets here, so the log is searched from its end instead of being decoded.
  return read_file(TablePaths(deciding).log).value_or("").rfind(encode_log_commit(open)) != std::string::npos;
}

void sync_deciding_log(const Path& table, const LogTransaction& transaction) {
  sync_if_exists(TablePaths(resolve(table, transaction.tables[0])).log);
}

void commit_in_other_logs(const Path& table) {
  std::map<std::string, std::set<uint64_t>> decided;
  LogEnd end = read_log_end(File::open_if_exists(TablePaths(table).log, File::Mode::read));
  for (const LogTransaction& transaction : end.multi_table) {
    if (transaction.tables[0] != table.filename()) continue;
    for (size_t i = 1; i < transaction.tables.size(); ++i) decided[transaction.tables[i]].insert(transaction.number);
  }
  for (const auto& [other, numbers] : decided) commit_in_log(resolve(table, other), numbers);
}

}  // namespace quorvane
