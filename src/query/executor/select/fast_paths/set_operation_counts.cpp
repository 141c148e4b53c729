#include "query/executor/select/fast_paths/set_operation_counts.h"

#include <arrow/array.h>

#include <algorithm>

#include "base/assert.h"
#include "base/numbers.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "query/ast/forms.h"
#include "query/ast/select.h"
#include "query/binder/predicate_shapes.h"
#include "storage/aggregate/dict_count_scan.h"

namespace quorvane {
namespace {

/// A branch that is written SELECT text FROM t WHERE range.
struct SetScanShape {
  const Snapshot* table;
  int column, filter_column;

  bool operator==(const SetScanShape&) const = default;
};

/// Recognises a range, and also 5 = x.
std::optional<int> range_or_equality(const sql::SqlExpr& where, const TableSchema& schema) {
  const auto test = sql::as_literal_comparison(where);
  if (test && test->op == sql::BinaryOperator::Eq && test->literal.is_number())
    return table_column(sql::Name{{}, test->column}, schema);
  return simple_column_predicate(where, schema);
}

std::optional<SetScanShape> set_scan_shape(const BoundSelect& branch, bool allows_equality) {
  const Snapshot* table = only_table(branch);
  if (!table || !branch.statement || !branch.statement->where_clause || branch.grouping || !branch.order.empty() ||
      !branch.keeps_every_row_in_order() || branch.statement->columns.size() != 1)
    return std::nullopt;
  auto* item = branch.statement->columns.front().as<sql::Column>();
  const auto column = item ? table_column(item->name, *table->schema) : std::nullopt;
  const sql::SqlExpr& where = *branch.statement->where_clause;
  const auto filtered = (allows_equality ? range_or_equality : between_range_predicate)(where, *table->schema);
  if (!column || !filtered || *column == kIdColumn || !is_text(table->schema->columns[*column].type))
    return std::nullopt;
  return SetScanShape{table, *column, *filtered};
}

std::optional<Filter> filter_of(const BoundSelect& branch, RunState& run) {
  const BoundSource& source = branch.sources.front();
  Relation rows(run, source.columns, std::get<StoredTable>(source.rows).snapshot);
  return rows.push_down(branch.where).empty() ? std::optional(std::move(rows.table_scan()->filter)) : std::nullopt;
}

uint64_t copies_in_result(const DictCount& text, const SetBranch& second) {
  switch (second.set_operator) {
    case SetOperator::unite:
      return second.all ? text.first + text.second : 1;
    case SetOperator::intersect:
      return text.first > 0 && text.second > 0;
    case SetOperator::except:
      return text.second == 0;
  }
  unreachable();
}

}  // namespace

bool combines_two_ranges(const SelectCall& call) {
  auto* sets = std::get_if<SetOperations>(&call.query.sources.front().rows);
  if (!sets || sets->branches.size() != 2) return false;
  const SetBranch& second = sets->branches.back();
  const std::vector<SortKey>& order = call.query.order;
  const bool unites = second.set_operator == SetOperator::unite;
  const bool is_ordered = order.size() == 1 && order.front().column == call.query.output.front().slot;
  if (unites ? !is_ordered || (second.all && call.query.limit == kNoLimit) : second.all) return false;
  const auto shape = set_scan_shape(*sets->branches.front().select, unites);
  return shape && shape == set_scan_shape(*second.select, unites);
}

std::optional<Relation> set_operation_from_counts(const SelectCall& call) {
  const BoundSelect& query = call.query;
  RunState& run = call.execution.run_state();
  const std::vector<SetBranch>& branches = std::get<SetOperations>(query.sources.front().rows).branches;
  const SetScanShape shape = *set_scan_shape(*branches[0].select, true);
  const auto first = filter_of(*branches[0].select, run), second = filter_of(*branches[1].select, run);
  auto counts =
      first && second ? mmap_dict_count_scan(*shape.table, shape.column, *first, *second, run.context) : std::nullopt;
  if (!counts) return std::nullopt;

  // Of a UNION ALL only the texts that the limit reaches are written. NULL may be sorted to either end.
  const uint64_t end = branches[1].all ? saturating_add(query.offset, query.limit) : kNoLimit;
  if (branches[1].all && query.order.front().descending) std::ranges::reverse(*counts);
  TextWriter texts(counts->size());
  std::vector<uint32_t> rows;
  uint64_t left = end;
  for (uint32_t i = 0; i < counts->size(); ++i) {
    const DictCount& text = (*counts)[i];
    const uint64_t copies = std::min(copies_in_result(text, branches[1]), text.value ? left : end);
    rows.insert(rows.end(), copies, text.value ? i : kNoRow);
    texts.add(text.value.value_or(""));
    if (text.value) left -= copies;
  }
  const ArrayPtr column = take_rows(*texts.finish(), rows);
  call.execution.begin(query);
  return call.execution.finish_sources(query, Relation(run, query.sources.front().columns, {column}, column->length()),
                                       call.wanted);
}

}  // namespace quorvane
