// Hash grouping by key columns: for aggregates, for DISTINCT and for the partitions of windows.
//
// Keys are equal if their bits are, except that 0.0 and -0.0 are one key, shown as 0.0, and so are all NaNs. NULL is a
// value like any other. Groups come in the order of their first rows, and no result depends on the number of workers.
//
// These are pipeline breakers: they consume their input at once, on the pool, and the returned stream only hands out
// the result.
#pragma once

#include <span>
#include <vector>

#include "base/call_context.h"
#include "data/row_selection.h"
#include "query/operators/aggregate/aggregate.h"
#include "query/operators/stream.h"

namespace quorvane {

/// What GROUP BY charges to the memory budget for each group, beside the length of its texts, and for each value that
/// it keeps for an aggregate.
inline constexpr uint64_t kBytesPerGroup = 112;
inline constexpr uint64_t kBytesPerKeptValue = 8;

/// Returns the type of an aggregate's input column, or null if it has none.
TypePtr input_type(const Aggregate&, const arrow::Schema& input);

/// Returns the fields of a result of `aggregate_rows`.
ArrowSchemaPtr schema_of_groups(const arrow::Schema& input, std::span<const int> keys, std::span<const Aggregate>);

/// Returns a row for each group: its keys, then its aggregates. Without keys there is one group,
/// even if there are no rows. The columns have no names.
Stream aggregate_rows(const Stream&, std::span<const int> keys, std::span<const Aggregate>, MemoryCharge&,
                      CallContext&);

/// Returns the first row of each group, with all columns. Stops reading soon after it has found `enough` of them.
/// It charges nothing, since its result is no larger than its input.
Stream distinct_rows(const Stream&, std::span<const int> keys, CallContext&, uint64_t enough = kNoLimit);

struct GroupAssignment {
  std::vector<uint32_t> group_of_row;
  std::vector<uint32_t> first_rows;  // One for each group, ascending.
};

/// Numbers the groups of a batch from 0 on. It charges nothing.
GroupAssignment number_groups(const BatchPtr&, std::span<const int> keys, CallContext&);

}  // namespace quorvane
