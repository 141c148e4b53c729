// Answers a set operation between two ranges over the same text column from counts, without running its branches:
//
//   SELECT name FROM t WHERE price BETWEEN 1 AND 10 EXCEPT SELECT name FROM t WHERE price BETWEEN 5 AND 20
//
// One pass counts the rows of each text in either range, and the two counts decide how often the result has it.
#pragma once

#include "query/executor/select/fast_paths/fast_paths.h"

namespace quorvane {

/// Admits INTERSECT and EXCEPT without ALL, and a UNION that is ordered by its column.
bool combines_two_ranges(const SelectCall&);

/// Declines if the column has too many distinct texts. Without ORDER BY the texts ascend.
std::optional<Relation> set_operation_from_counts(const SelectCall&);

}  // namespace quorvane
