// The executors of the statements that change or describe a database, for the table in dispatch.cpp. A statement that
// fails has changed nothing. Those that change rows do so in the session's transaction if one is open; those that
// change what a database consists of take effect at once.
#pragma once

#include "query/ast/statement.h"
#include "query/session/executor_context.h"
#include "query/session/result.h"

namespace quorvane {

// Rows. These count what they insert, match or delete; TRUNCATE counts 0.

ExecutionResult execute_insert(const sql::Insert&, ExecutorContext&);
ExecutionResult execute_insert_on_conflict(const sql::InsertOnConflict&, ExecutorContext&);
ExecutionResult execute_insert_select(const sql::InsertSelect&, ExecutorContext&);
ExecutionResult execute_insert_overwrite(const sql::InsertOverwrite&, ExecutorContext&);
ExecutionResult execute_update(const sql::Update&, ExecutorContext&);
ExecutionResult execute_delete(const sql::Delete&, ExecutorContext&);
ExecutionResult execute_truncate_table(const sql::TruncateTable&, ExecutorContext&);

// COPY, which counts the rows that it reads or writes

ExecutionResult import_file_into_table(const sql::CopyImport&, ExecutorContext&);
ExecutionResult import_parquet_into_table(const sql::CopyFromParquet&, ExecutorContext&);
ExecutionResult execute_copy_export(const sql::CopyExport&, ExecutorContext&);
ExecutionResult execute_copy_to_parquet(const sql::CopyToParquet&, ExecutorContext&);

// Tables, indexes and views

ExecutionResult execute_create_table(const sql::CreateTable&, ExecutorContext&);
ExecutionResult execute_create_table_as(const sql::CreateTableAs&, ExecutorContext&);
ExecutionResult execute_alter_table(const sql::AlterTable&, ExecutorContext&);
ExecutionResult execute_create_index(const sql::CreateIndex&, ExecutorContext&);
ExecutionResult execute_drop_index(const sql::DropIndex&, ExecutorContext&);
ExecutionResult execute_reindex(const sql::Reindex&, ExecutorContext&);
ExecutionResult execute_create_view(const sql::CreateView&, ExecutorContext&);
ExecutionResult execute_drop_view(const sql::DropView&, ExecutorContext&);

// Full-text indexes. These report a status.

ExecutionResult execute_create_fts_index(const sql::CreateFtsIndex&, ExecutorContext&);
ExecutionResult execute_drop_fts_index(const sql::DropFtsIndex&, ExecutorContext&);
ExecutionResult execute_enable_fts_index(const sql::AlterFtsIndexEnable&, ExecutorContext&);
ExecutionResult execute_disable_fts_index(const sql::AlterFtsIndexDisable&, ExecutorContext&);

/// Returns the columns of their result.
ArrowSchemaPtr fts_status_schema();

// Reports

ExecutionResult execute_analyze_table(const sql::AnalyzeTable&, ExecutorContext&);
ExecutionResult execute_explain(const sql::Explain&, ExecutorContext&);
ExecutionResult execute_pragma(const sql::Pragma&, ExecutorContext&);
ExecutionResult execute_show_tables(const sql::ShowTables&, ExecutorContext&);
ExecutionResult execute_show_databases(const sql::ShowDatabases&, ExecutorContext&);
ExecutionResult execute_show_columns(const sql::ShowColumns&, ExecutorContext&);
ExecutionResult execute_show_fts_indexes(const sql::ShowFtsIndexes&, ExecutorContext&);
ExecutionResult execute_describe(const sql::Describe&, ExecutorContext&);

/// Returns the columns of the result of ANALYZE TABLE.
ArrowSchemaPtr analyze_table_schema();

}  // namespace quorvane
