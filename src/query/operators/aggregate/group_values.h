// The aggregates that can't fold their values into a state of fixed size. They get each value with the id of
// its group, once the groups of a wave are known, and answer when all rows have come.
#pragma once

#include <memory>
#include <span>

#include "base/call_context.h"
#include "base/function_ref.h"
#include "query/operators/aggregate/aggregate.h"
#include "query/operators/aggregate/partitioned_groups.h"

namespace quorvane {

inline constexpr uint64_t kBytesPerKeptValue = 8;

/// Is one batch without its NULLs: the GroupId of each row, as UInt32, and its value.
struct GroupedValues {
  ArrayPtr groups;
  ArrayPtr values;
};

/// Keeps what one or more aggregates need of the values of a column.
class GroupValues {
 public:
  virtual ~GroupValues() = default;

  /// Takes the next wave. It asks for each batch once, in a pool task.
  virtual void add(size_t batches, FunctionRef<GroupedValues(size_t)> batch, MemoryCharge&, CallContext&) = 0;

  /// Follows the last wave. All ids are below the limit.
  virtual void close(size_t id_limit, MemoryCharge&, CallContext&) = 0;

  /// Returns the results of some groups. Any number of lanes may ask.
  virtual ArrayPtr finish(const Aggregate&, std::span<const GroupId>) const = 0;
};

/// Serves percentiles and the lists of texts.
std::unique_ptr<GroupValues> make_value_lists(const TypePtr& input);

/// Serves COUNT(DISTINCT). It doesn't look at the ids if there is only one group.
std::unique_ptr<GroupValues> make_distinct_counts(const TypePtr& input, bool has_one_group);

}  // namespace quorvane
