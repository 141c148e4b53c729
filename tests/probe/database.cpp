// Databases, their tables and snapshots, without SQL.

#include "database.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include "data/coerce.h"
#include "python/values.h"
#include "storage/on_demand/on_demand_storage.h"
#include "storage/scan/read.h"
#include "storage/table/multi_table_commit.h"
#include "storage/table/table_writer.h"

namespace quorvane::python {

/// Takes a list of numbers, or a pyarrow.Array of int64.
template <>
struct Convert<RowIds> {
  static RowIds from(PyObject* object) {
    RowIds ids;
    if (PyObject_HasAttrString(object, "__arrow_c_array__")) {
      ArrayPtr numbers = coerce(from_python<ArrayPtr>(object), {"_id", ColumnType::int64});
      ids.assign(numbers->data()->GetValues<RowId>(1), numbers->data()->GetValues<RowId>(1) + numbers->length());
    } else {
      for (uint64_t id : from_python<std::vector<uint64_t>>(object)) ids.push_back(RowId{id});
    }
    return ids;
  }
  static Object to(const RowIds& ids) {
    Object list(PyList_New(ids.size()));
    for (size_t i = 0; i < ids.size(); ++i) PyList_SET_ITEM(list.get(), i, to_python(number_of(ids[i])).release());
    return list;
  }
};

int position_of(const TableSchema& schema, std::string_view name) {
  if (name == kIdColumnName) return kIdColumn;
  std::optional<size_t> position = schema.column_index_by_name(name);
  if (!position) throw Exception{PyExc_KeyError, name};
  return static_cast<int>(*position);
}

namespace {

constexpr std::array kCodecNames = {"none", "lz4", "zstd"};

struct ProbeTable {
  TablePtr table;
  DurabilityLevel durability;
  SchemaPtr seen = nullptr;
};

using Seconds = std::optional<double>;

/// Runs `body` without the interpreter lock; what goes wrong in it is an OSError.
auto in_storage(DurabilityLevel durability, auto body, Seconds wait = {}) {
  CallContext context;
  context.durability = durability;
  if (wait)
    context.lock_deadline = Deadline::clock::now() + std::chrono::microseconds(static_cast<int64_t>(*wait * 1e6));
  return without_gil([&] { return raising(PyExc_OSError, [&] { return body(context); }); });
}

void with_writer(ProbeTable& probe, FunctionRef<void(TableWriter&)> body, Seconds wait = {}) {
  auto write = [&](CallContext& context) {
    TableWriter writer(probe.table, context);
    body(writer);
    writer.publish();
  };
  in_storage(probe.durability, write, wait);
}

Applied apply(ProbeTable& probe, ChangeSet change, Seconds wait = {}) {
  Applied applied;
  auto body = [&](TableWriter& writer) { applied = writer.apply(std::move(change), ReturnIds::yes); };
  with_writer(probe, body, wait);
  return applied;
}

const TableSchema& schema_of(ProbeTable& probe) {
  return *(probe.seen = raising(PyExc_OSError, [&] { return probe.table->schema(); }));
}

void for_each_item(PyObject* dict, FunctionRef<void(PyObject* key, PyObject* value)> visit) {
  PyObject *key, *value;
  for (Py_ssize_t at = 0; PyDict_Next(from_python<DictArgument>(dict).object, &at, &key, &value);) visit(key, value);
}

Column column_of(std::string name, std::string_view type) {
  return {std::move(name), by_name<ColumnType>(type, kColumnTypes, &ColumnTypeTraits::name)};
}

/// Takes a list of dicts, or Arrow data.
BatchPtr rows_of(PyObject* rows, const TableSchema& schema) {
  if (rows == Py_None) return nullptr;
  return PyList_Check(rows) ? py_rows_to_batch(rows, schema) : from_python<BatchPtr>(rows);
}

/// Takes {id: {column: value}}.
std::vector<Updates> updates_of(PyObject* rows, const TableSchema& schema) {
  std::vector<Updates> updates;
  if (rows == Py_None) return updates;
  for_each_item(rows, [&](PyObject* id, PyObject* cells) {
    for_each_item(cells, [&](PyObject* name, PyObject* value) {
      int column = position_of(schema, from_python<std::string_view>(name));
      updates.push_back({{RowId{from_python<uint64_t>(id)}}, column, read_cell(value, schema.columns.at(column))});
    });
  });
  return updates;
}

// Snapshots

BatchPtr read_snapshot(ProbeSnapshot& probe, std::optional<std::vector<std::string>> columns,
                       std::optional<RowIds> ids) {
  const Snapshot& snapshot = *probe.snapshot;
  ReadSpec spec{columns ? std::vector<int>{} : all_columns(*snapshot.schema)};
  for (const std::string& name : columns.value_or(std::vector<std::string>{}))
    spec.columns.push_back(position_of(*snapshot.schema, name));
  if (ids) spec.rows = std::span<const RowId>(*ids);
  return in_storage(DurabilityLevel::fast, [&](CallContext& context) { return read(snapshot, spec, context); });
}

std::tuple<RowIds, RowIds, RowIds> changed_since(ProbeSnapshot& after, PyObject* before) {
  if (!PyObject_TypeCheck(before, Instance<ProbeSnapshot>::type)) wrong_type("Snapshot", before);
  const Snapshot& earlier = *reinterpret_cast<Instance<ProbeSnapshot>*>(before)->object->snapshot;
  CallContext context;
  auto [inserted, updated, deleted] = changed_rows(earlier, *after.snapshot, context);
  return {inserted, updated, deleted};
}

uint64_t count_nulls(ProbeSnapshot& probe, std::string_view column) {
  return probe.snapshot->count_nulls(position_of(*probe.snapshot->schema, column));
}

std::pair<size_t, size_t> count_segments(ProbeSnapshot& probe) {
  return {probe.snapshot->stored_segments, probe.snapshot->segments.size() - probe.snapshot->stored_segments};
}

const Class<ProbeSnapshot> kSnapshot{
    no_constructor("Snapshot"),
    {
        method<read_snapshot>("read(columns=None, ids=None)"),
        method<changed_since>("changed_since(before)", "Returns the ids inserted, updated and deleted."),
        method<count_nulls>("count_nulls(column)"),
        method<count_segments>("segments()", "Counts the row groups and the blocks in memory."),
    }};

// Tables

std::unique_ptr<ProbeSnapshot> snapshot(ProbeTable& probe) {
  return std::make_unique<ProbeSnapshot>(
      in_storage(probe.durability, [&](CallContext&) { return probe.table->snapshot(); }));
}

BatchPtr read_table(ProbeTable& probe, std::optional<std::vector<std::string>> columns, std::optional<RowIds> ids) {
  return read_snapshot(*snapshot(probe), std::move(columns), std::move(ids));
}

uint64_t count(ProbeTable& probe) { return snapshot(probe)->snapshot->live_rows; }

RowIds insert(ProbeTable& probe, PyObject* rows, Seconds wait) {
  return apply(probe, {.inserts = rows_of(rows, probe.seen ? *probe.seen : schema_of(probe))}, wait).inserted;
}

std::vector<Value> cells_of(ProbeTable& probe, DictArgument row) {
  std::vector<Value> cells;
  for (const Column& column : schema_of(probe).columns) {
    PyObject* cell = PyDict_GetItemString(row.object, column.name.c_str());
    cells.push_back(cell ? read_cell(cell, column) : Value{});
  }
  return cells;
}

std::optional<uint64_t> try_insert_row(ProbeTable& probe, DictArgument row) {
  std::vector<Value> cells = cells_of(probe, row);
  std::optional<RowId> id;
  with_writer(probe, [&](TableWriter& writer) { id = writer.try_insert_row(cells); });
  return id ? std::optional(number_of(*id)) : std::nullopt;
}

std::optional<uint64_t> insert_into_memtable(ProbeTable& probe, DictArgument row) {
  std::vector<Value> cells = cells_of(probe, row);
  auto id = in_storage(probe.durability, [&](CallContext& context) {
    return probe.table->insert_into_memtable(probe.seen, cells, context);
  });
  return id ? std::optional(number_of(*id)) : std::nullopt;
}

uint64_t load(ProbeTable& probe, Batches rows, bool overwrite) {
  uint64_t count = 0;
  with_writer(probe, [&](TableWriter& writer) {
    if (overwrite) writer.truncate();
    for (const BatchPtr& batch : rows.batches) {
      writer.apply({.inserts = batch});
      count += batch->num_rows();
    }
  });
  return count;
}

uint64_t update(ProbeTable& probe, PyObject* rows) {
  return apply(probe, {.updates = updates_of(rows, probe.seen ? *probe.seen : schema_of(probe))}).matched;
}

uint64_t set_column(ProbeTable& probe, RowIds ids, std::string_view column, PyObject* values) {
  const TableSchema& schema = schema_of(probe);
  ChangeSet change;
  Updates& updates = change.updates.emplace_back(std::move(ids), position_of(schema, column));
  if (PyObject_HasAttrString(values, "__arrow_c_array__"))
    updates.values = from_python<ArrayPtr>(values);
  else
    updates.values = read_cell(values, schema.columns.at(updates.column));
  return apply(probe, std::move(change)).matched;
}

uint64_t remove(ProbeTable& probe, RowIds ids) { return apply(probe, {.deletes = std::move(ids)}).deleted; }

ChangeSet change_of(ProbeTable& probe, PyObject* inserts, PyObject* updates, RowIds deletes) {
  const TableSchema& schema = schema_of(probe);
  return {.inserts = rows_of(inserts, schema), .updates = updates_of(updates, schema), .deletes = std::move(deletes)};
}

RowIds change(ProbeTable& probe, PyObject* inserts, PyObject* updates, RowIds deletes) {
  return apply(probe, change_of(probe, inserts, updates, std::move(deletes))).inserted;
}

void truncate(ProbeTable& probe) {
  with_writer(probe, [](TableWriter& writer) { writer.truncate(); });
}

void alter(ProbeTable& probe, FunctionRef<SchemaChange(const TableSchema&)> change) {
  with_writer(probe, [&](TableWriter& writer) { writer.alter(change(*writer.schema())); });
  probe.seen = nullptr;
}

void add(ProbeTable& probe, std::string name, std::string_view type, std::optional<std::string> source) {
  Column column = column_of(std::move(name), type);
  alter(probe, [&](const TableSchema& schema) {
    return source ? add_derived_column(schema, column, *source) : add_column(schema, column);
  });
}

void drop(ProbeTable& probe, std::string name) {
  alter(probe, [&](const TableSchema& schema) { return drop_columns(schema, {&name, 1}); });
}

void rename(ProbeTable& probe, std::string_view from, std::string_view to) {
  alter(probe, [&](const TableSchema& schema) { return rename_column(schema, from, to); });
}

bool set_compression(ProbeTable& probe, std::string_view name) {
  BlockCodec codec = by_name<BlockCodec>(name, kCodecNames);
  bool was_set = false;
  with_writer(probe, [&](TableWriter& writer) { was_set = writer.set_compression(codec); });
  return was_set;
}

void fold(ProbeTable& probe) {
  in_storage(probe.durability, [&](CallContext& context) {
    TableWriter writer(probe.table, context);
    OnDemandStorage& state = probe.table->state();
    if (state.file_state().image) state.modify_files([&] { state.compact(context); });
    writer.publish();
  });
}

void flush(ProbeTable& probe) {
  in_storage(probe.durability, [&](CallContext& context) { probe.table->flush(context); });
}

void set_auto_flush(ProbeTable& probe, uint64_t rows, uint64_t bytes) { probe.table->set_auto_flush({rows, bytes}); }

uint64_t epoch(ProbeTable& probe) { return number_of(probe.table->epoch()); }

std::vector<std::string> constrained_columns(ProbeTable& probe) {
  std::vector<std::string> names;
  for (const Column& column : schema_of(probe).columns)
    if (column.constraints != ColumnConstraints{}) names.push_back(column.name);
  return names;
}

const Class<ProbeTable> kTable{
    no_constructor("Table"),
    {
        method<read_table>("read(columns=None, ids=None)"),
        method<snapshot>("snapshot()"),
        method<count>("count()"),
        method<epoch>("epoch()"),
        method<constrained_columns>("constrained_columns()"),
        method<insert>("insert(rows, wait=None)", "Takes a list of dicts or Arrow data, and returns the ids."),
        method<insert_into_memtable>("insert_into_memtable(row)",
                                     "Returns the id, or None if the row would have to be saved."),
        method<try_insert_row>("try_insert_row(row)", "Returns the id, or None if the fast path declines."),
        method<load>("load(table, overwrite=False)", "Applies batch after batch, publishes once, and counts the rows."),
        method<update>("update(rows)", "Takes {id: {column: value}}, and counts the rows that matched."),
        method<set_column>("set_column(ids, column, values)", "Takes a pyarrow.Array, or one value for all."),
        method<remove>("delete(ids)", "Counts the rows that were there."),
        method<change>("change(inserts=None, updates=None, deletes=())", "Does all in one step, and returns new ids."),
        method<truncate>("truncate()"),
        method<add>("add_column(name, type, source=None)", "With a source, the column holds its quantized copy."),
        method<drop>("drop_column(name)"),
        method<rename>("rename_column(old, new)"),
        method<set_compression>("set_compression(codec)"),
        method<set_auto_flush>("set_auto_flush(rows=0, bytes=0)"),
        method<fold>("compact()", "Compacts the side files without waiting for them to grow."),
        method<flush>("flush()"),
    }};

// Databases

std::unique_ptr<ProbeDatabase> open(Path directory, std::string_view durability) {
  return std::make_unique<ProbeDatabase>(Database::open(directory),
                                         by_name<DurabilityLevel>(durability, std::array{"fast", "safe", "max"}));
}

std::unique_ptr<ProbeTable> table(ProbeDatabase& probe, std::string_view name) {
  auto find = [&](CallContext&) { return probe.database->table(name); };
  return std::make_unique<ProbeTable>(in_storage(probe.durability, find), probe.durability);
}

std::unique_ptr<ProbeTable> create(ProbeDatabase& probe, std::string_view name, PyObject* columns, PyObject* rows) {
  TableSchema schema;
  for_each_item(columns, [&](PyObject* column, PyObject* type) {
    schema.columns.push_back(column_of(from_python<std::string>(column), from_python<std::string_view>(type)));
  });
  std::vector<BatchPtr> batches;
  if (rows != Py_None)
    batches = PyList_Check(rows) ? std::vector{rows_of(rows, schema)} : from_python<Batches>(rows).batches;
  auto fill = [&](TableWriter& writer) {
    for (const BatchPtr& batch : batches) writer.apply({.inserts = batch});
  };
  auto make = [&](CallContext& context) { return probe.database->create_table(name, schema, context, fill); };
  return std::make_unique<ProbeTable>(in_storage(probe.durability, make), probe.durability);
}

bool drop_table(ProbeDatabase& probe, std::string_view name) {
  return in_storage(probe.durability, [&](CallContext& context) { return probe.database->drop_table(name, context); });
}

void drop_all(ProbeDatabase& probe) {
  in_storage(probe.durability, [&](CallContext& context) { probe.database->drop_all_tables(context); });
}

std::vector<std::string> tables(ProbeDatabase& probe) {
  return in_storage(probe.durability, [&](CallContext&) { return probe.database->table_names(); });
}

void close(ProbeDatabase& probe) {
  in_storage(probe.durability, [&](CallContext& context) { probe.database->close(context); });
}

std::vector<RowIds> commit(ProbeDatabase& probe, PyObject* changes) {
  std::vector<TablePtr> tables;
  std::vector<TableChanges> all;
  for_each_item(changes, [&](PyObject* name, PyObject* parts) {
    auto target = table(probe, from_python<std::string_view>(name));
    std::vector<Object> part = from_python<std::vector<Object>>(parts);
    tables.push_back(target->table);
    all.push_back({target->table,
                   {change_of(*target, part.at(0).get(), part.at(1).get(), from_python<RowIds>(part.at(2).get()))}});
  });
  return in_storage(probe.durability, [&](CallContext& context) {
    TableLocks locks(tables, context);
    std::vector<RowIds> inserted;
    for (auto& [table, changes] : all) {
      ChangeSet& change = changes[0] = coerce_change(std::move(changes[0]), *table->schema());
      if (change.inserts) change.insert_ids = table->take_ids(change.inserts->num_rows());
      inserted.push_back(change.insert_ids);
    }
    commit_changes(1, std::move(all), context);
    return inserted;
  });
}

std::vector<BatchPtr> read_together(ProbeDatabase& probe, std::vector<std::string> names) {
  return in_storage(probe.durability, [&](CallContext& context) {
    std::vector<TablePtr> tables;
    for (const std::string& name : names) tables.push_back(probe.database->table(name));
    std::vector<BatchPtr> batches;
    for (const SnapshotPtr& snapshot : consistent_snapshots(tables, context))
      batches.push_back(read(*snapshot, {all_columns(*snapshot->schema)}, context));
    return batches;
  });
}

const Class<ProbeDatabase> kDatabase{
    function<open>("Database(directory, durability='fast')"),
    {
        method<create>("create(name, columns, rows=None)",
                       "Takes {column: name of a stored type}, and returns the table."),
        method<table>("table(name)"),
        method<tables>("tables()"),
        method<drop_table>("drop(name)", "Tells whether there was such a table."),
        method<drop_all>("drop_all()"),
        method<commit>("commit(changes)",
                       "Takes {table: (inserts, updates, deletes)}, and returns the new ids of each."),
        method<read_together>("read_together(names)", "Reads several tables as they were at one moment."),
        method<close>("close()"),
    }};

}  // namespace
}  // namespace quorvane::python
