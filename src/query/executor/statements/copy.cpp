// COPY FROM and COPY TO.

#include "query/executor/statements/copy.h"

#include <arrow/memory_pool.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/parallel.h"
#include "data/storage_error.h"
#include "files/output/export_table.h"
#include "files/parquet/parquet_table.h"
#include "query/executor/statements/alter_table.h"
#include "query/executor/statements/create_table.h"
#include "query/executor/statements/insert_columns.h"
#include "query/executor/statements/statements.h"
#include "query/parser/parse.h"
#include "query/session/views.h"
#include "storage/table/table_writer.h"
#include "txn/transaction.h"

namespace quorvane {
namespace {

/// A file that is being imported, less the columns that no table takes from it.
class ImportedFile {
 public:
  ImportedFile(const FileRequest& request, FileTablePtr file, CallContext& context)
      : target_(request.target),
        file_(std::move(file)),
        streams_(request.format == FileFormat::parquet),
        context_(context) {}

  /// Returns the file's columns as those of a new table.
  TableSchema schema() const {
    TableSchema schema;
    for (int position : positions()) {
      const arrow::Field& field = *file_->schema()->field(position);
      if (schema.column_index_by_name(field.name()))
        throw Error{ErrorKind::invalid_input, "The file has more than one column named '", field.name(),
                    "'; rename one of them"};
      schema.columns.push_back({field.name(), *column_type_of(*field.type())});
    }
    return schema;
  }

  bool has_rows() const {
    const FileTable::MorselReader read = file_->scan({}, context_);
    bool found = false;
    for (size_t morsel = 0; morsel < file_->morsels() && !found; ++morsel) {
      context_.check_cancelled();
      read(morsel, [&](const BatchPtr&) { return !(found = true); });
    }
    return found;
  }

  /// Hands the rows to `insert` in order, on the calling thread, and returns their number.
  uint64_t for_each_batch(FunctionRef<void(const BatchPtr&)> insert) const {
    constexpr size_t kMorselsPerRound = 32;
    const FileTable::MorselReader read = file_->scan({.columns = positions()}, context_);
    uint64_t rows = 0;
    auto take = [&](const BatchPtr& batch) {
      insert(batch);
      rows += batch->num_rows();
      return true;
    };
    for (size_t first = 0; first < file_->morsels(); first += streams_ ? 1 : kMorselsPerRound) {
      if (streams_) {
        read(first, take);
        // Workers decode what this thread frees, and the allocator would hoard several times the memory that is in use.
        arrow::default_memory_pool()->ReleaseUnused();
        continue;
      }
      auto read_whole = [&](size_t i) {
        std::vector<BatchPtr> batches;
        read(first + i, [&](const BatchPtr& batch) { return batches.push_back(batch), true; });
        return batches;
      };
      for (const auto& batches :
           map_ordered(context_, std::min(kMorselsPerRound, file_->morsels() - first), read_whole))
        std::ranges::for_each(batches, take);
    }
    return rows;
  }

  /// Runs `load`, which must leave no trace if it fails. It runs again if the first rows have misled type inference.
  uint64_t with_verified_types(FunctionRef<uint64_t()> load) const {
    try {
      return load();
    } catch (const TypeMismatch&) {
      file_->make_types_exact(context_);
    }
    return load();
  }

 private:
  std::vector<int> positions() const {
    std::vector<int> positions;
    for (int i = 0; i < file_->schema()->num_fields(); ++i) {
      const std::string& name = file_->schema()->field(i)->name();
      if (name != kIdColumnName && !source_of_derived_column(*target_, name)) positions.push_back(i);
    }
    return positions;
  }

  SchemaPtr target_;
  FileTablePtr file_;
  bool streams_;  // Its morsels may be of any size, so they are read one at a time, with their columns in parallel.
  CallContext& context_;
};

FileRequest import_request(const std::string& path, std::string_view format, FileOptions options, SchemaPtr target) {
  FileRequest request{.path = path,
                      .format = format_named(format).value_or(FileFormat::parquet),
                      .target = target ? std::move(target) : std::make_shared<TableSchema>()};
  if (request.format != FileFormat::csv) return request;
  if (parse_bad_line_policy(options) == BadLinePolicy::error)
    std::erase_if(options, [](const auto& option) { return option.first == "filter"; });
  if (format == "TSV" && delimiter_option(options).empty()) options.insert(options.begin(), {"delimiter", "\t"});
  request.options = std::move(options);
  return request;
}

uint64_t create_with_rows(const TableRef& target, const ImportedFile& file, CallContext& context) {
  return file.with_verified_types([&] {
    uint64_t rows = 0;
    target.database->create_table(target.name, file.schema(), context, [&](TableWriter& writer) {
      rows = file.for_each_batch([&](const BatchPtr& batch) { writer.apply({.inserts = batch}); });
    });
    return rows;
  });
}

/// Throws if the file's columns don't suit the table.
using ColumnCheck = FunctionRef<void(const TableSchema& of_file, const TableSchema& of_table)>;

constexpr auto accept_any_columns = [](const TableSchema&, const TableSchema&) {};

constexpr auto refuse_missing_columns = [](const TableSchema& of_file, const TableSchema& of_table) {
  for (const Column& column : of_file.columns) target_columns(std::vector{column.name}, of_table);
};

uint64_t append_rows(const TablePtr& table, const ImportedFile& file, ColumnCheck check_columns,
                     ExecutorContext& context) {
  return file.with_verified_types([&] {
    TableWriter writer(table, context);
    check_columns(file.schema(), *writer.schema());
    const uint64_t rows = file.for_each_batch([&](const BatchPtr& batch) { writer.apply({.inserts = batch}); });
    writer.publish();
    context.written_tables.push_back(table);
    return rows;
  });
}

/// A transaction holds its rows in memory anyway, so they are all read before anything changes. A new table and new
/// columns exist at once; only the rows wait for COMMIT.
uint64_t add_to_transaction(const TableRef& target, const SchemaPtr& schema, const ImportedFile& file,
                            ColumnCheck check_columns, ExecutorContext& context) {
  Transaction& transaction = *context.transaction;
  transaction.require_writable();
  std::vector<BatchPtr> batches;
  const uint64_t rows = file.with_verified_types([&] {
    batches.clear();
    return file.for_each_batch([&](const BatchPtr& batch) { batches.push_back(batch); });
  });
  if (schema) {
    check_columns(file.schema(), *schema);
    add_missing_columns(target, file.schema(), context);
    // The transaction cannot see the new columns if somebody has dropped or renamed one meanwhile.
    refuse_missing_columns(file.schema(), *transaction.snapshot(target.table())->schema);
  } else {
    create_table(target, file.schema(), nullptr, context);
  }
  transaction.all_or_none([&] {
    for (const BatchPtr& batch : batches)
      transaction.change(target.table(), {.inserts = batch}, batch->num_rows(), context);
  });
  return rows;
}

/// Returns the table's schema as the statement sees it, or null if there is no such table.
SchemaPtr schema_of(const TableRef& target, ExecutorContext& context) {
  const SnapshotPtr snapshot = context.snapshot(target);
  context.forget_snapshots();
  if (!snapshot) refuse_name_of_view(*target.database, target.name);
  return snapshot ? snapshot->schema : nullptr;
}

ExecutionResult import_rows(const TableRef& target, const SchemaPtr& schema, const ImportedFile& file,
                            ColumnCheck check_columns, ExecutorContext& context) {
  if (!file.with_verified_types([&] { return file.has_rows(); })) return ExecutionResult::count(0);
  if (context.transaction)
    return ExecutionResult::count(add_to_transaction(target, schema, file, check_columns, context));
  return ExecutionResult::count(schema ? append_rows(target.table(), file, check_columns, context)
                                       : create_with_rows(target, file, context));
}

ExecutionResult export_rows(const std::string& table, FunctionRef<void(const Snapshot&)> write,
                            ExecutorContext& context) {
  const SnapshotPtr snapshot = context.snapshot(context.session.resolve(table));
  if (!snapshot) throw table_does_not_exist(table);
  write(*snapshot);
  return ExecutionResult::count(snapshot->live_rows);
}

}  // namespace

ExecutionResult import_file_into_table(const sql::CopyImport& copy, ExecutorContext& context) {
  const TableRef target = context.session.resolve(copy.table);
  const SchemaPtr schema = schema_of(target, context);
  const FileRequest request = import_request(copy.file_path, copy.format, copy.options, schema);
  return import_rows(target, schema, {request, open_file_table(request, context), context}, accept_any_columns,
                     context);
}

ExecutionResult import_parquet_into_table(const sql::CopyFromParquet& copy, ExecutorContext& context) {
  constexpr ParquetMessages kMessages{.format_name = "parquet",
                                      .footer_failure = "Parquet reader error: ",
                                      .open_failure = "Parquet reader build error: ",
                                      .decode_failure = "Parquet read error: "};
  const TableRef target = context.session.resolve(copy.table);
  const SchemaPtr schema = schema_of(target, context);
  const FileRequest request = import_request(copy.file_path, "PARQUET", {}, schema);
  return import_rows(target, schema, {request, read_parquet_file(request, context, kMessages), context},
                     refuse_missing_columns, context);
}

void create_table_from_file(const TableRef& target, const std::string& path, FileOptions options,
                            CallContext& context) {
  const FileRequest request = import_request(path, sql::copy_format_of(path), std::move(options), nullptr);
  create_with_rows(target, {request, open_file_table(request, context), context}, context);
}

ExecutionResult execute_copy_export(const sql::CopyExport& copy, ExecutorContext& context) {
  auto write = [&](const Snapshot& rows) {
    export_table_to_file(rows, copy.file_path, copy.format, copy.options, context);
  };
  return export_rows(copy.table, write, context);
}

ExecutionResult execute_copy_to_parquet(const sql::CopyToParquet& copy, ExecutorContext& context) {
  auto write = [&](const Snapshot& rows) { export_table_to_parquet(rows, copy.file_path, context); };
  return export_rows(copy.table, write, context);
}

}  // namespace quorvane
