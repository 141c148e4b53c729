#include "query/executor/preparse_paths.h"

#include <arrow/record_batch.h>
#include <arrow/type.h>

#include <algorithm>
#include "base/assert.h"
#include "base/error.h"
#include "data/array_writer.h"
#include "data/coerce.h"
#include "query/executor/execute_sql.h"
#include "query/executor/index_use.h"
#include "query/executor/statements/change_rows.h"
#include "query/expressions/like.h"

namespace quorvane {
namespace {

std::string_view stage_of(const QuerySignature& signature) {
  using enum SignatureKind;
  constexpr std::pair<SignatureKind, std::string_view> kStagesUpTo[] = {
      {CountStar, "count_star_metadata"},
      {IdPointLookupColumns, "preparse_id_point_lookup"},
      {IdSetLookupColumns, "preparse_id_set_lookup"},
      {ScanLimitColumns, "preparse_scan"},
      {StringFilterScanLimitColumns, "preparse_string_filter_scan"},
      {NumericRangeScanLimitColumns, "preparse_numeric_range_scan"},
      {LikeScan, "preparse_like_scan"},
  };
  QV_ASSERT(signature.is_plain_read());
  return std::ranges::find_if(kStagesUpTo, [&](const auto& entry) { return signature.kind <= entry.first; })->second;
}

std::optional<Filter> like_filter(const LikeCondition& like, const TableSchema& schema) {
  const std::optional<int> column = find_column(schema, like.column);
  if (!column || kind_of(*type_of_column(schema, *column)) != Kind::text) return std::nullopt;
  return make_like(make_column(*column, arrow::utf8()), like.pattern, false)->as_filter();
}

std::optional<Filter> filter_of(const QuerySignature& signature, const TableSchema& schema) {
  if (signature.like) return like_filter(*signature.like, schema);
  Filter filter;
  for (const ColumnComparison& comparison : signature.comparisons) {
    std::optional<ColumnPredicate> predicate = predicate_of(comparison, schema);
    if (!predicate) return std::nullopt;
    // SQL compares days and microseconds with whole numbers only, and booleans with no numbers.
    const Kind kind = kind_of(*type_of_column(schema, predicate->column));
    if (kind == Kind::boolean || (is_temporal(kind) && comparison.constant.is_float())) return std::nullopt;
    filter.tests.push_back(*std::move(predicate));
  }
  return filter;
}

/// Returns null unless the filter is one test that passes one integer.
const int64_t* sole_integer(const Filter& filter) {
  const auto* range = filter.tests.size() == 1 ? std::get_if<Range<int64_t>>(&filter.tests[0].accepted) : nullptr;
  return range ? range->sole_value() : nullptr;
}

std::optional<IndexCandidates> candidates_of(const QuerySignature& signature, const SnapshotPtr& table,
                                             const Filter& filter, ExecutorContext& context) {
  // A scan stops at the limit, while an index would list the whole range.
  if (signature.kind == SignatureKind::NumericRangeScanLimit ||
      signature.kind == SignatureKind::NumericRangeScanLimitColumns || filter.passes_every_row())
    return std::nullopt;
  // After every write an index would have to catch up with the new snapshot. The segments' key filters need not.
  if (signature.write && sole_integer(filter)) return std::nullopt;
  const TableRef name = context.session.resolve(signature.table);
  const IndexDefinitions indexes = indexes_worth_asking(name, *table, filter);
  return indexes.empty() ? std::nullopt : index_candidate_ids(*name.table(), table, indexes, filter, context);
}

std::optional<std::vector<Selection>> rows_of(const QuerySignature& signature, const SnapshotPtr& table,
                                              ExecutorContext& context) {
  if (!signature.ids.empty()) return select_ids(*table, signature.ids);
  const std::optional<Filter> filter = filter_of(signature, *table->schema);
  if (!filter) return std::nullopt;
  // A write captures `_id = 7` as a comparison, but needs no scan for it either.
  if (const int64_t* id = sole_integer(*filter); id && signature.write && filter->tests[0].column == kIdColumn)
    return select_ids(*table, {id, 1});
  const std::optional<IndexCandidates> found = candidates_of(signature, table, *filter, context);
  return find_rows(
      found ? Scan(*table, found->rows, found->undecided, {}, context) : Scan(*table, *filter, {}, context),
      signature.offset, signature.limit);
}

std::optional<FoundRows> find(const QuerySignature& signature, SnapshotPtr table, ExecutorContext& context) {
  auto columns = find_columns(*table->schema, signature.column_names());
  auto rows = columns ? rows_of(signature, table, context) : std::nullopt;
  if (!rows) return std::nullopt;
  return FoundRows{std::move(table), *std::move(columns), *std::move(rows)};
}

/// Runs `read` as one statement if the table exists, and records the stage if it answers.
bool read_table(const QuerySignature& signature, FunctionRef<bool(SnapshotPtr)> read, ExecutorContext& context) {
  bool has_answered = false;
  auto statement = [&] {
    SnapshotPtr table = context.snapshot(context.session.resolve(signature.table));
    has_answered = table && read(std::move(table));
    return ExecutionResult{};
  };
  execute_as_statement(statement, context);
  if (has_answered) context.record_execution_stage(stage_of(signature));
  return has_answered;
}

BatchPtr count_batch(const Snapshot& table) {
  FixedWriter<int64_t> count(arrow::int64(), 1);
  count[0] = table.live_rows;
  return make_batch(arrow::schema({arrow::field("COUNT(*)", arrow::int64(), false)}), 1, {count.finish()});
}

/// The binder declares `_id` as not nullable only where `*` brings it in.
BatchPtr result_batch(const QuerySignature& signature, const FoundRows& found, ExecutorContext& context) {
  const BatchPtr batch = found.to_batch(context);
  const int id = std::ranges::find(found.columns, kIdColumn) - found.columns.begin();
  if (!signature.column_names() || id == batch->num_columns()) return batch;
  return take(batch->SetColumn(id, batch->schema()->field(id)->WithNullable(true), batch->column(id)));
}

BatchPtr read_batch(const QuerySignature& signature, ExecutorContext& context) {
  BatchPtr batch;
  if (signature.kind == SignatureKind::CountStar) {
    auto count = [&](SnapshotPtr table) { return (batch = count_batch(*table)) != nullptr; };
    read_table(signature, count, context);
    return batch;
  }
  auto gather_rows = [&](const FoundRows& found) { batch = result_batch(signature, found, context); };
  try_preparse_read(signature, gather_rows, context);
  return batch;
}

/// Tells whether the column is unique, and holds texts or, like the constant, integers.
bool names_one_key(const ColumnComparison& comparison, const TableSchema& schema) {
  const std::optional<size_t> position = schema.column_index_by_name(comparison.column);
  if (!position) return false;
  const Column& column = schema.columns[*position];
  return (column.constraints.primary_key || column.constraints.unique) &&
         (is_integer(column.type) ? comparison.constant.is_integer() : is_text(column.type));
}

RowIds ids_of(std::span<const Selection> selections) {
  RowIds ids;
  ids.reserve(count_rows(selections));
  for (const Selection& selection : selections) {
    const RowSelection rows = selection.rows();
    const Segment& segment = *selection.view->segment;
    const bool is_consecutive = segment.has_consecutive_ids();
    const uint64_t first = number_of(segment.id(0));
    for (int64_t i = 0; i < rows.count; ++i)
      ids.push_back(is_consecutive ? RowId{first + rows[i]} : segment.id(rows[i]));
  }
  return ids;
}

/// Thrown by the plan of a write, which only sees the schema once it holds the table's lock.
struct Declined {};

PlannedChange plan_write(const QuerySignature& signature, const SnapshotPtr& table, ExecutorContext& context) {
  const auto& assignment = signature.write->assignment;
  const std::optional<int> column = assignment ? table->schema->column_index_by_name(assignment->first) : std::nullopt;
  const auto rows = assignment && !column ? std::nullopt : rows_of(signature, table, context);
  if (!rows) throw Declined{};

  RowIds ids = ids_of(*rows);
  PlannedChange planned{{}, ids.size()};
  if (!assignment) {
    planned.change.deletes = std::move(ids);
    return planned;
  }
  Value value = coerce(assignment->second, table->schema->columns[*column]);
  if (!ids.empty()) planned.change.updates.push_back({std::move(ids), *column, std::move(value)});
  return planned;
}

std::optional<ExecutionResult> write_early(const QuerySignature& signature, ExecutorContext& context) try {
  auto plan = [&](const SnapshotPtr& now) { return plan_write(signature, now, context); };
  return execute_as_statement([&] { return change_rows(context.session.resolve(signature.table), plan, context); },
                              context);
} catch (const Declined&) {
  return std::nullopt;
}

}  // namespace

std::optional<ExecutionResult> try_preparse_paths(const QuerySignature& signature, ExecutorContext& context) {
  if (signature.write) return write_early(signature, context);
  BatchPtr batch = signature.is_plain_read() ? read_batch(signature, context) : nullptr;
  return batch ? std::optional(ExecutionResult::rows(std::move(batch))) : std::nullopt;
}

bool try_preparse_read(const QuerySignature& signature, FunctionRef<void(const FoundRows&)> use,
                       ExecutorContext& context) {
  if (!signature.is_plain_read() || signature.kind == SignatureKind::CountStar) return false;
  auto read = [&](SnapshotPtr table) {
    const std::optional<FoundRows> found = find(signature, std::move(table), context);
    if (found) use(*found);
    return found.has_value();
  };
  return read_table(signature, read, context);
}

BatchPtr try_key_lookup(const QuerySignature& signature, ExecutorContext& context) {
  QV_ASSERT(signature.is_lookup);
  auto statement = [&] {
    SnapshotPtr table = context.snapshot(context.session.resolve(signature.table));
    if (!table || !names_one_key(signature.comparisons[0], *table->schema)) return ExecutionResult{};
    const std::optional<FoundRows> found = find(signature, std::move(table), context);
    return found ? ExecutionResult::rows(result_batch(signature, *found, context)) : ExecutionResult{};
  };
  return execute_as_statement(statement, context).batch;
}

}  // namespace quorvane
