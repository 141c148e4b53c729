// The aggregates that can't fold their values: distinct counts, percentiles and the lists of texts. They keep
// the values of a column with their groups until all rows have come.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "base/work.h"
#include "query/executor/operators/aggregate.h"
#include "query/executor/operators/partitioned_groups.h"

namespace quorvane {

/// Holds the values of one column, without its NULLs, for all aggregates that want them in the same way.
class GroupValues {
 public:
  /// Is one batch: the group of each row, as UInt32, and its value.
  struct Batch {
    ArrayPtr groups;
    ArrayPtr values;
  };

  /// Does without the groups of values if there is only one.
  GroupValues(const Aggregate&, const TypePtr& input, bool has_one_group);

  /// Tells whether these values serve another aggregate too.
  bool serves(const Aggregate&) const;
  int column() const { return column_; }

  /// Takes the next wave, of which `waves` are expected in all.
  void add(std::vector<Batch> wave, double waves, MemoryCharge&, Work&);

  /// Brings the values of each group together, after the last wave.
  void close(size_t id_limit, Work&);

  /// Returns the results of some groups. Any number of lanes may ask.
  ArrayPtr finish(const Aggregate&, std::span<const GroupId>) const;

 private:
  enum class Keep { all_values, distinct_values, distinct_count };

  static Keep what_to_keep(AggregateKind);
  void keep_first_appearances(std::span<Batch> wave, double waves, Work&);
  void count_by_group(Work&);
  void sort_by_group(Work&);
  std::span<const uint32_t> rows_of(GroupId) const;
  ArrayPtr counts(std::span<const GroupId>) const;
  ArrayPtr percentiles(std::span<const GroupId>, double fraction) const;
  ArrayPtr lists(std::span<const GroupId>, std::string_view separator) const;

  int column_;
  Keep keep_;
  TypePtr type_;
  bool has_one_group_;
  std::vector<Batch> batches_;
  std::optional<KeyLayout> pair_layout_;
  std::optional<PartitionedGroups> pairs_;

  // These are made by `close`.
  std::vector<uint64_t> starts_;  // Tells where in `rows_` the values of each group start, and where they all end.
  PoolVector<uint32_t> rows_;
  ArrayPtr values_;
};

}  // namespace quorvane
