// Boolean retrieval: which documents match a query. All results ascend, and hold only live documents.
#pragma once

#include "fts/index_state.h"
#include "fts/query.h"

namespace quorvane::fts {

/// Returns the posting list of each term of the text, which is null where the layer lacks the term.
std::vector<PostingPtr> collect_fts_term_postings(const FtsLayer&, const AnalyzedText&, CallContext&);

/// Returns the documents of the layer that hold every term of the clause, as a phrase if it is one. `postings` are
/// those of its terms. A clause without terms matches nothing.
Ordinals match_analyzed_text(const FtsLayer&, const FtsClause&, std::span<const PostingPtr> postings);

DocIds match_clause(const FtsIndexState&, const FtsClause&, CallContext&);

/// Evaluates the operators of a query. `match_positive` gives the documents of a clause that is not negated; a group
/// without such a clause matches nothing.
DocIds evaluate_query(const FtsIndexState&, const FtsQuery&, FunctionRef<DocIds(const FtsClause&)> match_positive,
                      CallContext&);

DocIds match_query(const FtsIndexState&, const FtsQuery&, CallContext&);

DocIds intersection_of(const DocIds&, const DocIds&);
DocIds union_of(DocIds, const DocIds&);

}  // namespace quorvane::fts
