// Ranked retrieval by Okapi BM25, with k1 = 1.2 and b = 0.75.
//
// Scores are 32-bit floats, summed over the query's tokens in byte order. They depend only on the live documents, not
// on how those are divided into layers.
#pragma once

#include "fts/index_state.h"
#include "fts/query.h"

namespace quorvane::fts {

struct Hit {
  DocId id;
  float score;
};

/// Returns the best `limit` documents that match the clause: the highest score first, equal scores by ascending id.
std::vector<Hit> fts_search(const FtsIndexState&, const FtsClause&, uint64_t limit, CallContext&);

/// Scores all documents that match the clause, and returns them by ascending id.
std::vector<Hit> score_matches(const FtsIndexState&, const FtsClause&, CallContext&);

/// Scores all documents that hold any token of the query's positive clauses, and returns them by ascending id.
std::vector<Hit> score_positive_words(const FtsIndexState&, const FtsQuery&, CallContext&);

}  // namespace quorvane::fts
