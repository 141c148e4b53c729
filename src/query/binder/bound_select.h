// A query after binding: every name is a slot and every type is known. Conditions stand where they were written;
// the planner places them. A bound query runs once; a query that must run again with other values is bound again.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "compute/vector_metric.h"
#include "data/sort_key.h"
#include "query/binder/slots.h"
#include "query/operators/aggregate/aggregate.h"
#include "query/operators/join.h"
#include "query/operators/set_operation.h"
#include "query/operators/window.h"
#include "storage/snapshot/snapshot.h"
#include "storage/table/database.h"

namespace quorvane {

namespace sql {
struct SelectStatement;
}

class AggregateShape;
class FileTable;
struct BoundSelect;
struct TextSearch;
using SelectPtr = std::shared_ptr<const BoundSelect>;
using Conditions = std::vector<BoundPtr>;  // All must hold. Each is tested on the rows that those before it left.

/// A SELECT together with the slots that it and everything inside it use.
struct BoundQuery {
  SlotTable slots;
  SelectPtr select;
};

/// A base table. Its columns are `_id` and then those of the schema, in consecutive slots.
struct StoredTable {
  TableRef table;
  SnapshotPtr snapshot;
};

/// A data file. Its columns are in consecutive slots.
struct FileSource {
  std::shared_ptr<const FileTable> table;
  std::string_view stage;
  std::vector<int> empty_is_null = {};  // See FileScan.
};

/// A SELECT in FROM. Its columns are the SELECT's output slots, so one that only projects and filters is in effect
/// inlined into its reader.
struct DerivedTable {
  SelectPtr select;
};

/// Materialized rows, computed at most once however many sources read them.
struct SharedRows {
  std::optional<BoundQuery> query;  // Reset once it has run.
  std::vector<bool> is_read;        // For each column, whether some source names it.
  BatchPtr rows = nullptr;          // Only the columns that are read.
  SelectPtr searched = nullptr;     // Outlives `query` if MATCH must know which table the rows are from.
};

struct SetBranch {
  SetOperator set_operator = SetOperator::unite;
  bool all = true;
  SelectPtr select;
  Slots columns = {};  // The branch's output, converted to the types of the result.
};

/// UNION, INTERSECT and EXCEPT, applied from left to right.
struct SetOperations {
  std::vector<SetBranch> branches;
};

struct Recursion {
  std::string name;
  SetOperations anchor;
  bool all = true;
  uint64_t enough = kNoLimit;
  /// Binds the last branch over the rows of the previous round. Its output has the anchor's types.
  std::function<BoundQuery(const BatchPtr&)> bind_round;
};

/// LATERAL VIEW EXPLODE. The last column holds the elements of the text; POSEXPLODE puts their positions before it.
struct Explode {
  Slot text;
  bool outer;
};

/// LATERAL VIEW STACK, with the slots of each stacked row.
struct Stack {
  std::vector<Slots> rows;
};

/// A vector search: the k rows of a SELECT that are nearest to the query, nearest first. Like a derived table it has
/// the slots of that SELECT's source, and it adds the distance.
struct NearestRows {
  enum class Shape { table, explode };  // FROM topk_distance(…), or explode_rename(topk_distance(…), …).

  Shape shape;
  PreparedQuery query;
  uint64_t k;
  Scoring scoring = Scoring::decoded;
  SelectPtr rows = nullptr;
  std::string column_name = {};
  std::optional<Slot> vectors = {};     // Absent if there is no such column, which is an error only if there are rows.
  std::optional<Slot> row_number = {};  // Stands in for `_id` if the rows have none.
  Slot distance = 0;
};

struct BoundJoin {
  JoinKind kind = JoinKind::inner;
  Conditions on = {};
  bool keeps_left_order = false;  // The join was written as a cross join.
};

struct BoundSource {
  std::variant<StoredTable, DerivedTable, std::shared_ptr<SharedRows>, SetOperations, Recursion, Explode, Stack,
               NearestRows, FileSource>
      rows;
  Slots columns = {};
  BoundJoin join = {};  // Unused for the first source and for lateral views.

  bool is_lateral() const { return std::holds_alternative<Explode>(rows) || std::holds_alternative<Stack>(rows); }
};

/// An aggregate call. Like the window calls and sort keys below, it names its input by slot instead of by position.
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

/// Visits each column that a call reads.
void for_each_input(WindowCall&, FunctionRef<void(int&)>);

struct OutputColumn {
  std::string name;
  Slot slot;
  bool any_case = false;  // The name is an alias or the text of an aggregate.
  bool nullable = true;
};

enum class SubqueryUse { scalar, exists, in };

/// A subquery without outer references. It runs before the first row is read, and its first column is the result.
struct UncorrelatedSubquery {
  SubqueryUse use;
  SelectPtr select;
  std::shared_ptr<SubqueryResult> result;
};

/// One SELECT, with its steps listed in the order in which they run.
struct BoundSelect {
  Slot first_slot = 0;  // Lower slots belong to the outer queries.
  std::vector<UncorrelatedSubquery> subqueries;
  std::vector<std::shared_ptr<TextSearch>> text_searches;
  std::vector<BoundSource> sources;
  Conditions where;
  std::optional<Grouping> grouping;
  std::vector<BoundWindow> windows;
  Conditions after_windows;
  Slots distinct;
  std::vector<SortKey> order;
  Slots distinct_on;
  uint64_t offset = 0;
  uint64_t limit = kNoLimit;
  std::vector<OutputColumn> output;

  /// The SELECT as it was written, for the gates of fast paths. Null if there is none, or if this one has been changed.
  const sql::SelectStatement* statement = nullptr;
  std::shared_ptr<const AggregateShape> shape;  // Set if the statement groups or deduplicates one stored table.
  bool only_counts_table = false;               // The statement is written SELECT COUNT(*) FROM t.
  std::optional<int64_t> looked_up_id;          // The 5 of a WHERE that is written _id = 5.
  bool is_subquery = false;

  /// Tells whether the access plan, which EXPLAIN shows, decides on the use of indexes.
  bool has_access_plan() const {
    return statement && !is_subquery && !grouping && sources.size() == 1 && !where.empty();
  }

  bool keeps_every_row_in_order() const {
    return windows.empty() && distinct.empty() && distinct_on.empty() && offset == 0 && limit == kNoLimit;
  }

  Slots output_slots() const {
    Slots slots;
    for (const OutputColumn& column : output) slots.push_back(column.slot);
    return slots;
  }
};

/// A subquery whose value depends on the outer row.
struct CorrelatedSubquery {
  /// Binds the subquery again, with one value for each of `outer_values`.
  using Rebinder = std::function<BoundQuery(const std::vector<ArrayPtr>&)>;

  SubqueryUse use;
  BoundPtr tested = nullptr;  // The left operand of IN.
  bool negated = false;
  TypePtr type = nullptr;   // The type of its first column.
  Slots outer_values = {};  // One for each reference to an outer query.
  Rebinder bind = nullptr;
  /// The subquery as it reads `outer_values`. Null unless only its WHERE does, and it could run for all of them at
  /// once.
  SelectPtr select = nullptr;
  /// Some rows may not reach it, as in a branch of CASE. A speculative run ignores that, and leaves this false.
  bool is_conditional = false;

  /// Tells whether it also fills the slot after its own, with deferred errors (see deferred_errors.h).
  bool defers_errors() const { return use == SubqueryUse::scalar || is_conditional; }
};

}  // namespace quorvane
