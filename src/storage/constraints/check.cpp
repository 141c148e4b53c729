#include "storage/constraints/check.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/assert.h"
#include "base/error.h"
#include "storage/constraints/foreign_keys.h"
#include "storage/index/find_keys.h"
#include "storage/index/index_key.h"
#include "storage/index/index_manager.h"
#include "storage/snapshot/schema_change.h"

namespace quorvane {

namespace {

CheckCompiler check_compiler = nullptr;

constexpr std::string_view kNullViolated = "NOT NULL constraint violated: column '";

int64_t first_null(const arrow::Array& values) {
  if (values.null_count() == 0) return values.length();
  int64_t row = 0;
  while (values.IsValid(row)) ++row;
  return row;
}

/// Reports the first violation in row order. Within a row the given columns come first, then the omitted ones.
void check_inserted_nulls(const ChangedTable& changed) {
  const TableSchema& schema = changed.schema();
  int64_t first_bad_row = changed.inserted_rows();
  std::string_view first_bad_column;
  for (const auto& field : changed.given().fields()) {
    auto position = schema.column_index_by_name(field->name());
    if (!position || !schema.columns[*position].constraints.not_null) continue;
    int64_t row = first_null(*changed.inserted(std::array{static_cast<int>(*position)})->column(0));
    if (row < first_bad_row)
      std::tie(first_bad_row, first_bad_column) = std::pair(row, std::string_view(field->name()));
  }
  for (const Column& column : schema.columns) {
    bool is_derived = source_of_derived_column(schema, column.name).has_value();
    if (first_bad_row > 0 && column.constraints.not_null && !is_derived && !changed.given().GetFieldByName(column.name))
      throw Error{ErrorKind::constraint, kNullViolated, column.name, "' has no value and no DEFAULT"};
  }
  if (first_bad_row < changed.inserted_rows())
    throw Error{ErrorKind::constraint,    kNullViolated,     first_bad_column,
                "' cannot be NULL (row ", first_bad_row + 1, ")"};
}

void check_updated_nulls(const ChangedTable& changed, int position, const Column& column) {
  if (!column.constraints.not_null) return;
  if (BatchPtr rows = changed.updated(std::array{position}); rows && rows->column(0)->null_count() > 0)
    throw Error{ErrorKind::constraint, kNullViolated, column.name, "' cannot be NULL"};
}

void check_unique(const ChangedTable& changed, int position, const Column& column) {
  if (!column.constraints.primary_key && !column.constraints.unique) return;
  BatchPtr rows = changed.arriving(std::array{position});
  if (!rows) return;
  HashedKeys keys{Keys(rows->column(0))};
  RowIds leaving = changed.leaving_ids(std::array{position});
  auto stays = [&](KeyMatch match) { return !std::ranges::binary_search(leaving, match.id); };
  if (keys.has_duplicate() ||
      std::ranges::any_of(find_keys(*changed.before(), position, keys, changed.context()), stays))
    throw Error{ErrorKind::constraint, column.constraints.primary_key ? "PRIMARY KEY" : "UNIQUE",
                " constraint violated: duplicate value in column '", column.name, "'"};
}

void check_condition(const ChangedTable& changed, int, const Column& column) {
  const std::optional<std::string>& condition = column.constraints.check;
  if (!condition) return;
  QV_ASSERT(check_compiler);
  std::optional<RowCheck> check = check_compiler(*condition, changed.schema(), changed.context());
  if (!check) return;
  auto violation = [&](const auto&... place) {
    return Error{ErrorKind::constraint,
                 "CHECK constraint violated: ",
                 *condition,
                 " (column '",
                 column.name,
                 "'",
                 place...,
                 ")"};
  };
  if (BatchPtr rows = changed.inserted(check->columns))
    if (auto row = check->first_violation(rows)) throw violation(", row ", *row + 1);
  if (BatchPtr rows = changed.updated(check->columns); rows && check->first_violation(rows)) throw violation();
}

void check_unique_index(const ChangedTable& changed, const IndexDefinition& index) {
  std::vector<int> columns = *positions_of(index, changed.schema());
  BatchPtr rows = changed.arriving(columns);
  if (!rows) return;
  RowIds leaving = changed.leaving_ids(columns);
  IndexEntries held = IndexManager(*changed.table()).entries(index, changed.before(), changed.context());
  IndexRun arriving;
  for_each_key(rows->columns(), [&](int64_t, std::string_view key) {
    for (RowId holder : held.find(KeyRange::starting_with(std::string(key))))
      if (!std::ranges::binary_search(leaving, holder)) throw duplicate_key(index);
    arriving.add(key, {});
  });
  arriving.sort();
  if (arriving.has_duplicate()) throw duplicate_key(index);
}

}  // namespace

void set_check_compiler(CheckCompiler compiler) { check_compiler = compiler; }

void check_constraints(std::span<const ChangedTable> changes) {
  for (const ChangedTable& changed : changes) {
    const std::vector<Column>& columns = changed.schema().columns;
    if (changed.inserted_rows() > 0) check_inserted_nulls(changed);
    for (auto check : {check_updated_nulls, check_unique, check_condition})
      for (int position = 0; position < std::ssize(columns); ++position) check(changed, position, columns[position]);
    check_foreign_keys(changed, changes);
    for (const IndexDefinition& index : IndexManager(*changed.table()).definitions(*changed.before()->schema))
      if (index.unique) check_unique_index(changed, index);
  }
}

}  // namespace quorvane
