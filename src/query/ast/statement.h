// Statements as they were written. A table's name is one text, "db.t" if it has a database.
#pragma once

#include <span>

#include "query/ast/column_definition.h"
#include "query/ast/select.h"

namespace quorvane::sql {

/// Holds the rows of VALUES, all cells in one vector. Rows may differ in length.
struct ValueRows {
  std::vector<Value> cells;        // NULL where DEFAULT stands.
  std::vector<uint32_t> row_ends;  // For each row, the index in `cells` just past its last cell.
  std::vector<uint32_t> defaults;  // The indexes in `cells` where DEFAULT stands, ascending.
  Spellings spellings = {};

  size_t size() const { return row_ends.size(); }
  std::span<const Value> row(size_t row) const;
  bool is_default(size_t row, size_t column) const;
  SQL_FIELDS(ValueRows, cells, row_ends, defaults)
};

/// Holds the column = value pairs of SET.
using Assignments = std::vector<std::pair<std::string, ExprPtr>>;

struct CreateView {
  std::string name;
  Node<SelectStatement> stmt;
  SQL_FIELDS(CreateView, name, stmt)
};

struct DropView {
  std::string name;
  SQL_FIELDS(DropView, name)
};

struct CreateTable {
  std::string table;
  std::vector<ColumnDef> columns;  // Empty without a list.
  bool if_not_exists = false;
  bool temp = false;
  SQL_FIELDS(CreateTable, table, columns, if_not_exists, temp)
};

struct DropTable {
  std::string table;
  bool if_exists = false;
  SQL_FIELDS(DropTable, table, if_exists)
};

struct AlterTable {
  std::string table;
  AlterTableOp operation;
  SQL_FIELDS(AlterTable, table, operation)
};

struct TruncateTable {
  std::string table;
  SQL_FIELDS(TruncateTable, table)
};

struct CreateIndex {
  std::string name;
  std::string table;
  std::vector<std::string> columns;
  bool unique = false;
  std::optional<std::string> index_type;  // The word after USING, in upper case.
  bool if_not_exists = false;
  SQL_FIELDS(CreateIndex, name, table, columns, unique, index_type, if_not_exists)
};

struct DropIndex {
  std::string name;
  std::string table;
  bool if_exists = false;
  SQL_FIELDS(DropIndex, name, table, if_exists)
};

/// INSERT with VALUES. DEFAULT VALUES has an empty list of columns and one empty row.
struct Insert {
  std::string table;
  std::optional<std::vector<std::string>> columns;
  ValueRows values;
  SQL_FIELDS(Insert, table, columns, values)
};

struct InsertOnConflict {
  std::string table;
  std::optional<std::vector<std::string>> columns;
  ValueRows values;
  std::vector<std::string> conflict_columns;
  std::optional<Assignments> do_update;  // Absent for DO NOTHING.
  SQL_FIELDS(InsertOnConflict, table, columns, values, conflict_columns, do_update)
};

struct InsertSelect {
  std::string table;
  std::optional<std::vector<std::string>> columns;
  Node<SqlStatement> query;
  SQL_FIELDS(InsertSelect, table, columns, query)
};

struct InsertOverwrite {
  std::string table;
  std::vector<std::pair<std::string, Value>> partition;
  Node<SqlStatement> query;
  Spellings spellings = {};  // Of the values of `partition`.
  SQL_FIELDS(InsertOverwrite, table, partition, query)
};

/// FROM source INSERT OVERWRITE ... INSERT OVERWRITE ...
struct HiveMultiInsert {
  std::vector<Node<SqlStatement>> inserts;  // Each an InsertOverwrite whose SELECT reads the source.
  SQL_FIELDS(HiveMultiInsert, inserts)
};

struct CreateTableAs {
  std::string table;
  Node<SqlStatement> query;  // A statement of any kind.
  bool if_not_exists = false;
  bool temp = false;
  SQL_FIELDS(CreateTableAs, table, query, if_not_exists, temp)
};

struct Explain {
  Node<SqlStatement> stmt;
  bool analyze = false;
  SQL_FIELDS(Explain, stmt, analyze)
};

struct Delete {
  std::string table;
  OptionalExpr where_clause;
  SQL_FIELDS(Delete, table, where_clause)
};

struct Update {
  std::string table;
  Assignments assignments;
  OptionalExpr where_clause;
  SQL_FIELDS(Update, table, assignments, where_clause)
};

/// One common table expression of a WITH list. The rest of the list is its `main`. `body` and `main` may be
/// statements of any kind.
struct Cte {
  std::string name;
  std::vector<std::string> column_aliases;
  Node<SqlStatement> body;
  Node<SqlStatement> main;
  bool recursive = false;  // The same for the whole list.
  SQL_FIELDS(Cte, name, column_aliases, body, main, recursive)
};

struct BeginTransaction {
  bool read_only = false;
  SQL_FIELDS(BeginTransaction, read_only)
};

struct Commit {
  SQL_FIELDS(Commit)
};

struct Rollback {
  SQL_FIELDS(Rollback)
};

struct Savepoint {
  std::string name;
  SQL_FIELDS(Savepoint, name)
};

struct ReleaseSavepoint {
  std::string name;
  SQL_FIELDS(ReleaseSavepoint, name)
};

struct RollbackToSavepoint {
  std::string name;
  SQL_FIELDS(RollbackToSavepoint, name)
};

struct AnalyzeTable {
  std::string table;
  SQL_FIELDS(AnalyzeTable, table)
};

/// COPY TO a Parquet file, without options.
struct CopyToParquet {
  std::string table;
  std::string file_path;
  SQL_FIELDS(CopyToParquet, table, file_path)
};

struct CopyExport {
  std::string table;
  std::string file_path;
  std::string format;  // In upper case.
  Options options;
  SQL_FIELDS(CopyExport, table, file_path, format, options)
};

/// COPY FROM a Parquet file, without options.
struct CopyFromParquet {
  std::string table;
  std::string file_path;
  SQL_FIELDS(CopyFromParquet, table, file_path)
};

struct CopyImport {
  std::string table;
  std::string file_path;
  std::string format;  // In upper case.
  Options options;
  SQL_FIELDS(CopyImport, table, file_path, format, options)
};

struct SetVariable {
  std::string name;
  Value value;
  SQL_FIELDS(SetVariable, name, value)
};

struct ResetVariable {
  std::string name;
  SQL_FIELDS(ResetVariable, name)
};

struct Reindex {
  std::string table;
  SQL_FIELDS(Reindex, table)
};

struct Pragma {
  std::string name;
  std::optional<std::string> arg;
  SQL_FIELDS(Pragma, name, arg)
};

inline constexpr uint64_t kDefaultFtsCacheSize = 10'000;

struct CreateFtsIndex {
  std::string table;
  std::optional<std::vector<std::string>> fields;
  bool lazy_load = false;
  uint64_t cache_size = kDefaultFtsCacheSize;
  SQL_FIELDS(CreateFtsIndex, table, fields, lazy_load, cache_size)
};

struct DropFtsIndex {
  std::string table;
  SQL_FIELDS(DropFtsIndex, table)
};

struct AlterFtsIndexDisable {
  std::string table;
  SQL_FIELDS(AlterFtsIndexDisable, table)
};

struct AlterFtsIndexEnable {
  std::string table;
  SQL_FIELDS(AlterFtsIndexEnable, table)
};

struct ShowTables {
  SQL_FIELDS(ShowTables)
};

struct ShowDatabases {
  SQL_FIELDS(ShowDatabases)
};

struct ShowColumns {
  std::string table;
  SQL_FIELDS(ShowColumns, table)
};

struct Describe {
  std::string table;
  SQL_FIELDS(Describe, table)
};

struct ShowFtsIndexes {
  SQL_FIELDS(ShowFtsIndexes)
};

/// A statement of any kind. EXPLAIN shows `kind.index()`, so new kinds go to the end.
struct SqlStatement
    : OneOf<SelectStatement, UnionStatement, CreateView, DropView, CreateTable, DropTable, AlterTable, TruncateTable,
            CreateIndex, DropIndex, Insert, InsertOnConflict, InsertSelect, InsertOverwrite, HiveMultiInsert,
            CreateTableAs, Explain, Delete, Update, Cte, BeginTransaction, Commit, Rollback, Savepoint,
            ReleaseSavepoint, RollbackToSavepoint, AnalyzeTable, CopyToParquet, CopyExport, CopyFromParquet, CopyImport,
            SetVariable, ResetVariable, Reindex, Pragma, CreateFtsIndex, DropFtsIndex, AlterFtsIndexDisable,
            AlterFtsIndexEnable, ShowTables, ShowDatabases, ShowColumns, Describe, ShowFtsIndexes> {
  SQL_LARGE_UNION(SqlStatement)
};

/// Makes a node of any kind of statement.
template <class Kind>
Node<SqlStatement> make_statement(Kind&& kind) {
  return make_node<SqlStatement>(std::forward<Kind>(kind));
}

}  // namespace quorvane::sql
