// The parts of CREATE TABLE and ALTER TABLE that describe columns.
#pragma once

#include "query/ast/expression.h"

namespace quorvane::sql {

enum class DefaultFunctionKind : uint8_t { CurrentDate, CurrentTimestamp, UnixTimestamp };

struct NotNull {
  SQL_FIELDS(NotNull)
};

struct PrimaryKey {
  SQL_FIELDS(PrimaryKey)
};

struct Unique {
  SQL_FIELDS(Unique)
};

/// Holds the value of a constant DEFAULT expression.
struct Default {
  Value value;
  SQL_WRAPS(Default, value)
};

struct DefaultFunction {
  DefaultFunctionKind function;
  SQL_WRAPS(DefaultFunction, function)
};

/// Holds a condition as it was written; `parse_condition` reads it.
struct Check {
  std::string text;
  SQL_WRAPS(Check, text)
};

struct ForeignKey {
  std::string ref_table;
  std::string ref_column;
  SQL_FIELDS(ForeignKey, ref_table, ref_column)
};

struct Autoincrement {
  SQL_FIELDS(Autoincrement)
};

using ColumnConstraintKind =
    OneOf<NotNull, PrimaryKey, Unique, Default, DefaultFunction, Check, ForeignKey, Autoincrement>;

struct ColumnDef {
  std::string name;
  DataType data_type;
  std::vector<ColumnConstraintKind> constraints;  // In written order; a kind may come twice.
  SQL_FIELDS(ColumnDef, name, data_type, constraints)
};

struct AddColumn {
  std::string name;
  DataType data_type;
  SQL_FIELDS(AddColumn, name, data_type)
};

struct DropColumn {
  std::string name;
  SQL_FIELDS(DropColumn, name)
};

struct RenameColumn {
  std::string old_name;
  std::string new_name;
  SQL_FIELDS(RenameColumn, old_name, new_name)
};

using AlterTableOp = OneOf<AddColumn, DropColumn, RenameColumn>;

}  // namespace quorvane::sql
