// Decorrelation: a subquery that equalities tie to the outer query runs once, for all outer rows, as a join.
#pragma once

#include <optional>
#include <vector>

#include "query/binder/bound_select.h"

namespace quorvane {

/// The WHERE of a correlated subquery, taken apart.
struct Correlation {
  Conditions local;       // The conditions that don't name the outer query.
  Conditions correlated;  // All others.
  /// The two sides of the equalities among them. There is at least one.
  std::vector<BoundPtr> inner_keys, outer_keys;

  bool has_only_keys() const { return inner_keys.size() == correlated.size(); }
};

/// Returns nothing if the subquery has to run once for each combination of outer values.
std::optional<Correlation> cut_correlation(const CorrelatedSubquery&, const SlotTable&);

/// Returns the subquery without its correlation. If it aggregates, it is grouped by the keys.
BoundSelect for_all_keys(const CorrelatedSubquery&, const Correlation&, const Slots& keys);

/// Returns the subquery joined with a source of outer values, whose column `number` tells them apart. The result has
/// that column too, and is grouped by it if the subquery aggregates. `extra` are further correlated conditions.
BoundSelect joined_with(const CorrelatedSubquery&, BoundSource outer, Slot number, const Conditions& extra);

/// Returns the semi join of the outer values with the subquery: the rows of `outer` for which it has a row.
BoundSelect semi_joined_with(const CorrelatedSubquery&, const Correlation&, BoundSource outer, const Conditions& extra);

}  // namespace quorvane
