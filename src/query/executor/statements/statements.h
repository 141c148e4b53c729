// The executors of the statements that change or describe a database, for the table in dispatch.cpp. A statement that
// fails has changed nothing. Those that change rows do so in the session's transaction if one is open; those that
// change what a database consists of take effect at once.
#pragma once

#include "query/session/executor_context.h"
#include "query/session/result.h"
#include "query/ast/statement.h"

namespace quorvane {

// Rows. These count what they insert, match or delete; TRUNCATE counts 0.

ExecutionResult execute_insert(const sql::Insert&, QueryContext&);
ExecutionResult execute_insert_on_conflict(const sql::InsertOnConflict&, QueryContext&);
ExecutionResult execute_insert_select(const sql::InsertSelect&, QueryContext&);
ExecutionResult execute_insert_overwrite(const sql::InsertOverwrite&, QueryContext&);
ExecutionResult execute_update(const sql::Update&, QueryContext&);
ExecutionResult execute_delete(const sql::Delete&, QueryContext&);
ExecutionResult execute_truncate_table(const sql::TruncateTable&, QueryContext&);

// Tables, indexes and views

ExecutionResult execute_create_table(const sql::CreateTable&, QueryContext&);
ExecutionResult execute_create_table_as(const sql::CreateTableAs&, QueryContext&);
ExecutionResult execute_alter_table(const sql::AlterTable&, QueryContext&);
ExecutionResult execute_create_index(const sql::CreateIndex&, QueryContext&);
ExecutionResult execute_drop_index(const sql::DropIndex&, QueryContext&);
ExecutionResult execute_reindex(const sql::Reindex&, QueryContext&);
ExecutionResult execute_create_view(const sql::CreateView&, QueryContext&);
ExecutionResult execute_drop_view(const sql::DropView&, QueryContext&);

// Reports

ExecutionResult execute_analyze_table(const sql::AnalyzeTable&, QueryContext&);
ExecutionResult execute_pragma(const sql::Pragma&, QueryContext&);
ExecutionResult execute_show_tables(const sql::ShowTables&, QueryContext&);
ExecutionResult execute_show_databases(const sql::ShowDatabases&, QueryContext&);
ExecutionResult execute_show_columns(const sql::ShowColumns&, QueryContext&);
ExecutionResult execute_describe(const sql::Describe&, QueryContext&);

}  // namespace quorvane
