// Fuzzy search by query expansion: each term is replaced by the indexed terms within a small edit distance.
#pragma once

#include "fts/index_state.h"
#include "fts/query.h"

namespace quorvane::fts {

struct FuzzyConfig {
  double threshold = 0.7;  // The least similarity of a candidate term in the first pass.
  uint64_t max_distance = 2;
  uint64_t max_candidates = 20;  // For each term. 0 counts as 1, and more than 256 as 256.
};

/// Returns the exact matches if there are `min_results`. Otherwise it expands the terms of the positive clauses, and
/// lowers the threshold by 0.1 a pass until it has that many or the threshold is 0. Negated clauses stay exact.
DocIds fts_fuzzy_search(const FtsIndexState&, const FtsQuery&, const FuzzyConfig&, uint64_t min_results, CallContext&);

}  // namespace quorvane::fts
