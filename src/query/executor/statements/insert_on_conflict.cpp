// INSERT … ON CONFLICT (upsert). Rows take effect one after the other, so a row can also conflict with what earlier
// rows of the statement inserted or set. The result is one change, which is checked as a whole.

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <deque>
#include <map>

#include "data/array_writer.h"
#include "data/cell.h"
#include "data/coerce.h"
#include "query/executor/statements/assignments.h"
#include "query/executor/statements/change_rows.h"
#include "query/executor/statements/insert_columns.h"
#include "query/executor/statements/statements.h"
#include "storage/constraints/defaults.h"
#include "storage/index/find_keys.h"
#include "storage/scan/read.h"
#include "storage/table/table.h"
#include "txn/transaction.h"

namespace quorvane {
namespace {

class Upsert {
 public:
  Upsert(const sql::InsertOnConflict& statement, const TableRef& target, const Snapshot& table,
         ExecutorContext& context)
      : target_(target),
        table_(table),
        schema_(*table.schema),
        targets_(target_columns(statement.columns, schema_)),
        offered_(with_defaults(rows_of_values(statement.values, targets_, context.now), schema_, context.now)),
        key_columns_(conflict_columns(statement.conflict_columns)),
        context_(context) {
    for (const Column& column : schema_.columns) offered_columns_.push_back(offered_->GetColumnByName(column.name));
    if (statement.do_update) update_ = bind_assignments(*statement.do_update, statement.table, schema_, targets_);
  }

  PlannedChange plan() {
    HashedKeys keys = offered_keys();
    uint64_t count = apply_rows(keys);
    if (!inserted_.empty() && copies_generated_number()) {
      // Which rows are inserted, and so get numbers, is known only now.
      number_inserted_rows();
      count = apply_rows(keys);
    }
    return {{.inserts = inserts(), .updates = updates()}, count};
  }

 private:
  /// A stored row that the statement conflicts with, or a row that it inserts.
  struct Row {
    RowId id = {};  // 0 for an inserted row.
    uint32_t offered_row = 0;
    uint32_t stored_row = 0;           // Its position in `stored_columns_`.
    std::vector<Value> assigned = {};  // One value for each assignment, once the row was updated.
  };

  /// Lets the offered rows take effect, from the start, and counts those that did.
  uint64_t apply_rows(const HashedKeys& keys) {
    stored_.clear();
    inserted_.clear();
    stored_ids_.clear();
    holders_.assign(keys.keys().size(), {});
    find_stored_holders(keys);
    uint64_t count = 0;
    for (uint32_t row = 0; row < holders_.size(); ++row) {
      std::optional<uint32_t> key = keys.find(keys.keys(), row);
      if (key && !holders_[*key].empty()) {
        if (!update_) continue;
        update(holders_[*key].front(), row);
        if (sets_key()) move_first_holder(*key, keys);
      } else {
        inserted_.push_back({.offered_row = row});
        if (key) holders_[*key].push_back(&inserted_.back());
      }
      ++count;
    }
    return count;
  }

  bool copies_generated_number() const {
    return update_ && std::ranges::any_of(update_->list, [&](const Assignment& assignment) {
             const auto* old = std::get_if<Assignment::OldCell>(&assignment.source);
             return old && old->column != kIdColumn && is_numbered(schema_.columns[old->column]);
           });
  }

  /// Draws the AUTOINCREMENT numbers of the inserted rows, and takes them for offered values.
  void number_inserted_rows() {
    const TablePtr table = target_.table();
    auto highest_taken = [&](int column) {
      return std::max(highest_number(table_, column, context_), table->reserved_numbers());
    };
    const BatchPtr rows = context_.transaction ? context_.transaction->with_defaults(table, inserts(), context_)
                                               : fill_defaults(inserts(), schema_, highest_taken, context_.now).rows;
    for (int column = 0; column < std::ssize(schema_.columns); ++column) {
      if (!is_numbered(schema_.columns[column])) continue;
      const ArrayPtr numbers = rows->GetColumnByName(schema_.columns[column].name);
      std::vector<Value> cells;
      for (uint32_t row = 0; row < offered_->num_rows(); ++row) cells.push_back(offered_cell(row, column));
      for (size_t i = 0; i < inserted_.size(); ++i)
        if (Value& cell = cells[inserted_[i].offered_row]; cell.is_null()) cell = value_from_array(*numbers, i);
      offered_columns_[column] = coerce(cells, schema_.columns[column]);
    }
  }

  std::vector<int> conflict_columns(const std::vector<std::string>& names) const {
    std::vector<int> columns;
    for (const std::string& name : names) {
      std::optional<int> position = schema_.column_index_by_name(name);
      if (!position && name != kIdColumnName)
        throw Error{ErrorKind::invalid_input, "ON CONFLICT column '", name, "' does not exist"};
      columns.push_back(position.value_or(kIdColumn));
    }
    return columns;
  }

  ArrayPtr offered_column(int column) const { return column == kIdColumn ? nullptr : offered_columns_[column]; }

  Value offered_cell(uint32_t row, int column) const {
    ArrayPtr values = offered_column(column);
    return values ? value_from_array(*values, row) : Value();
  }

  HashedKeys offered_keys() const {
    std::vector<ArrayPtr> parts;
    for (int column : key_columns_)
      parts.push_back(offered_column(column) ? offered_column(column)
                                             : make_null_array(arrow::int64(), offered_->num_rows()));
    return HashedKeys(Keys(parts));
  }

  /// Tells whether an update can give a row another key.
  bool sets_key() const {
    auto changes_key = [&](const Assignment& assignment) {
      const auto* excluded = std::get_if<Assignment::ExcludedCell>(&assignment.source);
      bool keeps_value = excluded && excluded->column == assignment.column;
      return !keeps_value && std::ranges::count(key_columns_, assignment.column);
    };
    return update_ && std::ranges::any_of(update_->list, changes_key);
  }

  void find_stored_holders(const HashedKeys& keys) {
    for (auto [key, id] : find_keys(table_, key_columns_, keys, context_)) {
      if (!holders_[key].empty() && !sets_key()) continue;
      stored_.push_back({.id = id, .stored_row = static_cast<uint32_t>(stored_ids_.size())});
      stored_ids_.push_back(id);
      holders_[key].push_back(&stored_.back());
    }
  }

  Value cell(const Row& row, int column) {
    for (size_t i = 0; i < row.assigned.size(); ++i)
      if (update_->list[i].column == column) return row.assigned[i];
    if (row.id == RowId{}) return offered_cell(row.offered_row, column);
    ArrayPtr& stored = stored_columns_[column];
    if (!stored) stored = read(table_, {{column}, std::span<const RowId>(stored_ids_)}, context_)->column(0);
    return value_from_array(*stored, row.stored_row);
  }

  void update(Row* row, uint32_t excluded_row) {
    if (update_->refusal) throw *update_->refusal;
    std::vector<Value> values;
    sql::Overloaded read_source{
        [](const Value& literal) { return literal; }, [&](Assignment::OldCell old) { return cell(*row, old.column); },
        [&](Assignment::ExcludedCell other) { return offered_cell(excluded_row, other.column); }};
    for (const auto& [column, source] : update_->list)
      values.push_back(coerce(std::visit(read_source, source), schema_.columns[column]));
    row->assigned = std::move(values);
  }

  void move_first_holder(uint32_t old_key, const HashedKeys& keys) {
    Row* row = holders_[old_key].front();
    std::vector<ArrayPtr> parts;
    for (int column : key_columns_) parts.push_back(coerce_repeated(cell(*row, column), 1, schema_.columns[column]));
    std::optional<uint32_t> key = keys.find(Keys(parts), 0);
    if (key == old_key) return;
    holders_[old_key].erase(holders_[old_key].begin());
    if (key) holders_[*key].push_back(row);
  }

  bool is_assigned(int column) const {
    return update_ && std::ranges::count(update_->list, column, &Assignment::column);
  }

  BatchPtr inserts() {
    if (inserted_.empty()) return nullptr;
    bool any_updated = std::ranges::any_of(inserted_, [](const Row& row) { return !row.assigned.empty(); });
    TargetColumns targets;
    std::vector<ArrayPtr> arrays;
    for (int column = 0; column < std::ssize(schema_.columns); ++column) {
      if (!offered_column(column) && !(any_updated && is_assigned(column))) continue;
      std::vector<Value> cells;
      for (const Row& row : inserted_) cells.push_back(cell(row, column));
      targets.push_back(&schema_.columns[column]);
      arrays.push_back(coerce(cells, *targets.back()));
    }
    return rows_of_arrays(std::move(arrays), std::ssize(inserted_), targets);
  }

  std::vector<Updates> updates() {
    RowIds ids;
    std::vector<Value> cells;
    for (Row& row : stored_) {
      if (!row.assigned.empty()) ids.push_back(row.id);
      std::ranges::move(row.assigned, back_inserter(cells));
    }
    std::vector<Updates> updates;
    for (size_t i = 0; !ids.empty() && i < update_->list.size(); ++i) {
      int column = update_->list[i].column;
      updates.push_back(
          {ids, column, coerce(std::span(cells).subspan(i), schema_.columns[column], update_->list.size())});
    }
    return updates;
  }

  const TableRef& target_;
  const Snapshot& table_;
  const TableSchema& schema_;
  const TargetColumns targets_;
  const BatchPtr offered_;
  std::vector<ArrayPtr> offered_columns_;  // Follows the schema; null for a column that is left out.
  const std::vector<int> key_columns_;
  std::optional<BoundAssignments> update_;
  ExecutorContext& context_;

  std::deque<Row> stored_, inserted_;
  RowIds stored_ids_;
  std::map<int, ArrayPtr> stored_columns_;  // The columns of `stored_`, read on demand.
  std::vector<std::vector<Row*>> holders_;  // Lists the rows that have a key, at the first offered row with that key.
};

}  // namespace

ExecutionResult execute_insert_on_conflict(const sql::InsertOnConflict& statement, ExecutorContext& context) {
  const TableRef target = context.session.resolve(statement.table);
  auto plan = [&](const SnapshotPtr& now) { return Upsert(statement, target, *now, context).plan(); };
  return change_rows(target, plan, context);
}

}  // namespace quorvane
