#include "storage/snapshot/change_set.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/error.h"
#include "data/array_writer.h"
#include "data/cell.h"
#include "data/coerce.h"
#include "data/take_rows.h"
#include "storage/snapshot/live_rows.h"
#include "storage/snapshot/row_finder.h"
#include "storage/snapshot/schema_change.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {
namespace {

/// The columns that one batch adds are appended in the order of this rank.
int append_rank(ColumnType type) {
  if (type == ColumnType::boolean) return 6;
  if (type == ColumnType::blob) return 5;
  if (is_vector(type)) return 4;
  if (type == ColumnType::binary) return 3;
  if (is_text(type)) return 2;
  return is_float(type) ? 1 : 0;
}

Error written_directly(std::string_view target) {
  return Error{ErrorKind::invalid_input, "quantized vector column '", target,
               "' is system-maintained and cannot be written directly"};
}

/// Coerces one change, and copies the schema only if it has to grow.
class ChangeCoercer {
 public:
  explicit ChangeCoercer(const TableSchema& schema) : schema_(&schema) {}

  SchemaPtr grown_schema() const { return grown_; }

  BatchPtr inserts(const BatchPtr& rows) {
    std::vector<ArrayPtr> columns = by_position(*rows);
    for (const auto& [source, target, version] : schema_->vector_derivations) {
      if (columns[position_of(target)]) throw written_directly(target);
      if (!columns[position_of(source)])
        throw Error{ErrorKind::invalid_input,
                    "write must include source vector column '",
                    source,
                    "' required by '",
                    target,
                    "'"};
      if (arrow::is_primitive(columns[position_of(source)]->type_id()))
        throw Error{ErrorKind::invalid_input, "source vector column '", source, "' is not a vector"};
      columns[position_of(target)] = columns[position_of(source)];
    }
    for (size_t i = 0; i < columns.size(); ++i)
      columns[i] = columns[i] ? coerced(columns[i], i) : make_null_array(column(i).arrow_type(), rows->num_rows());
    return columns == rows->columns() ? rows : rows_of_table(*schema_, rows->num_rows(), std::move(columns));
  }

  void updates(std::vector<Updates>& all) {
    for (const Updates& updates : all) {
      const ArrayPtr* values = std::get_if<ArrayPtr>(&updates.values);
      if (values && (*values)->length() != std::ssize(updates.ids))
        throw Error{ErrorKind::invalid_input, "Column '",     column(updates.column).name, "' got ",
                    (*values)->length(),      " values for ", updates.ids.size(),          " rows"};
      if (source_of_derived_column(*schema_, column(updates.column).name))
        throw written_directly(column(updates.column).name);
    }
    for (const auto& [source, target, version] : schema_->vector_derivations) {
      for (size_t i = 0, given = all.size(); i < given; ++i) {
        if (column(all[i].column).name != source) continue;
        if (auto* value = std::get_if<Value>(&all[i].values); value && value->is_number())
          throw Error{ErrorKind::invalid_input, "source vector column '", source, "' must be a Float32 vector"};
        all.push_back({all[i].ids, static_cast<int>(position_of(target)), all[i].values});
      }
    }
    for (Updates& updates : all)
      std::visit([&](auto& values) { values = coerced(values, updates.column); }, updates.values);
  }

 private:
  const Column& column(size_t position) const { return schema_->columns.at(position); }
  size_t position_of(std::string_view name) const { return *schema_->column_index_by_name(name); }

  TableSchema& grow() {
    if (!grown_) schema_ = (grown_ = std::make_shared<TableSchema>(*schema_)).get();
    return *grown_;
  }

  /// Returns an array or null for each column of the schema, to which it adds those that only the batch has.
  std::vector<ArrayPtr> by_position(const arrow::RecordBatch& rows) {
    std::vector<ArrayPtr> columns(schema_->columns.size());
    std::vector<std::pair<Column, ArrayPtr>> unknown;
    const std::vector<ArrayPtr>& given = rows.columns();  // Each call takes time for every column.
    for (size_t i = 0; i < given.size(); ++i) {
      const std::string& name = rows.column_name(i);
      const ArrayPtr& values = given[i];
      if (values->length() != rows.num_rows())
        throw Error{ErrorKind::invalid_input,      "Column '",      name,   "' has ", values->length(),
                    " values, but the batch has ", rows.num_rows(), " rows"};
      if (name == kIdColumnName) continue;
      if (auto known = i < columns.size() && column(i).name == name ? i : schema_->column_index_by_name(name))
        columns[*known] = values;
      else if (std::optional<ColumnType> type = column_type_of(*values->type()))
        unknown.emplace_back(Column{name, *type}, values);
      else
        throw Error{ErrorKind::invalid_input, "Column '", name, "' cannot be stored as ", values->type()->ToString()};
    }
    std::ranges::stable_sort(unknown, {}, [](const auto& entry) { return append_rank(entry.first.type); });
    for (auto& [new_column, values] : unknown) {
      size_t position = grow().add_column(std::move(new_column));
      columns.resize(schema_->columns.size());
      columns[position] = values;
    }
    return columns;
  }

  bool lacks_dimension(size_t position) const {
    return is_vector(column(position).type) && !column(position).dimension;
  }

  ArrayPtr coerced(const ArrayPtr& given, size_t position) {
    ArrayPtr values = coerce(given, column(position));
    if (!lacks_dimension(position)) return values;
    if (values->null_count() == values->length())
      return make_null_array(column(position).arrow_type(), values->length());
    grow().columns[position].dimension = static_cast<const arrow::FixedSizeListArray&>(*values).value_length();
    return values;
  }

  Value coerced(const Value& given, size_t position) {
    Value value = coerce(given, column(position));
    if (lacks_dimension(position) && !value.is_null())
      grow().columns[position].dimension = value.as_bytes().size() / sizeof(float);
    return value;
  }

  const TableSchema* schema_;
  std::shared_ptr<TableSchema> grown_;
};

void keep_live_rows(Updates& updates, auto is_live) {
  if (std::ranges::all_of(updates.ids, is_live)) return;
  std::vector<uint32_t> kept;
  for (size_t i = 0; i < updates.ids.size(); ++i) {
    if (!is_live(updates.ids[i])) continue;
    updates.ids[kept.size()] = updates.ids[i];
    kept.push_back(i);
  }
  updates.ids.resize(kept.size());
  if (ArrayPtr* values = std::get_if<ArrayPtr>(&updates.values)) *values = take_rows(**values, kept);
}

uint64_t count_named_rows(const std::vector<Updates>& all) {
  if (all.empty()) return 0;
  const RowIds& first = all[0].ids;
  RowIds ids;
  for (const Updates& updates : std::span(all).subspan(1))
    if (updates.ids != first) ids.insert(ids.end(), updates.ids.begin(), updates.ids.end());
  if (ids.empty() && std::ranges::adjacent_find(first, std::greater_equal{}) == first.end()) return first.size();
  ids.insert(ids.end(), first.begin(), first.end());
  sort_and_drop_repeats(ids);
  return ids.size();
}

bool same_cell(const Value& stored, const Value& given) {
  if (given.kind() == ValueKind::blob) return !stored.is_null() && stored.as_bytes() == given.as_bytes();
  return stored == given;
}

bool changes_a_value(const Updates& updates, const Snapshot& now) {
  const Value* for_all = std::get_if<Value>(&updates.values);
  if (updates.column >= std::ssize(now.schema->columns)) return true;
  for (size_t i = 0; i < updates.ids.size(); ++i) {
    std::optional<RowPlace> place = now.locate(updates.ids[i]);
    if (!place) return true;
    Value stored = now.cell(*place, updates.column);
    if (!(for_all ? same_cell(stored, *for_all) : stored == value_from_array(*std::get<ArrayPtr>(updates.values), i)))
      return true;
  }
  return false;
}

}  // namespace

ChangeSet coerce_change(ChangeSet change, const TableSchema& schema) {
  ChangeCoercer coercer(change.schema ? *change.schema : schema);
  if (change.inserts) change.inserts = change.inserts->num_rows() ? coercer.inserts(change.inserts) : nullptr;
  coercer.updates(change.updates);
  if (coercer.grown_schema()) change.schema = coercer.grown_schema();
  return change;
}

bool is_coerced(const ChangeSet& change, const TableSchema& schema) {
  if (!change.inserts) return change.insert_ids.empty();
  // A transaction's rows may predate the last columns.
  return change.inserts->num_rows() == std::ssize(change.insert_ids) &&
         std::ranges::mismatch(change.inserts->schema()->field_names(), schema.columns, {}, {}, &Column::name).in2 -
                 schema.columns.begin() ==
             change.inserts->num_columns();
}

Applied drop_noop_rows(ChangeSet& change, const Snapshot& now) {
  auto is_live = [&, finder = RowFinder(now)](RowId id) mutable {
    return finder.locate(id) || std::ranges::binary_search(change.insert_ids, id);
  };
  for (Updates& updates : change.updates) keep_live_rows(updates, is_live);
  std::erase_if(change.updates, [](const Updates& updates) { return updates.ids.empty(); });
  sort_and_drop_repeats(change.deletes);
  std::erase_if(change.deletes, std::not_fn(is_live));

  Applied applied{.inserted = {}, .matched = count_named_rows(change.updates), .deleted = change.deletes.size()};
  if (std::ranges::none_of(change.updates, [&](const Updates& updates) { return changes_a_value(updates, now); }))
    change.updates.clear();
  return applied;
}

SchemaPtr schema_after(const SchemaPtr& schema, const ChangeSet& change) {
  if (!change.schema) return schema;
  auto next = std::make_shared<TableSchema>(*schema);
  for (size_t i = 0; const Column& column : change.schema->columns) {
    if (i == next->columns.size()) next->columns.push_back(column);
    if (next->columns[i].dimension == 0) next->columns[i].dimension = column.dimension;
    ++i;
  }
  return next;
}

}  // namespace quorvane
