#include "query/executor/select/relation.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <numeric>

#include "base/assert.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/concatenate.h"
#include "data/take_rows.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/functions/text.h"
#include "query/expressions/logic.h"
#include "query/operators/cardinality.h"
#include "query/operators/collect.h"
#include "query/operators/sort_rows.h"
#include "storage/index/index_candidates.h"
#include "storage/scan/deep_offset.h"
#include "storage/scan/top_rows.h"

namespace quorvane {
namespace {

/// Limits the stack that one morsel needs. A longer chain of operators is materialized on the way.
constexpr int kDeepestStream = 48;

/// Beyond this OFFSET, finding the page by its rank is cheaper than keeping all rows before it.
constexpr uint64_t kDeepOffset = 1000;

int column_of_slot(Slot slot, Slot id_slot) { return slot - id_slot + kIdColumn; }

class SegmentScope final : public Scope {
 public:
  SegmentScope(SegmentReader& reader, Slot id_slot) : reader_(reader), id_slot_(id_slot) {}

  ArrayPtr values(int slot, const RowSelection& rows) const override {
    return reader_.values(column_of_slot(slot, id_slot_), rows);
  }

 private:
  SegmentReader& reader_;
  Slot id_slot_;
};

ResidualPredicate residual_predicate(const Conditions& conditions, Slot id_slot, CallContext& context) {
  if (conditions.empty()) return nullptr;
  return
      [all = make_and(conditions), id_slot, &context](SegmentReader& reader, const RowSelection& rows, uint64_t* bits) {
        evaluate_mask(*all, SegmentScope(reader, id_slot), rows, bits, context);
      };
}

/// Replaces the slots in a filter by the table's columns, unless it names others.
bool name_columns(Filter& filter, FunctionRef<std::optional<int>(Slot)> column_of) {
  for (ColumnPredicate& test : filter.tests) {
    auto column = column_of(test.column);
    if (!column) return false;
    test.column = *column;
  }
  return std::ranges::all_of(filter.parts, [&](Filter& part) { return name_columns(part, column_of); });
}

template <class T>
std::vector<T> items_at(const std::vector<T>& items, const std::vector<int>& positions) {
  std::vector<T> selected;
  selected.reserve(positions.size());
  for (int position : positions) selected.push_back(items[position]);
  return selected;
}

}  // namespace

ArrayPtr SlotScope::values(int slot, const RowSelection& rows) const {
  const ArrayPtr& array = arrays_[std::ranges::find(slots_, slot) - slots_.begin()];
  return rows.count == array->length() ? array : take_rows(*array, rows);
}

RoomForGroups::RoomForGroups(RunState& run, double groups) : run_(run) {
  constexpr double kBytesPerGroup = 256;
  budget_.limit = saturating_add(run.context.memory.limit, saturate<uint64_t>(groups * kBytesPerGroup));
  std::swap(run_.charge, charge_);
}

bool TableScan::start_from_indexes(Table& table, const IndexDefinitions& indexes, CallContext& context) {
  QV_ASSERT(!candidates);
  std::optional<IndexCandidates> found = index_candidate_ids(table, snapshot, indexes, filter, context);
  if (!found) return false;
  candidates = std::move(found->rows);
  filter = std::move(found->undecided);
  return true;
}

Scan TableScan::start(CallContext& context) const {
  ResidualPredicate residual = residual_predicate(rest, id_slot, context);
  if (candidates) return Scan(*snapshot, *candidates, filter, std::move(residual), context);
  return Scan(*snapshot, filter, std::move(residual), context);
}

Relation::Relation(RunState& run, Slots slots, SnapshotPtr snapshot)
    : run_(&run), slots_(std::move(slots)), rows_(TableScan{std::move(snapshot), slots_.front(), slots_}) {
  for (int& column : std::get<TableScan>(rows_).columns) column = column_of_slot(column, slots_.front());
}

Relation::Relation(RunState& run, Slots slots, const FileSource& file)
    : run_(&run),
      slots_(std::move(slots)),
      rows_(FileRead{file.table, {.columns = slots_, .empty_is_null = file.empty_is_null}}) {
  std::vector<int>& columns = std::get<FileRead>(rows_).scan.columns;
  std::iota(columns.begin(), columns.end(), 0);
}

Relation::Relation(RunState& run, Slots slots, std::vector<ArrayPtr> arrays, int64_t rows)
    : run_(&run), slots_(std::move(slots)), rows_(Columns{std::move(arrays), rows}) {}

Relation::Relation(RunState& run, Slots slots, Stream stream, std::initializer_list<const Relation*> inputs)
    : run_(&run), slots_(std::move(slots)), rows_(std::move(stream)) {
  for (const Relation* input : inputs) {
    depth_ = std::max(depth_, input->depth_ + 1);
    is_charged_ |= input->is_charged_;
  }
}

bool Relation::has(Slot slot) const { return std::ranges::find(slots_, slot) != slots_.end(); }

bool Relation::has_all(const Slots& slots) const {
  return std::ranges::all_of(slots, [&](Slot slot) { return has(slot); });
}

int Relation::position(Slot slot) const {
  QV_ASSERT(has(slot));
  return std::ranges::find(slots_, slot) - slots_.begin();
}

std::vector<int> Relation::positions(const Slots& slots) const {
  std::vector<int> found = slots;
  for (int& slot : found) slot = position(slot);
  return found;
}

bool Relation::is_large_table() const {
  auto* scan = std::get_if<TableScan>(&rows_);
  return scan && scan->passes_every_row() && scan->snapshot->live_rows > kMorselRows;
}

void Relation::keep(Slots kept) {
  if (kept == slots_) return;
  std::vector<int> from = positions(kept);
  if (auto* scan = std::get_if<TableScan>(&rows_)) {
    scan->columns = items_at(scan->columns, from);
    slots_ = std::move(kept);
    return;
  }
  if (auto* file = std::get_if<FileRead>(&rows_)) {
    file->scan.columns = items_at(file->scan.columns, from);
    slots_ = std::move(kept);
    return;
  }
  map_columns(std::move(kept), [from](Columns all) { return Columns{items_at(all.arrays, from), all.rows}; });
}

void Relation::extend(std::vector<Computation> computations) {
  if (computations.empty()) return;
  if (std::ranges::any_of(computations, &Computation::needs_all_rows)) columns();
  if (std::holds_alternative<Columns>(rows_)) {
    for (const Computation& next : computations) append_in_blocks(next);
    return;
  }
  Slots slots = slots_;
  for (const Computation& next : computations) slots.insert(slots.end(), next.slots.begin(), next.slots.end());
  map_columns(slots, [slots, computations = std::move(computations)](Columns columns) {
    for (const Computation& next : computations)
      std::ranges::move(next.values(SlotScope(slots, columns.arrays), {0, columns.rows}),
                        std::back_inserter(columns.arrays));
    return columns;
  });
}

void Relation::append_in_blocks(const Computation& computation) {
  Columns& held = std::get<Columns>(rows_);
  const int64_t block_rows = computation.needs_all_rows ? held.rows : kExpressionBlockRows;
  auto compute = [&](size_t block) {
    const int64_t first = block * block_rows;
    return computation.values(SlotScope(slots_, held.arrays), {first, std::min(block_rows, held.rows - first)});
  };
  std::vector<ArrayPtr> added;
  if (held.rows <= block_rows) {
    added = compute(0);
  } else {
    const auto blocks = map_ordered(run_->context, divide_up(held.rows, block_rows), compute);
    for (size_t i = 0; i < computation.slots.size(); ++i) {
      std::vector<ArrayPtr> parts;
      for (const auto& block : blocks) parts.push_back(block[i]);
      added.push_back(concatenate(run_->slots[computation.slots[i]].type, parts, run_->context));
    }
  }
  std::ranges::move(added, std::back_inserter(held.arrays));
  slots_.insert(slots_.end(), computation.slots.begin(), computation.slots.end());
}

/// A file may skip rows by the condition, but doesn't test it.
void Relation::add_hint(FileRead& file, const BoundExpr& condition) const {
  std::optional<Filter> filter = condition.as_filter();
  auto column_of = [&](Slot slot) {
    return has(slot) ? std::optional(file.scan.columns[position(slot)]) : std::nullopt;
  };
  if (filter && name_columns(*filter, column_of)) file.scan.hint.parts.push_back(std::move(*filter));
}

Conditions Relation::push_down(const Conditions& conditions) {
  Conditions rest;
  for (const BoundPtr& condition : conditions)
    if (!push_down(condition)) rest.push_back(condition);
  return rest;
}

std::optional<Filter> Relation::as_filter(const BoundPtr& condition) const {
  auto* scan = std::get_if<TableScan>(&rows_);
  if (!scan) return std::nullopt;
  ArrayPtr same_for_all = constant_value(*condition);
  std::optional<Filter> filter = (same_for_all ? make_constant(same_for_all) : condition)->as_filter();
  auto column_of = [&](Slot slot) { return has(slot) ? std::optional(scan->columns[position(slot)]) : std::nullopt; };
  if (filter && !name_columns(*filter, column_of)) filter.reset();
  return filter;
}

bool Relation::push_down(const BoundPtr& condition) {
  if (auto* file = std::get_if<FileRead>(&rows_)) add_hint(*file, *condition);
  std::optional<Filter> filter = as_filter(condition);
  if (!filter) return false;
  TableScan* scan = table_scan();
  if (filter->needs == Filter::Needs::any) {
    scan->filter.parts.push_back(std::move(*filter));
  } else {
    std::ranges::move(filter->tests, std::back_inserter(scan->filter.tests));
    std::ranges::move(filter->parts, std::back_inserter(scan->filter.parts));
  }
  return true;
}

void Relation::filter(BoundPtr condition, Slots kept) {
  if (condition->needs_all_rows()) columns();
  // A scan knows its columns only by the slots that they had before any `rename`.
  TableScan* scan = table_scan();
  if (scan && std::ranges::equal(slots_, scan->columns, {}, {}, [&](int column) { return scan->slot_of(column); })) {
    scan->rest.push_back(std::move(condition));
    return keep(std::move(kept));
  }
  std::vector<int> from = positions(kept);
  map_columns(std::move(kept), [condition, from, slots = slots_, &context = run_->context](Columns all) {
    Bitmap passing(all.rows, false);
    evaluate_mask(*condition, SlotScope(slots, all.arrays), {0, all.rows}, passing.words(), context);
    Columns passed{items_at(all.arrays, from), static_cast<int64_t>(count_bits(passing.words(), all.rows))};
    if (passed.rows == all.rows) return passed;
    std::vector<uint32_t> rows;
    rows.reserve(passed.rows);
    for_each_set_bit(passing.words(), all.rows, [&](size_t row) { rows.push_back(row); });
    for (ArrayPtr& array : passed.arrays) array = take_rows(*array, rows, context);
    return passed;
  });
}

void Relation::sort(std::vector<SortKey> keys, uint64_t offset, uint64_t limit) {
  if (keys.empty() || limit == 0) return slice(offset, limit);
  if (offset > kDeepOffset)
    offset -= keep_page_candidates(keys, offset, limit, RankSearch::histogram_or_sample).value_or(0);
  const uint64_t end = saturating_add(offset, limit);
  CallContext& context = run_->context;
  if (auto* table = std::get_if<TableScan>(&rows_); table && end < table->snapshot->live_rows)
    hold_table_rows(top_rows(table->start(context), by_table_column(keys), end));
  for (SortKey& key : keys) key.column = position(key.column);
  const bool keeps_many = end > kMorselRows;
  hold(sort_rows(keeps_many ? take_stream_to_hold() : take_stream(), keys, end, context));
  slice(offset, kNoLimit);
}

void Relation::keep_top_by_length(std::vector<SortKey> keys, uint64_t count) {
  const auto* table = std::get_if<TableScan>(&rows_);
  if (!table || keys.empty() || count >= table->snapshot->live_rows) return;
  const BoundPtr& first_key = run_->slots[keys[0].column].expression;
  const std::optional<Slot> text = first_key ? measured_column(*first_key) : std::nullopt;
  if (!text) return;
  keys[0].column = *text;
  if (has_all(columns_of(keys)))
    hold_table_rows(top_rows(table->start(run_->context), by_table_column(keys), count, FirstKey::length));
}

std::optional<uint64_t> Relation::keep_page_candidates(std::vector<SortKey> keys, uint64_t offset, uint64_t limit,
                                                       RankSearch search) {
  const auto* table = std::get_if<TableScan>(&rows_);
  if (!table) return std::nullopt;
  const auto page =
      select_deep_offset_candidates(table->start(run_->context), by_table_column(keys), offset, limit, search);
  if (!page) return std::nullopt;
  hold_table_rows(page->rows);
  return page->rows_before;
}

std::vector<SortKey> Relation::by_table_column(std::vector<SortKey> keys) const {
  for (SortKey& key : keys) key.column = std::get<TableScan>(rows_).columns[position(key.column)];
  return keys;
}

void Relation::hold_table_rows(std::span<const Selection> rows) {
  const TableScan& table = std::get<TableScan>(rows_);
  hold(gather(*table.snapshot, rows, table.columns, run_->context));
}

void Relation::slice(uint64_t offset, uint64_t limit) {
  if (offset == 0 && limit == kNoLimit) return;
  if (auto* held = std::get_if<Columns>(&rows_)) {
    const uint64_t first = std::min<uint64_t>(offset, held->rows);
    held->rows = std::min(limit, held->rows - first);
    for (ArrayPtr& array : held->arrays) array = array->Slice(first, held->rows);
    return;
  }
  read(offset, limit);
}

double Relation::estimate_rows() {
  if (std::holds_alternative<FileRead>(rows_)) rows_ = take_stream();
  if (auto* stream = std::get_if<Stream>(&rows_)) return read_ahead(*stream, 0, run_->context).rows;
  const TableScan* scan = table_scan();
  return scan && !scan->passes_every_row() ? quorvane::estimate_rows(scan->start(run_->context)) : count_rows();
}

uint64_t Relation::count_rows() {
  TableScan* scan = table_scan();
  if (!scan) return hold_for_join()->num_rows();
  if (scan->passes_every_row()) return scan->snapshot->live_rows;
  scan->candidates = find_rows(scan->start(run_->context));
  scan->filter = {};
  scan->rest = {};
  return row_count(*scan->candidates);
}

bool Relation::has_more_rows_than(uint64_t count) {
  if (std::holds_alternative<FileRead>(rows_)) rows_ = take_stream();
  if (auto* stream = std::get_if<Stream>(&rows_)) return read_ahead(*stream, count, run_->context).rows > count;
  const TableScan* scan = table_scan();
  if (!scan || scan->passes_every_row()) return count_rows() > count;
  return !find_rows(scan->start(run_->context), count, 1).empty();
}

BatchPtr Relation::hold_for_join() {
  const bool is_scan = table_scan();
  is_charged_ = std::holds_alternative<Stream>(rows_);
  BatchPtr rows = batch();
  if (is_scan) run_->joins.charge(batch_bytes(*rows));
  return rows;
}

Stream Relation::take_stream() {
  if (depth_ > kDeepestStream) columns();
  if (auto* scan = std::get_if<TableScan>(&rows_))
    return scan_table(scan->snapshot, scan->start(run_->context), scan->columns, run_->batches);
  if (auto* file = std::get_if<FileRead>(&rows_)) {
    // The table is captured because the reader only borrows it.
    auto produce = [table = file->table, read = file->table->scan(file->scan, run_->context), &joins = run_->joins](
                       size_t morsel, Emit emit) {
      read(morsel, [&](const BatchPtr& batch) {
        joins.add_source(*batch);
        return emit(batch);
      });
    };
    return {schema(slots_), file->table->morsels(), std::move(produce)};
  }
  if (auto* held = std::get_if<Columns>(&rows_))
    return stream_of(make_batch(schema(slots_), held->rows, std::move(held->arrays)));
  return std::move(std::get<Stream>(rows_));
}

Stream Relation::take_stream_to_hold(uint64_t most_rows) {
  Stream stream = take_stream();
  return is_charged_ ? run_->joins.charging(std::move(stream), most_rows) : stream;
}

BatchPtr Relation::batch(ArrowSchemaPtr fields) {
  Columns& held = columns();
  for (size_t i = 0; i < held.arrays.size(); ++i) {
    ArrayPtr& array = held.arrays[i];
    const TypePtr& type = run_->slots[slots_[i]].type;
    const bool is_narrow_blob = array->type_id() == arrow::Type::BINARY && type->id() == arrow::Type::LARGE_BINARY;
    if (array->type_id() == arrow::Type::DICTIONARY || is_narrow_blob)
      array = concatenate(type, {&array, 1}, run_->context);
  }
  return make_batch(fields ? std::move(fields) : schema(slots_), held.rows, held.arrays);
}

ArrowSchemaPtr Relation::schema(const Slots& slots) const {
  arrow::FieldVector fields;
  for (Slot slot : slots) fields.push_back(arrow::field("", run_->slots[slot].type));
  return arrow::schema(std::move(fields));
}

Relation::Columns& Relation::columns() {
  if (!std::holds_alternative<Columns>(rows_)) read(0, kNoLimit);
  return std::get<Columns>(rows_);
}

void Relation::read(uint64_t offset, uint64_t limit) {
  CallContext& context = run_->context;
  if (auto* table = std::get_if<TableScan>(&rows_)) {
    const Scan scan = table->start(context);
    return hold(gather(*table->snapshot, find_rows(scan, offset, limit), table->columns, context));
  }
  depth_ = 0;
  hold(collect(take_stream_to_hold(saturating_add(offset, limit)), context, offset, limit));
}

void Relation::hold(const BatchPtr& batch) {
  rows_ = Columns{batch->columns(), batch->num_rows()};
  is_charged_ = false;
  depth_ = 0;
}

/// Transforms materialized rows at once, and a stream batch by batch.
void Relation::map_columns(Slots slots, std::function<Columns(Columns)> change) {
  if (auto* held = std::get_if<Columns>(&rows_)) {
    *held = change(std::move(*held));
  } else {
    Stream input = take_stream();
    ArrowSchemaPtr fields = schema(slots);
    auto produce = [produce = std::move(input.produce), change = std::move(change), fields](size_t morsel, Emit emit) {
      produce(morsel, [&](const BatchPtr& batch) {
        Columns changed = change({batch->columns(), batch->num_rows()});
        return changed.rows == 0 || emit(make_batch(fields, changed.rows, std::move(changed.arrays)));
      });
    };
    rows_ = Stream{fields, input.morsels, std::move(produce)};
    ++depth_;
  }
  slots_ = std::move(slots);
}

}  // namespace quorvane
