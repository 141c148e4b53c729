#include "storage/snapshot/snapshot.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <map>
#include <numeric>

#include "base/assert.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "data/cell.h"
#include "data/coerce.h"
#include "data/concatenate.h"
#include "data/take_rows.h"
#include "storage/format/segment.h"
#include "storage/format/stored_values.h"
#include "storage/snapshot/live_rows.h"
#include "storage/snapshot/row_finder.h"
#include "storage/snapshot/sealed_blocks.h"

namespace quorvane {
namespace {

constexpr int64_t kLargestBlock = kMorselRows;

/// Keeps the first of rows that have the same id.
BatchPtr sorted_by_id(BatchPtr rows, CallContext& context) {
  std::span<const RowId> ids = ids_of(*rows);
  if (std::ranges::adjacent_find(ids, std::greater_equal{}) == ids.end()) return rows;
  std::vector<uint32_t> order(ids.size());
  std::iota(order.begin(), order.end(), 0);
  auto id_of = [&](uint32_t row) { return ids[row]; };
  std::ranges::stable_sort(order, {}, id_of);
  order.erase(std::ranges::unique(order, {}, id_of).begin(), order.end());
  return take_rows(*rows, order, context);
}

void add_blocks(Snapshot& table, BatchPtr rows, CallContext& context) {
  rows = sorted_by_id(std::move(rows), context);
  if (rows->num_rows() == 0) return;
  if (rows->num_rows() <= kLargestBlock) return table.add_segment(make_segment(rows, table.schema));
  auto block = [&](size_t i) { return make_segment(rows->Slice(i * kLargestBlock, kLargestBlock), table.schema); };
  for (SegmentPtr& segment : map_ordered(context, divide_up(rows->num_rows(), kLargestBlock), block))
    table.add_segment(std::move(segment));
}

void merge_last_blocks(Snapshot& table, size_t count, CallContext& context) {
  BatchPtr rows = live_rows(std::span(table.segments).last(count), *table.schema, context);
  table.segments.resize(table.segments.size() - count);
  add_blocks(table, std::move(rows), context);
}

void insert_rows(Snapshot& table, const ChangeSet& change, CallContext& context) {
  std::vector<SegmentView>& views = table.segments;
  size_t first_new = views.size();
  std::vector<ArrayPtr> columns = change.inserts->columns();
  for (size_t i = 0; i < columns.size(); ++i)
    if (const Column& column = table.schema->columns[i]; is_quantized(column.type))
      columns[i] = quantize_vectors(columns[i], column, context);
  add_blocks(table, rows_with_ids(change.insert_ids, std::move(columns)), context);

  // Appended rows are kept in the order of their ids, although those of a transaction may arrive late.
  size_t first_later = first_new;
  while (first_later > table.stored_segments &&
         views[first_later - 1].segment->max_id() >= views[first_new].segment->min_id())
    --first_later;
  if (first_later < first_new) merge_last_blocks(table, views.size() - first_later, context);

  auto size_of = [&](size_t i) { return views[table.stored_segments + i].live_rows; };
  size_t count = blocks_to_merge(views.size() - table.stored_segments, kLargestBlock, size_of);
  if (count > 1) merge_last_blocks(table, count, context);
}

/// Calls visit(T&, place, position in `ids`) for each live row among the ids. Morsels of ids are visited in parallel,
/// each with a T of its own for every segment that it meets. Returns these for each segment, in the order of the ids.
template <class T, class Visit>
std::map<uint32_t, std::vector<T>> gather_by_segment(const Snapshot& table, const RowIds& ids, Visit visit,
                                                     CallContext& context) {
  std::vector<std::map<uint32_t, T>> morsels(divide_up(ids.size(), kMorselRows));
  parallel_for_rows(context, ids.size(), morsels.size(), [&](size_t morsel) {
    std::map<uint32_t, T>& parts = morsels[morsel];
    auto last = parts.end();
    RowFinder finder(table);
    for (size_t i = morsel * kMorselRows, end = std::min(i + kMorselRows, ids.size()); i < end; ++i) {
      std::optional<RowPlace> place = finder.locate(ids[i]);
      if (!place) continue;
      if (last == parts.end() || last->first != place->segment) last = parts.try_emplace(place->segment).first;
      visit(last->second, *place, static_cast<uint32_t>(i));
    }
  });
  std::map<uint32_t, std::vector<T>> gathered;
  for (std::map<uint32_t, T>& parts : morsels)
    for (auto& [segment, part] : parts) gathered[segment].push_back(std::move(part));
  return gathered;
}

/// Assigns the value at position `source` of an update to a row.
struct Assignment {
  uint32_t row;
  uint32_t source;
};

using Assignments = std::vector<Assignment>;

/// If a row is assigned twice, the last value wins.
ColumnPatch make_patch(std::vector<Assignments> parts, const ArrayPtr& values) {
  Assignments& assignments = parts.front();
  for (const Assignments& part : std::span(parts).subspan(1))
    assignments.insert(assignments.end(), part.begin(), part.end());
  if (std::ranges::adjacent_find(assignments, std::greater_equal{}, &Assignment::row) != assignments.end()) {
    std::ranges::reverse(assignments);
    std::ranges::stable_sort(assignments, {}, &Assignment::row);
    assignments.erase(std::ranges::unique(assignments, {}, &Assignment::row).begin(), assignments.end());
  }
  std::vector<uint32_t> rows(assignments.size()), sources(assignments.size());
  std::ranges::transform(assignments, rows.begin(), &Assignment::row);
  std::ranges::transform(assignments, sources.begin(), &Assignment::source);
  bool as_given = values->length() == 1 && rows.size() == 1;
  return {std::move(rows), without_dictionary(as_given ? values : take_rows(*values, sources))};
}

void update_rows(Snapshot& table, const Updates& updates, CallContext& context) {
  const Column& column = table.schema->columns[updates.column];
  if (is_vector(column.type) && column.dimension == 0) return;  // All its cells are NULL, and stay so.
  const Value* for_all = std::get_if<Value>(&updates.values);
  ArrayPtr values = for_all ? coerce(std::span(for_all, 1), column) : std::get<ArrayPtr>(updates.values);
  if (is_vector(column.type) && values->type_id() != arrow::Type::FIXED_SIZE_LIST) values = coerce(values, column);

  auto assign = [&](Assignments& assignments, RowPlace place, uint32_t position) {
    assignments.emplace_back(place.row, for_all ? 0 : position);
  };
  auto by_segment = gather_by_segment<Assignments>(table, updates.ids, assign, context);
  std::vector<std::pair<uint32_t, std::vector<Assignments>>> tasks(std::move_iterator(by_segment.begin()),
                                                                   std::move_iterator(by_segment.end()));
  parallel_for_rows(context, updates.ids.size(), tasks.size(), [&](size_t i) {
    auto& [segment, parts] = tasks[i];
    SegmentView& view = table.segments[segment];
    ColumnPatch cells = make_patch(std::move(parts), values);
    if (is_quantized(column.type)) {
      cells.codes = quantize_vectors(cells.values, column, context);
      cells.values = Chunk(cells.codes, column).to_arrow({0, cells.codes->length()}, column.arrow_type());
    }
    view.patches = Patches::add(view.patches, updates.column, std::move(cells), context);
  });
}

void delete_rows(Snapshot& table, const RowIds& ids, CallContext& context) {
  auto note = [](std::vector<uint32_t>& rows, RowPlace place, uint32_t) { rows.push_back(place.row); };
  for (const auto& [segment, parts] : gather_by_segment<std::vector<uint32_t>>(table, ids, note, context)) {
    SegmentView& view = table.segments[segment];
    auto bits = view.deletion_bits ? *view.deletion_bits : std::vector<uint64_t>(words_for_bits(view.segment->rows()));
    for (const std::vector<uint32_t>& rows : parts)
      for (uint32_t row : rows) set_bit(bits.data(), row);
    view.live_rows = view.segment->rows() - count_bits(bits.data(), view.segment->rows());
    view.deletion_bits = std::make_shared<std::vector<uint64_t>>(std::move(bits));
  }
}

/// Rebuilds the in-memory blocks that are mostly deleted or patched. For a table without files this is the only
/// compaction.
void compact_blocks(Snapshot& table, CallContext& context) {
  std::vector<SegmentView>& views = table.segments;
  for (size_t i = views.size(); i-- > table.stored_segments;) {
    uint32_t rows = views[i].segment->rows();
    uint64_t patch = views[i].patches ? views[i].patches->size() : 0;
    if (views[i].live_rows == 0) {
      views.erase(views.begin() + i);
    } else if (views[i].live_rows < rows / 2 || patch > std::max(rows / 2, 256u)) {
      views[i] = {.segment = make_segment(live_rows({&views[i], 1}, *table.schema, context), table.schema),
                  .live_rows = views[i].live_rows};
    }
  }
}

template <class Number>
Number number_in(const Chunk& chunk, uint32_t row) {
  Number number;
  chunk.read({row, 1}, &number);
  return number;
}

/// Reads numbers and texts directly, since an array of one row costs many times what they do.
Value cell_of(const Chunk& chunk, uint32_t row, const Column& column) {
  if (chunk.is_null(row)) return {};
  if (is_integer(column.type)) return Value::int64(number_in<int64_t>(chunk, row));
  if (is_float(column.type)) return Value::float64(number_in<double>(chunk, row));
  if (is_text(column.type)) return Value::string(std::string(chunk.text(row)));
  if (column.type == ColumnType::date) return Value::date(static_cast<int32_t>(number_in<int64_t>(chunk, row)));
  if (column.type == ColumnType::timestamp) return Value::timestamp(number_in<int64_t>(chunk, row));
  if (column.type == ColumnType::boolean) {
    uint64_t bit;
    chunk.read_booleans({row, 1}, &bit);
    return Value::boolean(bit);
  }
  return value_from_array(*chunk.to_arrow({row, 1}, column.arrow_type()), 0);
}

}  // namespace

std::optional<RowPlace> Snapshot::locate(RowId id) const {
  auto find_in = [&](size_t i) -> std::optional<RowPlace> {
    const Segment& segment = *segments[i].segment;
    if (id < segment.min_id() || id > segment.max_id()) return std::nullopt;
    std::optional<uint32_t> row = segment.find(id);
    if (!row || segments[i].is_deleted(*row)) return std::nullopt;
    return RowPlace{static_cast<uint32_t>(i), *row};
  };
  // The ranges of segments nearly always ascend, so bisecting is a good guess even where they don't.
  size_t guess = 0;
  for (size_t left = segments.size(); left > 1; left -= left / 2)
    if (segments[guess + left / 2].segment->min_id() <= id) guess += left / 2;
  if (segments.empty()) return std::nullopt;
  if (auto place = find_in(guess)) return place;
  for (size_t i = 0; i < segments.size(); ++i)
    if (auto place = find_in(i)) return place;
  return std::nullopt;
}

RowId Snapshot::highest_id() const {
  RowId highest{};
  for (const SegmentView& view : segments) highest = std::max(highest, view.segment->max_id());
  return highest;
}

Value Snapshot::cell(RowPlace place, int column) const {
  const SegmentView& view = segments[place.segment];
  if (view.patches)
    if (std::optional<Value> patch = view.patches->cell(column, place.row)) return *std::move(patch);
  return cell_of(*view.segment->chunk(column, ReadPattern::point), place.row, schema->columns[column]);
}

uint64_t Snapshot::count_nulls(int column) const {
  uint64_t count = 0;
  for (const SegmentView& view : segments) {
    uint32_t rows = view.segment->rows();
    std::vector<uint64_t> nulls(words_for_bits(rows));
    view.segment->chunk(column)->read_nulls({0, rows}, nulls.data());
    if (const ColumnPatch* patch = view.column_patch(column))
      for (size_t i = 0; i < patch->rows.size(); ++i)
        (patch->values->IsNull(i) ? set_bit : clear_bit)(nulls.data(), patch->rows[i]);
    for (size_t i = 0; view.deleted() && i < nulls.size(); ++i) nulls[i] &= ~view.deleted()[i];
    count += count_bits(nulls.data(), rows);
  }
  return count;
}

SnapshotPtr Snapshot::with(const ChangeSet& change, CallContext& context) const {
  auto next = std::make_shared<Snapshot>(*this);
  next->apply(change, context);
  return next;
}

void Snapshot::apply(const ChangeSet& change, CallContext& context) {
  schema = schema_after(schema, change);
  QV_ASSERT(is_coerced(change, *schema));
  if (!change.insert_ids.empty()) insert_rows(*this, change, context);
  for (const Updates& updates : change.updates) update_rows(*this, updates, context);
  delete_rows(*this, change.deletes, context);
  if (change.names_rows()) compact_blocks(*this, context);
  recount();
}

void Snapshot::add_segment(SegmentPtr segment) {
  uint32_t rows = segment->rows();
  SegmentView view{.segment = std::move(segment), .live_rows = rows};
  if (const uint64_t* bits = view.segment->stored_deletions()) {
    view.deletion_bits = std::make_shared<std::vector<uint64_t>>(bits, bits + words_for_bits(rows));
    view.live_rows -= count_bits(bits, rows);
  }
  segments.push_back(std::move(view));
}

void Snapshot::recount() {
  uint64_t position = 0;
  live_rows = 0;
  for (SegmentView& view : segments) {
    view.first_position = RowPosition{position};
    position += view.segment->rows();
    live_rows += view.live_rows;
  }
}

}  // namespace quorvane
