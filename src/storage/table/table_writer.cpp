#include "storage/table/table_writer.h"

#include <arrow/record_batch.h>

#include <algorithm>

#include "base/assert.h"
#include "base/error.h"
#include "data/byte_count.h"
#include "storage/constraints/check.h"
#include "storage/constraints/defaults.h"
#include "storage/constraints/foreign_keys.h"
#include "storage/format/schema_block.h"
#include "storage/index/index_manager.h"
#include "storage/on_demand/compaction.h"
#include "storage/on_demand/on_demand_storage.h"
#include "storage/table/publish.h"

namespace quorvane {
namespace {

/// Above this many bytes of buffered inserts, a writer spills them to the table file before it accepts more.
constexpr uint64_t kMaxBufferedBytes = 64 << 20;

/// Returns an incarnation that no other snapshot has, for rows that may never be published. Nothing that caches such a
/// snapshot will then compare it with a later one, and so read groups that were cut off the file.
uint64_t pending_incarnation() { return UINT64_MAX - next_logical_time(); }

/// Tells whether a row can go to a side file as it is. Vectors and blobs are converted on their way.
bool is_simple_row(std::span<const Value> row, const TableSchema& schema) {
  uint64_t bytes = 0;
  for (const Value& cell : row) bytes += bytes_in(cell);
  auto is_converted = [](ColumnType type) {
    return is_vector(type) || type == ColumnType::blob || type == ColumnType::null;
  };
  return !row.empty() && bytes <= kLargestSmallChange / 16 &&
         std::ranges::none_of(schema.columns, is_converted, &Column::type);
}

bool has_quantized_columns(const TableSchema& schema) {
  return std::ranges::any_of(schema.columns, is_quantized, &Column::type);
}

/// Rows that `write` updates or deletes count as unflushed until the next flush. Those of a statement never do.
Applied apply_and_publish(TableWriter& writer, ChangeSet change) {
  const bool names_rows = change.names_rows();
  Applied applied = writer.apply(std::move(change), ReturnIds::yes);
  if (names_rows && applied.changed) {
    OnDemandStorage& state = writer.table().state();
    auto guard = state.lock_state(Refresh::epoch_only);
    state.changed_by_id = true;
  }
  writer.publish();
  return applied;
}

}  // namespace

TableWriter::TableWriter(TablePtr table, CallContext& context, Locking locking)
    : table_(std::move(table)), state_(table_->state()), context_(context), lock_(std::in_place, *table_, context) {
  auto begin_write = [&] {
    state_.begin_write(context_);
    auto guard = state_.lock_state(Refresh::epoch_only);
    schema_ = state_.schema();
  };
  begin_write();
  if (locking == Locking::with_related) {
    if (std::vector<TablePtr> tables = related_tables(table_); tables.size() > 1) {
      lock_.reset();  // Several tables must be locked in the global lock order.
      related_.emplace(std::move(tables), context);
      lock_.emplace(*table_, context);
      begin_write();
    }
  }
  if (!state_.has_memtable_rows()) return;
  flush_memtable();
  begin_write();
}

void TableWriter::flush_memtable() {
  draft_.kind = WriteKind::flush_memtable;
  const bool needs_check = needs_constraint_check();
  for (ChangeSet& change : state_.memtable_changes(context_)) {
    if (needs_check)
      apply_memtable_rows(change);
    else
      add(std::move(change));
  }
  publish_draft();
}

/// Another process may have added a constraint since the rows were accepted. Bisecting finds those that violate it.
void TableWriter::apply_memtable_rows(const ChangeSet& rows) {
  const RowIds& ids = rows.insert_ids;
  try {
    apply(rows);
    return;
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::constraint) throw;
    if (ids.size() == 1) return draft_.violations.push_back(error.what());
  }
  const size_t half = ids.size() / 2;
  apply_memtable_rows({.inserts = rows.inserts->Slice(0, half), .insert_ids = {ids.begin(), ids.begin() + half}});
  apply_memtable_rows({.inserts = rows.inserts->Slice(half), .insert_ids = {ids.begin() + half, ids.end()}});
}

TableWriter::TableWriter(TablePtr table, TableSchema schema, CallContext& context)
    : table_(std::move(table)),
      state_(table_->state()),
      context_(context),
      schema_(std::make_shared<TableSchema>(std::move(schema))) {
  truncate();
}

SnapshotPtr TableWriter::now() {
  if (!draft_.rows) draft_.rows = state_.saved();
  if (draft_.applied == draft_.changes.size()) return draft_.rows;
  auto next = std::make_shared<Snapshot>(*draft_.rows);
  for (const ChangeSet& change : std::span(draft_.changes).subspan(draft_.applied)) next->apply(change, context_);
  draft_.applied = draft_.changes.size();
  return draft_.rows = std::move(next);
}

Applied TableWriter::apply(ChangeSet change, ReturnIds return_ids) {
  if (draft_.bytes > kMaxBufferedBytes) write_groups_ahead();
  if (change.inserts) change.inserts = with_generated_values(std::move(change.inserts));
  ArrowSchemaPtr given = change.inserts ? change.inserts->schema() : nullptr;
  change = coerce_change(std::move(change), *schema_);
  Applied applied = change.names_rows() ? drop_noop_rows(change, *now()) : Applied{};
  bool adds_columns = change.schema && change.schema->columns.size() > schema_->columns.size();
  applied.changed = change.inserts || change.names_rows() || adds_columns;
  if (!applied.changed) return applied;
  if (needs_constraint_check())
    check_constraints(std::array{ChangedTable(table_, now(), change, std::move(given), context_)});

  if (change.inserts && change.insert_ids.empty()) {
    uint64_t rows = change.inserts->num_rows();
    change.insert_ids = draft_.replaces_rows() ? ids_after(RowId{draft_.last_id}, rows) : table_->take_ids(rows);
  }
  if (return_ids == ReturnIds::yes) applied.inserted = change.insert_ids;
  add(std::move(change));
  return applied;
}

std::optional<RowId> TableWriter::try_insert_row(std::vector<Value>& row) {
  QV_ASSERT(draft_.is_empty() && row.size() == schema_->columns.size());
  if (!is_simple_row(row, *schema_) || !surely_meets_constraints(row)) return std::nullopt;
  const RowId id = table_->take_ids(1).front();
  draft_.kind = WriteKind::insert_row;
  draft_.row = std::move(row);
  draft_.last_id = number_of(id);
  return id;
}

bool TableWriter::surely_meets_constraints(std::span<const Value> row) {
  for (int column = 0; column < std::ssize(row); ++column) {
    const ColumnConstraints& rules = schema_->columns[column].constraints;
    if (rules.check || rules.foreign_key) return false;
    if (row[column].is_null() && (rules.not_null || rules.autoincrement)) return false;
    if ((rules.primary_key || rules.unique) && !is_surely_new_key(column, row[column])) return false;
  }
  return std::ranges::all_of(IndexManager(*table_).definitions(*schema_), [&](const IndexDefinition& index) {
    if (!index.unique) return true;
    const size_t first = *schema_->column_index_by_name(index.columns.front());
    return is_surely_new_key(first, row[first]);
  });
}

bool TableWriter::is_surely_new_key(int column, const Value& key) {
  const bool has_exact_hash =
      key.is_string() || (!key.is_null() && traits(schema_->columns[column].type).physical == PhysicalType::int64);
  return has_exact_hash && !state_.may_hold_key(column, key, context_);
}

BatchPtr TableWriter::with_generated_values(BatchPtr rows) {
  auto highest_taken = [&](int column) {
    int64_t highest = highest_number(*now(), column, context_);
    int64_t reserved = draft_.replaces_rows() ? 0 : table_->reserved_numbers();
    return reserved == 0 ? highest : std::max(highest, reserved);
  };
  return fill_defaults(std::move(rows), *schema_, highest_taken, context_.now).rows;
}

/// Most tables have no constraints to check, and inserting into them builds no snapshot.
bool TableWriter::needs_constraint_check() {
  return related_ || schema_->has_constraints() ||
         std::ranges::count(IndexManager(*table_).definitions(*schema_), true, &IndexDefinition::unique);
}

void TableWriter::add(ChangeSet change) {
  SchemaPtr schema = schema_after(schema_, change);
  QV_ASSERT(is_coerced(change, *schema));
  QV_ASSERT(std::ranges::adjacent_find(change.insert_ids, std::greater_equal{}) == change.insert_ids.end());
  // A vector that cannot be quantized is found here, before anything is written.
  if (has_quantized_columns(*schema)) {
    draft_.rows = now()->with(change, context_);
    ++draft_.applied;
  }
  draft_.adds_columns |= schema->columns.size() > schema_->columns.size();
  if (change.inserts) draft_.bytes += bytes_in(*change.inserts);
  if (change.inserts) draft_.last_id = std::max(draft_.last_id, number_of(change.insert_ids.back()));
  schema_ = std::move(schema);
  draft_.changes.push_back(std::move(change));
}

void TableWriter::write_groups_ahead() {
  bool is_creating = !lock_;
  // Rows that replace a table go into a file of their own, all at once.
  if (state_.in_memory() || (draft_.replaces_rows() && !is_creating)) return;
  state_.modify_files([&] {
    SnapshotPtr rows = now();
    const uint64_t incarnation = draft_.spilled ? rows->incarnation : pending_incarnation();
    if (!draft_.spilled && !state_.file_state().image) {
      draft_.spilled = state_.files().create({.schema = is_creating ? schema_ : state_.saved()->schema}, context_);
      if (!is_creating) state_.reload();
    }
    draft_.spilled =
        state_.files().write_groups_ahead(*rows, draft_.spilled ? draft_.spilled : state_.file_state().image, context_);
    auto stored = std::make_shared<Snapshot>(snapshot_of(draft_.spilled));
    stored->schema = schema_;
    stored->incarnation = incarnation;
    stored->epoch = rows->epoch;
    draft_.rows = std::move(stored);
  });
  draft_.changes.clear();
  draft_.applied = draft_.bytes = 0;
}

void TableWriter::truncate() {
  auto schema = std::make_shared<TableSchema>(*schema_);
  for (Column& column : schema->columns) column.dimension = 0;
  schema_ = std::move(schema);
  draft_ = {};
  draft_.rows = std::make_shared<Snapshot>(Snapshot{.schema = schema_, .incarnation = pending_incarnation()});
  draft_.kind = WriteKind::replace_rows;
}

void TableWriter::alter(SchemaChange change) {
  QV_ASSERT(draft_.is_empty());
  serialize_table_schema(change.schema);  // It refuses what cannot be stored.
  draft_.kind = WriteKind::change_columns;
  draft_.new_columns = std::move(change);
}

bool TableWriter::set_compression(BlockCodec codec) {
  QV_ASSERT(draft_.is_empty());
  if (!now()->segments.empty()) return false;
  draft_.kind = WriteKind::change_codec;
  draft_.codec = codec;
  return true;
}

void TableWriter::publish() {
  if (!draft_.is_empty()) publish_draft();
  lock_.reset();
  related_.reset();
  if (!state_.in_memory() && context_.durability != DurabilityLevel::fast) state_.files().sync(context_.durability);
}

void TableWriter::mark_indexes_stale() {
  IndexManager indexes(*table_);
  if (draft_.adds_columns) indexes.drop_leftovers(*state_.saved()->schema);
  if (draft_.kind == WriteKind::change_rows && !draft_.spilled)
    indexes.mark_stale_for(draft_.changes, *schema_);
  else
    indexes.mark_stale();
}

void TableWriter::publish_draft() {
  mark_indexes_stale();
  state_.modify_files([&] {
    bool files_changed = !state_.in_memory() && write_files();
    SnapshotPtr rows = files_changed ? nullptr : snapshot_to_publish();
    publish_atomically(std::array{table_.get()}, [&] {
      if (draft_.replaces_rows()) state_.note_new_incarnation(draft_.last_id);
      if (draft_.kind == WriteKind::flush_memtable) state_.clear_memtable();
      for (const std::string& violation : draft_.violations) state_.note_unsavable_rows(1, violation);
      if (draft_.kind == WriteKind::change_codec) state_.codec_in_memory = draft_.codec;
      if (files_changed)
        state_.note_files_changed();
      else if (draft_.kind == WriteKind::insert_row)
        state_.note_row(RowId{draft_.last_id}, draft_.row);
      else
        state_.note(std::move(draft_.changes), std::move(rows));
    });
  });
  draft_ = {};
  state_.maybe_compact(context_);
}

SnapshotPtr TableWriter::snapshot_to_publish() {
  if (draft_.applied > 0 && draft_.applied == draft_.changes.size()) return draft_.rows;
  if (!state_.in_memory()) return nullptr;  // The change is in the files, so nothing that can be cancelled may follow.
  if (draft_.kind == WriteKind::change_columns)
    return std::make_shared<Snapshot>(with_columns(*now(), draft_.new_columns, context_));
  return draft_.replaces_rows() || draft_.bytes > kLargestSmallChange ? now() : nullptr;
}

bool TableWriter::write_files() {
  switch (draft_.kind) {
    case WriteKind::change_rows:
    case WriteKind::flush_memtable:
      if (!draft_.spilled) return !draft_.changes.empty() && write_changes();
      write_groups();
      break;
    case WriteKind::insert_row:
      create_empty_file();
      state_.files().append_row(RowId{draft_.last_id}, draft_.row, *schema_, context_);
      return false;
    case WriteKind::replace_rows:
      state_.begin_truncation();
      if (state_.file_state().image)
        state_.files().rewrite(*now(), keep_columns(*schema_), context_);
      else
        write_groups();
      break;
    case WriteKind::change_columns:
      write_columns();
      break;
    case WriteKind::change_codec:
      create_empty_file();
      state_.files().write_codec(draft_.codec, context_);
      break;
  }
  return true;
}

bool TableWriter::write_changes() {
  const FileState& stored = state_.file_state();
  WriteTarget target = draft_.adds_columns ? WriteTarget::groups
                                           : choose_write_target(draft_.changes, *schema_, stored, context_.durability,
                                                                 [&] { return state_.saved(); });
  if (target != WriteTarget::groups) {
    create_empty_file();
    state_.files().write_side_file(target, draft_.changes, *schema_, context_);
    return false;
  }
  write_groups();
  return true;
}

void TableWriter::write_groups() {
  if (const ImagePtr& image = draft_.spilled ? draft_.spilled : state_.file_state().image)
    state_.files().compact(*now(), image, context_);
  else
    state_.files().create(*now(), context_);
}

void TableWriter::write_columns() {
  const SchemaChange& change = draft_.new_columns;
  create_empty_file();
  // A footer without constraints would take those that the table was declared with.
  if (!change.schema.has_constraints()) state_.forget_declared_constraints(context_);
  if (!change.keeps_rows_of(*schema_)) {
    state_.begin_dropping_columns(change.dropped_from(*schema_));
    return state_.files().rewrite(*now(), change, context_);
  }

  Snapshot rows = with_columns(*now(), change, context_);
  if (change.schema.extends(*schema_)) return state_.files().write_schema(rows.schema, context_);
  // The side files know columns by their old names.
  state_.files().compact(rows, state_.file_state().image, context_);
}

void TableWriter::create_empty_file() {
  if (state_.file_state().image) return;
  state_.files().create(*state_.saved(), context_);
  state_.reload();
}

SnapshotPtr TableWriter::finish_creation() {
  if (!state_.in_memory() && (draft_.spilled || !draft_.changes.empty())) write_groups();
  return now();
}

Applied write(const TableRef& table, Plan plan, CallContext& context) {
  TableWriter writer(table.table(), context);
  return apply_and_publish(writer, plan(*writer.now()));
}

Applied write(const TableRef& table, ChangeSet change, CallContext& context) {
  TableWriter writer(table.table(), context);
  return apply_and_publish(writer, std::move(change));
}

}  // namespace quorvane
