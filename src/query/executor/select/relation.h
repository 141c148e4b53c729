// The rows of a query between two of its steps, with a column for each of some slots.
//
// They stay in the laziest form that the steps so far allow, and each step does what is cheapest for that form:
//
//   a scan     nothing has been read: conditions join its filter, a limit or a top k go to the table
//   a stream   operators are chained, and run piece by piece when somebody wants the rows
//   columns    the rows are there
#pragma once

#include <functional>
#include <variant>
#include <vector>

#include "query/binder/bound_select.h"
#include "query/expressions/scope.h"
#include "query/operators/scan_table.h"

namespace quorvane {

/// Shows arrays, one for each of the slots, to any number of threads. Both must outlive it.
class SlotScope final : public Scope {
 public:
  SlotScope(const Slots& slots, const std::vector<ArrayPtr>& arrays) : slots_(slots), arrays_(arrays) {}

  ArrayPtr values(int slot, const RowSelection&) const override;

 private:
  const Slots& slots_;
  const std::vector<ArrayPtr>& arrays_;
};

/// Gives the values of some slots for a range of rows.
struct Computation {
  using Values = std::function<std::vector<ArrayPtr>(const Scope&, const RowSelection&)>;

  Slots slots;
  Values values;
  bool needs_all_rows = false;  // It is then called once, on the statement's thread.
};

/// Is what all relations of one query refer to.
struct RunState {
  const SlotTable& slots;
  CallContext& context;
  MemoryCharge charge{context.memory};       // Holds groups and the pairs of joins.
  ScanBatches batches = ScanBatches::small;  // Changes once a step that groups is waiting for rows.
};

class Relation {
 public:
  /// Takes a slot for `_id` and one for each column of the table.
  Relation(RunState&, Slots, SnapshotPtr);
  Relation(RunState&, Slots, std::vector<ArrayPtr>, int64_t rows);
  /// Takes a stream that stands on these inputs, or on none that are still to run.
  Relation(RunState&, Slots, Stream, std::initializer_list<const Relation*> inputs = {});

  const Slots& slots() const { return slots_; }
  bool has(Slot) const;
  bool has_all(const Slots&) const;
  int position(Slot) const;
  std::vector<int> positions(const Slots&) const;

  /// Tells whether the rows are all those of a stored table, and more than fit into one segment.
  bool is_large_table() const;

  /// Leaves these columns, in this order.
  void keep(Slots);

  /// Calls its columns by other slots.
  void rename(Slots slots) { slots_ = std::move(slots); }

  /// Appends columns; each may read those before it.
  void extend(std::vector<Computation>);

  /// Lets the scan test the condition on the stored columns if it can, and tells whether it will.
  bool push_down(const BoundPtr& condition);

  /// Leaves the rows for which a condition over its columns is true, and these columns of them.
  void filter(BoundPtr condition, Slots kept);

  /// Leaves `limit` rows behind the first `offset`, of the order that the keys give, if any. The keys name slots.
  void sort(std::vector<SortKey>, uint64_t offset, uint64_t limit);
  void slice(uint64_t offset, uint64_t limit);

  /// Notes that its rows are pairs of a join, which whoever holds them is charged for.
  void mark_as_pairs() { is_pairs_ = true; }

  /// Hands the rows over, to be passed through or to be held. Only the slots remain.
  Stream take_stream();
  Stream take_stream_to_hold();

  /// Returns the rows without dictionaries, under the fields of the schema if one is given.
  BatchPtr batch(ArrowSchemaPtr = nullptr);

 private:
  struct TableScan {
    SnapshotPtr snapshot;
    Slot id_slot;
    std::vector<int> columns;  // Has the table's column for each slot.
    Filter filter = {};
    Conditions rest = {};
  };

  struct Columns {
    std::vector<ArrayPtr> arrays;
    int64_t rows;
  };

  ArrowSchemaPtr schema(const Slots&) const;
  Columns& columns();
  void read(uint64_t offset, uint64_t limit);
  void append_in_blocks(const Computation&);
  void hold(const BatchPtr&);
  void map_columns(Slots, std::function<Columns(Columns)>);

  RunState* run_;
  Slots slots_;
  std::variant<TableScan, Stream, Columns> rows_;
  bool is_pairs_ = false;
  int depth_ = 0;  // Counts the operators of the stream, whose calls nest.
};

}  // namespace quorvane
