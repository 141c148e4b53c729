// A query after binding: every name is a slot, every type is settled, and every condition stands at the earliest
// step that can test it. It runs once; what must run again with other values is bound again.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "data/sort_key.h"
#include "query/binder/slots.h"
#include "query/operators/aggregate/aggregate.h"
#include "query/operators/join.h"
#include "query/operators/set_operation.h"
#include "query/operators/window.h"
#include "storage/snapshot/snapshot.h"
#include "storage/table/database.h"

namespace quorvane {

struct BoundSelect;
using SelectPtr = std::shared_ptr<const BoundSelect>;
using Conditions = std::vector<BoundPtr>;  // All must hold. Each is tested on the rows that those before it left.

/// Is a SELECT with the slots that it and everything inside it use.
struct BoundQuery {
  SlotTable slots;
  SelectPtr select;
};

/// Has `_id` as its first column, then those of the schema, in slots that follow each other.
struct StoredTable {
  TableRef table;
  SnapshotPtr snapshot;
};

/// Has the output slots of its SELECT as columns, so one that only selects and filters melts into its reader.
struct DerivedTable {
  SelectPtr select;
};

/// Holds rows that are found at most once, however many sources read them.
struct SharedRows {
  std::optional<BoundQuery> query;  // Is gone once it has run.
  std::vector<bool> is_read;        // Tells for each column whether some source names it.
  BatchPtr rows = nullptr;          // Has those columns.
};

struct SetBranch {
  SetOperator set_operator = SetOperator::unite;
  bool all = true;
  SelectPtr select;
  Slots columns = {};  // They have the types of the result.
};

/// Joins each branch to all before it.
struct SetOperations {
  std::vector<SetBranch> branches;
};

struct Recursion {
  std::string name;
  SetOperations anchor;
  bool all = true;
  uint64_t enough = kNoLimit;
  /// Binds the last branch over the rows of the round before. Its output has the anchor's types.
  std::function<BoundQuery(const BatchPtr&)> bind_round;
};

/// Has the pieces of a text as its last column and, if there are two, their positions as the first.
struct Explode {
  Slot text;
  bool outer;
};

/// Has the values of one stacked row after the other.
struct Stack {
  std::vector<Slots> rows;
};

struct BoundJoin {
  JoinKind kind = JoinKind::inner;
  Slots left_keys = {};
  Slots right_keys = {};
  Conditions on_pairs = {};
  bool keeps_left_order = false;  // It was written as a cross join.
  Slots row_numbers = {};         // Has one for each side if `on_pairs` can't be tested while the join runs.
};

struct BoundSource {
  std::variant<StoredTable, DerivedTable, std::shared_ptr<SharedRows>, SetOperations, Recursion, Explode, Stack> rows;
  Slots columns = {};
  Slot end = 0;            // The slots from the end of the source before up to here belong to this one.
  Conditions before = {};  // They are tested on its own rows.
  BoundJoin join = {};     // Has no meaning for the first source and for lateral views.
  Conditions after = {};   // They are tested once it is joined.

  bool is_lateral() const { return std::holds_alternative<Explode>(rows) || std::holds_alternative<Stack>(rows); }
};

/// Names its input, like the calls of windows and the sort keys below, by slot instead of by position.
struct BoundAggregate {
  Aggregate call;
  Slot result;
};

struct Grouping {
  Slots keys;
  std::vector<BoundAggregate> aggregates;
  Conditions having;
};

struct BoundWindow {
  WindowCall call;
  Slot result;
};

/// Shows each column that a call reads.
void for_each_input(WindowCall&, FunctionRef<void(int&)>);

struct OutputColumn {
  std::string name;
  Slot slot;
  bool any_case = false;  // The name is an alias or the text of an aggregate.
  bool nullable = true;
};

enum class SubqueryUse { scalar, exists, in };

/// Is a subquery that names nothing outside of it. It runs before the first row, and its first column is the answer.
struct AnsweredSubquery {
  SubqueryUse use;
  SelectPtr select;
  std::shared_ptr<SubqueryResult> answer;
};

/// Lists its steps in the order in which they run.
struct BoundSelect {
  Slot first_slot = 0;  // Those before it belong to the queries around.
  std::vector<AnsweredSubquery> subqueries;
  std::vector<BoundSource> sources;
  std::optional<Grouping> grouping;
  std::vector<BoundWindow> windows;
  Conditions after_windows;
  Slots distinct;
  std::vector<SortKey> order;
  Slots distinct_on;
  uint64_t offset = 0;
  uint64_t limit = kNoLimit;
  std::vector<OutputColumn> output;

  bool only_counts_table = false;       // It is written SELECT COUNT(*) FROM t.
  std::optional<int64_t> looked_up_id;  // Its WHERE is written _id = 5.

  bool keeps_every_row_in_order() const {
    return windows.empty() && distinct.empty() && distinct_on.empty() && offset == 0 && limit == kNoLimit;
  }

  Slots output_slots() const {
    Slots slots;
    for (const OutputColumn& column : output) slots.push_back(column.slot);
    return slots;
  }
};

/// Is a subquery whose value differs from one row of the query around it to the next. A scalar one also fills the
/// slot behind its own, with the notes of deferred_errors.h.
struct CorrelatedSubquery {
  /// Runs once, without the equality that ties it to the outer query; outer rows then look up their keys.
  struct Keyed {
    SelectPtr select;  // If it aggregates, it is grouped by the key.
    Slots inner_keys;
    Slots outer_keys;
  };

  /// Runs once for each combination of the outer values that it names.
  struct Repeated {
    Slots outer_values;
    TypePtr type;  // Is that of its first column.
    std::function<BoundQuery(const std::vector<ArrayPtr>& one_value_each)> bind;
  };

  SubqueryUse use;
  std::variant<Keyed, Repeated> way;
  BoundPtr tested = nullptr;  // Stands left of IN.
  bool negated = false;
};

}  // namespace quorvane
