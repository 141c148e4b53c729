// Executes a bound query, by the first fast path that applies or else by the generic pipeline.
//
// Each step is given the slots that are read `later`, which decide what it carries along and what it need not
// compute at all. Everything here runs on the statement's thread; only the streams that it builds go to the pool.
#pragma once

#include <map>
#include "query/executor/select/relation.h"
#include "query/session/executor_context.h"

namespace quorvane {

/// Runs a query and returns these slots, under the fields of the schema if one is given.
BatchPtr run_bound_query(BoundQuery&, const Slots&, ExecutorContext&, ArrowSchemaPtr = nullptr);

/// Runs a subquery and returns the values of its first column or, for EXISTS, whether it has rows.
ArrayPtr run_subquery(const BoundSelect&, SubqueryUse, SlotTable&, ExecutorContext&);

/// The slots that are read after each step of a SELECT. Followed through aggregates and windows, they determine all
/// that the earlier steps must provide.
struct SlotsRead {
  SlotsRead(const BoundSelect&, const Slots& wanted);

  Slots after_sort, after_distinct, after_windows, after_grouping, after_sources;
};

/// One execution of a query. It must outlive the relations that it returns. Nested queries keep theirs off the stack.
class Execution {
 public:
  Execution(SlotTable& slots, ExecutorContext& context) : context_(context), run_{slots, context} {}

  ExecutorContext& context() const { return context_; }
  RunState& run_state() { return run_; }

  /// Returns the rows of the SELECT. Wanted slots that the relation lacks can be computed from it.
  Relation open(const BoundSelect&, const Slots& wanted);

  /// Computes the missing slots, and keeps exactly these slots in this order.
  void project(Relation&, const Slots&);

  /// Does what `open` does, without this SELECT's fast paths.
  Relation generic_pipeline(const BoundSelect&, const Slots& wanted);

  // The generic pipeline in parts, for fast paths that replace some of its steps.

  /// Runs the uncorrelated subqueries, FROM and WHERE. A lone table stays a scan that has read nothing yet.
  Relation open_sources(const BoundSelect&, const Slots& wanted);
  /// Runs the steps after WHERE.
  Relation finish_sources(const BoundSelect&, Relation, const Slots& wanted);
  /// Runs the steps after GROUP BY: HAVING, windows, DISTINCT, ORDER BY, OFFSET and LIMIT.
  Relation finish_groups(const BoundSelect&, Relation, const Slots& wanted);

  /// Returns those of the aggregates that the later slots depend on.
  std::vector<BoundAggregate> required_aggregates(const std::vector<BoundAggregate>&, const Slots& later) const;
  /// Runs GROUP BY on a stream of the rows, and not on encoded columns.
  void group_stream(Relation&, const Slots& keys, std::span<const BoundAggregate>);

  // Single steps, for joins and subqueries.

  /// Runs the uncorrelated subqueries. That comes before any source is opened.
  void begin(const BoundSelect&);
  /// Returns the rows of a source that pass the conditions.
  Relation open_source(const BoundSource&, const Conditions&, const Slots& later, bool may_use_indexes);
  void filter(Relation&, const Conditions&, const Slots& later);
  void group(Relation&, const Slots& keys, const std::vector<BoundAggregate>&, const Slots& later);
  /// The relation must have the view's arguments.
  [[gnu::noinline]] void add_lateral_view(Relation&, const BoundSource&, const Slots& later);

  /// Computes the missing slots of `now`, and drops every column that neither they nor the `later` slots need.
  void compute_slots(Relation&, const Slots& now, const Slots& later);
  /// Returns the columns that the later slots are, or are computed from.
  Slots required_columns(const Relation&, Slots later) const;

 private:
  // Nested queries recurse through the functions that open them. The steps are not inlined there, to save stack.

  // generic_pipeline.cpp
  void note_row_number_limits(const BoundSelect&, const Conditions&);
  void add_windows(Relation&, const std::vector<BoundWindow>&, const Slots& later);
  bool try_distinct_scan(Relation&, const Slots& keys, const Slots& later, uint64_t enough);
  void keep_distinct(Relation&, const Slots& keys, const Slots& later, uint64_t enough);
  void sort(Relation&, const std::vector<SortKey>&, uint64_t offset, uint64_t limit, const Slots& later);

  // sources.cpp
  Relation join_sources(const BoundSelect&, const Slots& later);
  Relation open_shared(SharedRows&, const Slots& columns);

  // nearest_rows.cpp
  Relation open_nearest_rows(const NearestRows&, Slots wanted);

  // set_operations.cpp
  Relation combine(const SetOperations&, const Slots& columns, const Slots& wanted);
  [[gnu::noinline]] Relation apply_from_left(std::span<const SetBranch>, std::span<Relation>);
  Relation unite_all(std::span<Relation>);
  Relation apply(SetOperator, bool all, Relation left, Relation right);
  Relation recurse(const Recursion&, const Slots& columns);

  // execution.cpp
  std::vector<Computation> computations_of(Slots, Relation&);
  Slots required_slots(const Slots& candidates, const Slots& later) const;

  ExecutorContext& context_;
  RunState run_;
  std::map<Slot, uint64_t> row_number_limits_;  // Rows with a higher number in these slots will be dropped.
};

}  // namespace quorvane
