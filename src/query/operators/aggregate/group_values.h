// The holistic aggregates, which have no state of fixed size. They receive each value with the id of its group, once
// the groups of a round are known, and compute their results after the last row.
#pragma once

#include <memory>
#include <span>

#include "base/call_context.h"
#include "base/function_ref.h"
#include "query/operators/aggregate/grouping.h"
#include "query/operators/aggregate/partitioned_groups.h"

namespace quorvane {

/// One batch without its NULLs: the GroupId of each row, as UInt32, and its value.
struct GroupedValues {
  ArrayPtr groups;
  ArrayPtr values;
};

/// Keeps what one or more aggregates need of the values of a column.
class GroupValues {
 public:
  virtual ~GroupValues() = default;

  /// Takes the next round. It asks for each batch once, in a pool task.
  virtual void add(size_t batches, FunctionRef<GroupedValues(size_t)> batch, MemoryCharge&, CallContext&) = 0;

  /// Must be called after the last round. All group ids are below `id_limit`.
  virtual void close(size_t id_limit, MemoryCharge&, CallContext&) = 0;

  /// Returns the results of some groups. Thread-safe.
  virtual ArrayPtr finish(const Aggregate&, std::span<const GroupId>) const = 0;
};

/// Serves percentiles and the lists of texts.
std::unique_ptr<GroupValues> make_value_lists(const TypePtr& input, bool has_one_group);

/// Serves COUNT(DISTINCT). With `has_one_group` the group ids are ignored.
std::unique_ptr<GroupValues> make_distinct_counts(const TypePtr& input, bool has_one_group);

}  // namespace quorvane
