#include "python/selections.h"

#include <arrow/record_batch.h>

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/sorted.h"
#include "query/ast/operator_chains.h"
#include "storage/scan/prefetch_row.h"
#include "storage/scan/read.h"

namespace quorvane::python {
namespace {

struct Operator {
  std::string_view text;
  Comparator comparator;
  sql::BinaryOperator syntax;
};

constexpr Operator kOperators[] = {
    {"<", Comparator::less, sql::BinaryOperator::Lt},    {"<=", Comparator::less_or_equal, sql::BinaryOperator::Le},
    {"=", Comparator::equal, sql::BinaryOperator::Eq},   {">=", Comparator::greater_or_equal, sql::BinaryOperator::Ge},
    {">", Comparator::greater, sql::BinaryOperator::Gt},
};

sql::ExprPtr literal(const Value& value) { return sql::make_expr(sql::Literal{value}); }

void append_row(PlainRows& rows, const Snapshot& snapshot, RowPlace place) {
  const Segment& segment = *snapshot.segments[place.segment].segment;
  const ChunkPtr held = prefetch_row(segment, rows.columns, place.row);
  for (int column : rows.columns)
    rows.cells.push_back(column == kIdColumn ? Value::int64(number_of(segment.id(place.row)))
                                             : snapshot.cell(place, column));
}

}  // namespace

PlainRows read_plain_rows(const FoundRows& found) {
  PlainRows rows{found.snapshot->schema, found.columns, {}};
  rows.cells.reserve(count_rows(found.rows) * rows.columns.size());
  for (RowPlace place : places_of(*found.snapshot, found.rows)) append_row(rows, *found.snapshot, place);
  return rows;
}

std::optional<SingleRow> read_row(const Snapshot& snapshot, RowId id, const std::vector<std::string>* names) {
  std::optional<RowPlace> place = snapshot.locate(id);
  auto columns = find_columns(*snapshot.schema, names);
  if (!place || !columns) return {};
  SingleRow row{{snapshot.schema, *std::move(columns), {}}};
  row.cells.reserve(row.columns.size());
  append_row(row, snapshot, *place);
  return row;
}

BatchPtr read_whole_rows(const Snapshot& table, const RowIds& ids, CallContext& context) {
  if (ids.empty()) return nullptr;
  return read(table, {.columns = all_columns(*table.schema), .rows = std::span<const RowId>(ids)}, context);
}

BatchPtr read_every_id(const Snapshot& snapshot, RowIds ids, const std::vector<std::string>* names,
                       CallContext& context) {
  auto columns = find_columns(*snapshot.schema, names);
  if (!columns) return nullptr;
  ids = sorted_without_repeats(std::move(ids));
  BatchPtr rows = read(snapshot, {.columns = *columns, .rows = std::span<const RowId>(ids)}, context);
  return rows->num_rows() == std::ssize(ids) ? rows : nullptr;
}

std::optional<ColumnComparison> parse_comparison(const std::string& column, std::string_view op,
                                                 const Value& constant) {
  const Operator* found = std::ranges::find(kOperators, op, &Operator::text);
  if (found == std::end(kOperators)) return {};
  return ColumnComparison{column, found->comparator, constant};
}

sql::ExprPtr as_expression(const ColumnComparison& comparison, const TableSchema& schema) {
  using enum sql::BinaryOperator;
  const std::optional<ColumnPredicate> predicate = predicate_of(comparison, schema);
  if (!predicate) return nullptr;
  const ColumnType type = predicate->column == kIdColumn ? ColumnType::int64 : schema.columns[predicate->column].type;
  const sql::BinaryOperator op = std::ranges::find(kOperators, comparison.comparator, &Operator::comparator)->syntax;
  const Value& constant = comparison.constant;

  auto compare = [&](sql::BinaryOperator how, const Value& with) {
    return make_binary(sql::make_expr(sql::Column{{"", comparison.column}}), how, literal(with));
  };
  if (type == ColumnType::boolean) {
    // SQL neither compares booleans with numbers nor casts them to one.
    auto passes_as = [&](bool truth) {
      return make_binary(compare(Eq, Value::boolean(truth)), And,
                         make_binary(literal(Value::int64(truth)), op, literal(constant)));
    };
    return make_binary(passes_as(false), Or, passes_as(true));
  }
  if (!is_time(type) || !constant.is_float()) return compare(op, constant);

  // SQL compares days and microseconds with whole numbers only.
  double whole = op == Lt || op == Ge ? std::ceil(constant.as_double()) : std::floor(constant.as_double());
  bool never = std::isnan(whole) || (op == Eq && whole != constant.as_double());
  return never ? compare(Lt, Value::int64(INT64_MIN)) : compare(op, Value::int64(saturate<int64_t>(whole)));
}

}  // namespace quorvane::python
