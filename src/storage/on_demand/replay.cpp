#include "storage/on_demand/replay.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <random>

#include "base/error.h"
#include "base/fork.h"
#include "base/numbers.h"
#include "data/cell.h"
#include "data/coerce.h"
#include "storage/snapshot/live_rows.h"

namespace quorvane {
namespace {

/// Reads a small integer that an old insert record holds as text like {"Int8":5}.
std::optional<int64_t> tagged_integer(std::string_view text) {
  size_t colon = text.find("\":");
  if (!text.starts_with("{\"") || !text.ends_with('}') || colon == text.npos) return std::nullopt;
  return parse_number<int64_t>(text.substr(colon + 2, text.size() - colon - 3));
}

uint64_t random_number() {
  std::random_device device;
  return uint64_t{device()} << 32 | device();
}

}  // namespace

ChangeReplayer::ChangeReplayer(const TableSchema& schema) : given_(schema), cells_(schema.columns.size()) {
  for (const Column& column : schema.columns)
    columns_.push_back({column.name, is_integer(column.type) ? ColumnType::int64 : column.type, {}, column.dimension});
}

TableSchema& ChangeReplayer::schema_to_grow() {
  if (!grown_) grown_ = std::make_shared<TableSchema>(given_);
  return *grown_;
}

std::optional<size_t> ChangeReplayer::position_of(std::string_view column) {
  if (next_column_ >= columns_.size()) next_column_ = 0;
  if (next_column_ < columns_.size() && columns_[next_column_].name == column) return next_column_++;
  return schema().column_index_by_name(column);
}

/// Returns nothing if no table file could hold the column.
std::optional<size_t> ChangeReplayer::add_column(const DeltaColumn& column) {
  if (column.name == kIdColumnName || !is_utf8(column.name) || columns_.size() == UINT16_MAX) return std::nullopt;
  cells_.emplace_back();
  return schema_to_grow().add_column(columns_.emplace_back(Column{std::string(column.name), column.type()}));
}

std::optional<Value> ChangeReplayer::coerce_for(size_t position, Value&& value) {
  Column& column = columns_[position];
  if (value.is_null() || (value.kind() == ValueKind::int64 && column.type == ColumnType::int64))
    return std::move(value);
  if (value.is_string()) {
    if (is_text(column.type)) return std::move(value);
    if (std::optional<int64_t> number = tagged_integer(value.as_bytes())) value = Value::int64(*number);
  }
  try {
    Value held = coerce(value, column);
    if (is_vector(column.type)) column.dimension = held.as_bytes().size() / sizeof(float);
    return held;
  } catch (const Error&) {
    return std::nullopt;
  }
}

void ChangeReplayer::add(const DeltaRecord& record) {
  size_t first = inserted_.size();
  inserted_.insert(inserted_.end(), record.ids.begin(), record.ids.end());
  highest_inserted_ = std::max(highest_inserted_, std::ranges::max(record.ids));
  for (const DeltaColumn& column : record.columns) {
    std::optional<size_t> position = position_of(column.name);
    if (!position) position = add_column(column);
    if (!position) continue;
    cells_[*position].inserted.resize(inserted_.size());
    std::span<Value> values = std::span(cells_[*position].inserted).subspan(first);
    column.read(values);
    for (Value& value : values) value = coerce_for(*position, std::move(value)).value_or(Value{});
  }
}

void ChangeReplayer::add(RowChange&& change) {
  if (change.id == RowId{}) return;
  bool inserts = change.kind == RowChange::Kind::insert;
  RowId& highest = inserts ? highest_inserted_ : highest_named_;
  highest = std::max(highest, change.id);
  if (inserts) inserted_.push_back(change.id);
  if (change.kind == RowChange::Kind::remove) deleted_.push_back(change.id);

  for (NamedCell& cell : change.cells) {
    std::optional<size_t> position = position_of(cell.column);
    std::optional<Value> value = position ? coerce_for(*position, std::move(cell.value)) : std::nullopt;
    if (!value) continue;
    Cells& cells = cells_[*position];
    if (inserts) {
      cells.inserted.resize(inserted_.size());
      cells.inserted.back() = *std::move(value);
    } else {
      cells.updated_ids.push_back(change.id);
      cells.updated.push_back(*std::move(value));
    }
  }
}

ChangeSet ChangeReplayer::finish() {
  ChangeSet change{.deletes = std::move(deleted_)};
  std::vector<ArrayPtr> inserts;
  for (size_t i = 0; i < columns_.size(); ++i) {
    Cells cells = std::move(cells_[i]);
    cells.inserted.resize(inserted_.size());
    if (!inserted_.empty()) inserts.push_back(coerce(cells.inserted, columns_[i]));
    if (!cells.updated.empty())
      change.updates.push_back({std::move(cells.updated_ids), static_cast<int>(i), coerce(cells.updated, columns_[i])});
    if (columns_[i].dimension != schema().columns[i].dimension)
      schema_to_grow().columns[i].dimension = columns_[i].dimension;
  }
  change.schema = grown_;
  if (!inserted_.empty()) change.inserts = rows_of_table(schema(), inserted_.size(), std::move(inserts));
  change.insert_ids = std::move(inserted_);
  return change;
}

void for_each_updated_row(const ChangeSet& change, const TableSchema& schema,
                          FunctionRef<void(const RowChange&)> report) {
  for (const Updates& updates : change.updates) {
    const Column& column = schema.columns[updates.column];
    const Value* for_all = std::get_if<Value>(&updates.values);
    RowChange update{RowChange::Kind::update, {}, {{column.name, for_all ? *for_all : Value{}}}};
    for (size_t i = 0; i < updates.ids.size(); ++i) {
      update.id = updates.ids[i];
      if (!for_all) update.cells[0].value = value_from_array(*std::get<ArrayPtr>(updates.values), i);
      report(update);
    }
  }
}

std::string encode_log_records(const LogTransaction& transaction, std::span<const ChangeSet> changes,
                               const TableSchema& schema) {
  LogEncoder log(transaction);
  for (const ChangeSet& change : changes) {
    if (change.inserts) log.insert(change.insert_ids, *change.inserts, schema);
    for_each_updated_row(change, schema, [&](const RowChange& row) { log.add(row); });
    for (RowId id : change.deletes) log.add({RowChange::Kind::remove, id});
  }
  return log.finish();
}

LogTransaction new_log_transaction(const CallContext& context) {
  static std::atomic<uint64_t> next = [] {
    after_fork([] { next = random_number(); });
    return random_number();
  }();
  uint64_t number = next++;
  return {number ? number : next++, std::chrono::floor<std::chrono::seconds>(context.now).time_since_epoch().count()};
}

}  // namespace quorvane
