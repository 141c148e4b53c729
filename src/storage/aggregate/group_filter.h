// A condition that mixes tests of the group key with tests of numbers, compiled for each group:
//
//   (city = 'Oslo' AND price > 10) OR (city = 'Rome' AND price > 20 AND qty < 3)
//
// Within one group the key tests are constants. So they run once for each code instead of once for each row, and every
// number test gives one bitmap for a block. With up to three number tests, a truth table by code and outcomes decides
// (LutProgram). With more, codes whose conditions have the same remainder share a program over the bitmaps
// (GenericLanePlan).
#pragma once

#include <memory>
#include <optional>

#include "storage/aggregate/key_coder.h"
#include "storage/scan/prepared_filter.h"

namespace quorvane {

/// Takes those conjuncts out of a filter that mix tests of the key column with tests of numbers, and returns them. What
/// remains is the same for all groups, or only selects groups; a scan evaluates that once and skips segments by it.
std::optional<Filter> extract_group_filter(Filter&, int key_column);

/// Thread-safe. The coder must outlive it.
class GroupFilter {
 public:
  /// Takes what `extract_group_filter` has returned, and the coder of that column, which must hold text.
  GroupFilter(const Filter&, int key_column, const KeyCoder&, CallContext&);
  ~GroupFilter();

  /// Returns the filter for the reader's segment.
  SegmentFilter on(SegmentReader&) const;

  class Program;

 private:
  const KeyCoder& coder_;
  std::vector<PreparedPredicatePtr> number_tests_;
  std::unique_ptr<const Program> program_;
};

}  // namespace quorvane
