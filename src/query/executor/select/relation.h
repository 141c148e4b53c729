// An intermediate result: the rows of a query between two of its steps, with one column for each slot.
//
// The rows stay in the laziest form that the steps so far allow, and each step does what is cheapest for that form:
//
//   a scan     nothing has been read: conditions join its filter, a limit or a top k go to the table
//   a file     nothing has been read: the columns that are kept are all that will be parsed
//   a stream   operators are chained, and run morsel by morsel when a consumer pulls the rows
//   columns    the rows are materialized
#pragma once

#include <functional>
#include <variant>
#include <vector>

#include "files/input/file_table.h"
#include "query/binder/bound_select.h"
#include "query/expressions/scope.h"
#include "query/operators/join_memory.h"
#include "query/operators/scan_table.h"
#include "storage/index/index_files.h"

namespace quorvane {

/// A thread-safe scope over one array for each slot. The slots and the arrays must outlive it.
class SlotScope final : public Scope {
 public:
  SlotScope(const Slots& slots, const std::vector<ArrayPtr>& arrays) : slots_(slots), arrays_(arrays) {}

  ArrayPtr values(int slot, const RowSelection&) const override;

 private:
  const Slots& slots_;
  const std::vector<ArrayPtr>& arrays_;
};

/// A function that computes some slots for a range of rows.
struct Computation {
  using Values = std::function<std::vector<ArrayPtr>(const Scope&, const RowSelection&)>;

  Slots slots;
  Values values;
  bool needs_all_rows = false;  // It is then called once, on the statement's thread.
};

/// The state that all relations of one query share.
struct RunState {
  SlotTable& slots;
  CallContext& context;
  MemoryCharge charge{context.memory};  // Charged for groups.
  JoinMemory joins{context};
  ScanBatches batches = ScanBatches::small;  // Changes once a grouping step consumes the rows.
};

/// While it lives, groups are charged to a budget of their own, which is larger by about so many of them. It is for the
/// groups that a plan makes although the query doesn't ask for them, and that therefore must not make it fail.
class RoomForGroups {
 public:
  RoomForGroups(RunState&, double groups);
  RoomForGroups(const RoomForGroups&) = delete;
  ~RoomForGroups() { std::swap(run_.charge, charge_); }

 private:
  RunState& run_;
  QueryMemoryBudget budget_;
  MemoryCharge charge_{budget_};
};

/// A scan of a stored table that has not started yet.
struct TableScan {
  SnapshotPtr snapshot;
  Slot id_slot;
  std::vector<int> columns;  // The table's column for each slot of the relation.
  Filter filter = {};
  Conditions rest = {};
  /// If set, the scan looks only at these live rows, which an index or an earlier pass has found.
  std::optional<std::vector<Selection>> candidates = std::nullopt;

  bool passes_every_row() const { return filter.passes_every_row() && rest.empty() && !candidates; }

  /// Returns the slot by which `rest` names a column of the table.
  Slot slot_of(int column) const { return id_slot + column - kIdColumn; }

  /// Takes its candidates from the indexes and returns true, unless they can't narrow the filter down enough.
  bool start_from_indexes(Table&, const IndexDefinitions&, CallContext&);

  /// Returns the scan, with the candidates and all conditions. It borrows the snapshot.
  Scan start(CallContext&) const;
};

enum class RankSearch;

class Relation {
 public:
  /// Takes a slot for `_id` and one for each column of the table.
  Relation(RunState&, Slots, SnapshotPtr);
  Relation(RunState&, Slots, const FileSource&);
  Relation(RunState&, Slots, std::vector<ArrayPtr>, int64_t rows);
  /// Takes a stream that pulls from these inputs; a stream over materialized rows has none.
  Relation(RunState&, Slots, Stream, std::initializer_list<const Relation*> inputs = {});

  const Slots& slots() const { return slots_; }
  bool has(Slot) const;
  bool has_all(const Slots&) const;
  int position(Slot) const;
  std::vector<int> positions(const Slots&) const;

  /// Returns the scan if the rows are still in that form, else null.
  TableScan* table_scan() { return std::get_if<TableScan>(&rows_); }

  /// Tells whether the rows are all those of a stored table, and more than fit into one segment.
  bool is_large_table() const;

  /// Keeps these columns, in this order.
  void keep(Slots);

  /// Gives the columns other slots.
  void rename(Slots slots) { slots_ = std::move(slots); }

  /// Appends columns; each may read those before it.
  void extend(std::vector<Computation>);

  /// Returns the condition as a filter over the table's columns, if the rows are a scan that can test it.
  std::optional<Filter> as_filter(const BoundPtr& condition) const;

  /// Lets the scan test on the stored columns what it can, and returns the other conditions.
  Conditions push_down(const Conditions&);

  /// Keeps the rows for which a condition over its columns is true, and these columns of them.
  void filter(BoundPtr condition, Slots kept);

  /// Sorts by the keys, if any, and keeps `limit` rows after the first `offset`. The keys name slots.
  void sort(std::vector<SortKey>, uint64_t offset, uint64_t limit);
  void slice(uint64_t offset, uint64_t limit);

  // These do part of the work of `sort` while the rows are still a table scan, and leave them unsorted.

  /// Keeps only the first `count` rows if the first key is LENGTH of a column and the others are columns.
  void keep_top_by_length(std::vector<SortKey>, uint64_t count);

  /// Keeps a range of the sort order that holds the page, and returns the number of rows before it, or declines.
  std::optional<uint64_t> keep_page_candidates(std::vector<SortKey>, uint64_t offset, uint64_t limit, RankSearch);

  // These find out about the size. What they read of a stream is kept, and so are the rows that a count finds in a
  // scan.

  double estimate_rows();
  uint64_t count_rows();
  bool has_more_rows_than(uint64_t);

  /// Says whether materializing the stream is charged to the memory of joins.
  void set_charged_when_held(bool is_charged) { is_charged_ = is_charged; }

  /// Returns the rows as `batch` does, and charges them to the memory of joins unless they are held already.
  BatchPtr hold_for_join();

  /// Hands the rows over, to be streamed or to be materialized. Only the slots remain.
  Stream take_stream();
  Stream take_stream_to_hold(uint64_t most_rows = kNoLimit);

  /// Returns the rows without dictionaries, under the fields of the schema if one is given.
  BatchPtr batch(ArrowSchemaPtr = nullptr);

 private:
  struct FileRead {
    std::shared_ptr<const FileTable> table;
    FileScan scan;  // It has the file's column for each slot.
  };

  struct Columns {
    std::vector<ArrayPtr> arrays;
    int64_t rows;
  };

  ArrowSchemaPtr schema(const Slots&) const;
  void add_hint(FileRead&, const BoundExpr& condition) const;
  bool push_down(const BoundPtr& condition);
  Columns& columns();
  std::vector<SortKey> by_table_column(std::vector<SortKey>) const;
  void hold_table_rows(std::span<const Selection>);
  void read(uint64_t offset, uint64_t limit);
  void append_in_blocks(const Computation&);
  void hold(const BatchPtr&);
  void map_columns(Slots, std::function<Columns(Columns)>);

  RunState* run_;
  Slots slots_;
  std::variant<TableScan, FileRead, Stream, Columns> rows_;
  bool is_charged_ = false;
  int depth_ = 0;  // The number of operators in the stream, whose calls nest.
};

}  // namespace quorvane
