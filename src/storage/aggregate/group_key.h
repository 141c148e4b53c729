// A group key that a table scan can compute by itself: a column, a function of one column, or the branch of a CASE.
#pragma once

#include <functional>
#include <string>
#include <variant>
#include <vector>

#include "base/arrow.h"
#include "storage/scan/filter.h"

namespace quorvane {

/// The column's own value.
struct PlainValue {};

/// A function from texts to texts or from integers to integers, such as SUBSTR or MOD with constants. It also sees
/// rows that the query doesn't, so it must never fail.
struct ValueFunction {
  std::string name;  // Its results are cached under this name, so it must tell the constants too.
  std::function<ArrayPtr(const ArrayPtr&)> apply;
};

/// The label of the first condition that a row passes. One more label follows, for rows that pass none.
struct CaseBuckets {
  std::vector<Filter> conditions;
  ArrayPtr labels;
};

using GroupKeyTransform = std::variant<PlainValue, ValueFunction, CaseBuckets>;

struct GroupKey {
  int column = 0;  // Unused by CaseBuckets.
  GroupKeyTransform transform = PlainValue{};
};

}  // namespace quorvane
