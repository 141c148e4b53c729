// The gates of the aggregate fast paths. They only decide which line of the table names the stage and insists on its
// runner: the generic pipeline reaches the same runners for every other shape and state of a table.
//
// A column is "coded" if it has no NULL and at most 4,096 values. A "range" is BETWEEN, or a column compared with a
// number. "Plain aggregates" are COUNT, SUM, AVG, MIN and MAX of columns, and COUNT(*).
#pragma once

#include "query/binder/aggregate_shape.h"
#include "query/executor/select/fast_paths/fast_paths.h"

namespace quorvane {

/// A SELECT that groups or deduplicates one stored table.
struct AggregateQuery {
  const SelectCall& call;
  const AggregateShape& shape;
  const Snapshot& table;
};

using AggregateGate = bool(const AggregateQuery&);

/// Makes the gate of a line that admits deleted rows and patches, but no memtable rows.
template <AggregateGate Gate>
bool flushed(const SelectCall& call) {
  const AggregateShape* shape = call.query.statement ? call.query.shape.get() : nullptr;
  const Snapshot* table = shape && !shape->has_scalar_subquery ? only_table(call.query) : nullptr;
  return table && !table->has_memtable_rows && Gate({call, *shape, *table});
}

/// Makes the gate of a line that needs a clean table.
template <AggregateGate Gate>
bool clean(const SelectCall& call) {
  return call.query.shape && only_table(call.query) && is_clean(*only_table(call.query)) && flushed<Gate>(call);
}

// Without WHERE and GROUP BY.
AggregateGate distinct_coded_columns;
AggregateGate only_distinct_counts;
AggregateGate only_range_counters;
AggregateGate only_null_counters;
AggregateGate whole_column_aggregates;

// With WHERE, without GROUP BY.
AggregateGate count_under_two_negations;
AggregateGate text_filter_without_index;
AggregateGate text_equality_with_index;
AggregateGate aggregates_under_ranges;
AggregateGate count_under_in_subquery;
AggregateGate count_under_text_function;
AggregateGate count_under_exists;
AggregateGate aggregates_under_text_equality;

// With WHERE and GROUP BY.
AggregateGate one_range_by_text;
AggregateGate fused_filter_by_text;
AggregateGate constant_text_filter;
AggregateGate constant_text_filter_and_text_aggregates;
AggregateGate groups_under_text_equality;
AggregateGate top_groups_under_text_equality;
AggregateGate top_groups_under_between;
AggregateGate batched_scan;
AggregateGate scan_then_group;

// With GROUP BY, without WHERE.
AggregateGate by_substring;
AggregateGate ratios_by_coded_key;
AggregateGate by_integer;
AggregateGate text_aggregates_by_text;
AggregateGate range_counters_by_text;
AggregateGate by_coded_keys;
AggregateGate range_count_by_text;

}  // namespace quorvane
