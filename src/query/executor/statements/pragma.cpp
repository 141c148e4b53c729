// PRAGMA: facts about the system and about one table. It changes nothing.

#include <ranges>

#include "base/parallel.h"
#include "query/executor/statements/report.h"
#include "query/executor/statements/statements.h"
#include "storage/index/index_manager.h"
#include "storage/on_demand/on_demand_storage.h"
#include "storage/scan/read.h"
#include "storage/scan/scan.h"
#include "storage/side_files/table_paths.h"
#include "storage/side_files/wal_file.h"
#include "storage/statistics/statistics.h"

namespace quorvane {
namespace {

using Argument = std::optional<std::string>;

constexpr uint64_t kSmallestTableFile = 128;

TablePtr find_table(std::string_view name, ExecutorContext& context) {
  TableRef table = context.session.resolve(name);
  return table.database->find_table(table.name);
}

ExecutionResult version(const Argument&, ExecutorContext&) {
  Report report{{"version"}};
  report.add({"Quorvane 1.0"});
  return report.finish();
}

ExecutionResult table_info(const Argument& name, ExecutorContext& context) {
  if (!name) throw Error{ErrorKind::invalid_input, "PRAGMA table_info requires a table name argument"};
  SchemaPtr schema = context.session.resolve(*name).table()->schema();
  Report report{{"cid", ColumnType::int64}, {"name"}, {"type"}};
  uint64_t position = 0;
  for (const Column& column : schema->columns)
    report.add({position++, column.name, traits(traits(column.type).presented_as).name});
  return report.finish();
}

ExecutionResult stats(const Argument& argument, ExecutorContext& context) {
  std::string name = argument.value_or("default");
  TablePtr table = find_table(name, context);
  std::shared_ptr<const TableStats> stats = table ? load_table_stats(*table) : nullptr;
  if (!stats) return ExecutionResult::count(0);
  Report report{
      {"table"}, {"row_count", ColumnType::int64}, {"columns", ColumnType::int64}, {"collected_at", ColumnType::int64}};
  report.add({name, stats->row_count, stats->columns.size(), stats->collected_at});
  return report.finish();
}

/// Returns the status that `check` gives, or its error behind the prefix.
std::string status_of(std::string_view prefix, FunctionRef<std::string()> check) {
  try {
    return check();
  } catch (const Error& error) {
    if (error.kind() == ErrorKind::interrupted) throw;
    return concat(prefix, error.what());
  }
}

std::string read_every_row(const Snapshot& snapshot, CallContext& context) {
  std::vector<int> columns = all_columns(*snapshot.schema);
  std::vector<Selection> morsels = find_rows(Scan(snapshot, {}, {}, context));
  parallel_for(context, morsels.size(),
               [&](size_t i) { gather(snapshot, std::span(&morsels[i], 1), columns, context); });
  return concat("ok (", columns.size(), " columns in batch)");
}

/// Throws if the table was opened at an older footer. That is to be expected after a power cut, but rows may be lost.
void require_newest_footer(Table& table) {
  auto guard = table.state().lock_state(Refresh::epoch_only);
  const FileState& files = table.state().file_state();
  if (!files.rows_before_fallback) return;
  throw Error{ErrorKind::invalid_data, "The end of the table file is missing. Its header counts ",
              *files.rows_before_fallback, " rows, and the last complete state, which is shown instead, has ",
              files.image->header.live_rows};
}

std::string check_log(const Table& table) {
  std::optional<std::string> log =
      table.database()->in_memory() ? std::nullopt : read_file(TablePaths(table.path()).log);
  if (!log) return "ok (no WAL file)";
  std::optional<LogHeader> header = parse_log_header(*log);
  return status_of("WARN: WAL read error: ", [&] {
    const LogEnd end =
        header ? read_log_records(std::string_view(*log).substr(kLogHeaderSize), *header, [](RowChange&&) {})
               : LogEnd{};
    if (!end.fault.empty()) throw Error{ErrorKind::invalid_data, end.fault};
    return concat("ok (", end.records, " records)");
  });
}

ExecutionResult integrity_check(const Argument& argument, ExecutorContext& context) {
  Report report{{"check"}, {"status"}};
  auto passes = [&](std::string_view check, std::string_view status) {
    report.add({check, status});
    return status == "ok";
  };
  std::string name = argument.value_or("default");
  TablePtr table = find_table(name, context);
  if (!passes("file_exists", table ? "ok" : concat("FAIL: Table '", name, "' file not found"))) return report.finish();

  // A table needs no file before it has rows.
  std::optional<FileStamp> file = table->database()->in_memory() ? std::nullopt : file_stamp(table->path());
  uint64_t size = file ? file->size : kSmallestTableFile;
  if (!passes("header_valid", size >= kSmallestTableFile ? "ok"
                                                         : concat("FAIL: File too small (", size, " bytes, minimum ",
                                                                  kSmallestTableFile, ")")))
    return report.finish();

  SnapshotPtr snapshot;
  auto open = [&] {
    snapshot = table->snapshot();
    return "ok";
  };
  const std::string log_status = status_of("WARN: WAL open error: ", [&] { return check_log(*table); });
  if (!passes("storage_open", status_of("FAIL: ", open))) {
    if (!log_status.starts_with("ok")) report.add({"wal_valid", log_status});
    return report.finish();
  }

  auto read_all = [&] {
    require_newest_footer(*table);
    return read_every_row(*snapshot, context);
  };
  auto count_indexes = [&] {
    return concat("ok (", IndexManager(*table).definitions(*snapshot->schema).size(), " indexes)");
  };
  report.add({"schema_valid", concat("ok (", snapshot->schema->columns.size(), " columns)")});
  report.add({"row_count", concat("ok (", snapshot->live_rows, " rows)")});
  report.add({"data_readable", status_of("FAIL: ", read_all)});
  report.add({"wal_valid", log_status});
  report.add({"indexes", status_of("FAIL: ", count_indexes)});
  return report.finish();
}

struct KnownPragma {
  std::string_view name;
  ExecutionResult (*run)(const Argument&, ExecutorContext&);
};

constexpr KnownPragma kPragmas[] = {
    {"integrity_check", integrity_check}, {"table_info", table_info}, {"version", version}, {"stats", stats}};

}  // namespace

ExecutionResult execute_pragma(const sql::Pragma& statement, ExecutorContext& context) {
  for (const auto& [name, run] : kPragmas)
    if (equals_ignoring_case(name, statement.name)) return run(statement.arg, context);
  throw Error{ErrorKind::invalid_input, "Unknown PRAGMA: ", statement.name,
              ". Supported: ", join(kPragmas | std::views::transform(&KnownPragma::name), ", ")};
}

}  // namespace quorvane
