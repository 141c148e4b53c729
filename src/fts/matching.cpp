#include "fts/matching.h"

#include <algorithm>

#include "base/assert.h"

namespace quorvane::fts {
namespace {

bool contains_phrase(TokenList tokens, std::span<const uint32_t> phrase) {
  QV_ASSERT(phrase.size() >= 2);
  for (size_t start = 0; start + phrase.size() <= tokens.size(); ++start) {
    // Every candidate holds the first word, so testing that alone would be a mispredicted branch for each.
    if (((tokens[start] ^ phrase[0]) | (tokens[start + 1] ^ phrase[1])) != 0) continue;
    size_t length = 2;
    while (length < phrase.size() && tokens[start + length] == phrase[length]) ++length;
    if (length == phrase.size()) return true;
  }
  return false;
}

Ordinals intersect_all(std::span<const PostingPtr> postings) {
  std::vector<const PostingList*> by_size;
  for (const PostingPtr& posting : postings) by_size.push_back(posting.get());
  std::ranges::sort(by_size, {}, [](const PostingList* posting) { return posting->documents().size(); });
  const std::span<const uint32_t> rarest = by_size.front()->documents();
  if (by_size.size() == 1) return {rarest.begin(), rarest.end()};
  Ordinals common = by_size[1]->intersect(rarest);
  for (size_t i = 2; i < by_size.size() && !common.empty(); ++i) common = by_size[i]->intersect(common);
  return common;
}

DocIds match_group(const FtsIndexState& state, const FtsQuery::Group& group,
                   FunctionRef<DocIds(const FtsClause&)> match_positive, CallContext& context) {
  std::optional<DocIds> ids;
  for (const FtsClause& clause : group)
    if (!clause.is_negated) ids = ids ? intersection_of(*ids, match_positive(clause)) : match_positive(clause);
  if (!ids) return {};
  for (const FtsClause& clause : group) {
    if (!clause.is_negated) continue;
    DocIds rest;
    std::ranges::set_difference(*ids, match_clause(state, clause, context), std::back_inserter(rest));
    ids = std::move(rest);
  }
  return *std::move(ids);
}

}  // namespace

DocIds intersection_of(const DocIds& a, const DocIds& b) {
  DocIds common;
  std::ranges::set_intersection(a, b, std::back_inserter(common));
  return common;
}

DocIds union_of(DocIds a, const DocIds& b) {
  if (a.empty() || b.empty() || a.back() < b.front()) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
  }
  DocIds all;
  all.reserve(a.size() + b.size());
  std::ranges::set_union(a, b, std::back_inserter(all));
  return all;
}

std::vector<PostingPtr> collect_fts_term_postings(const FtsLayer& layer, const AnalyzedText& text,
                                                  CallContext& context) {
  std::vector<PostingPtr> postings;
  postings.reserve(text.terms.size());
  for (const std::string& term : text.terms) {
    context.check_cancelled();
    postings.push_back(layer.fts_term_postings(term));
  }
  return postings;
}

Ordinals match_analyzed_text(const FtsLayer& layer, const FtsClause& clause, std::span<const PostingPtr> postings) {
  if (postings.empty() || std::ranges::count(postings, nullptr) > 0) return {};
  Ordinals candidates = intersect_all(postings);
  if (layer.superseded_docs) std::erase_if(candidates, [&](uint32_t document) { return !layer.is_live(document); });
  if (!clause.is_phrase || clause.text.token_refs.size() < 2) return candidates;

  std::vector<uint32_t> phrase;
  for (uint32_t ref : clause.text.token_refs) phrase.push_back(postings[ref - 1]->term_id());
  Ordinals matches;
  layer.index->for_each_token_list(candidates, [&](size_t i, TokenList tokens) {
    if (contains_phrase(tokens, phrase)) matches.push_back(candidates[i]);
  });
  return matches;
}

DocIds match_clause(const FtsIndexState& state, const FtsClause& clause, CallContext& context) {
  DocIds all;
  for (const FtsLayer& layer : state.layers) {
    const Ordinals matches = match_analyzed_text(layer, clause, collect_fts_term_postings(layer, clause.text, context));
    DocIds ids(matches.size());
    std::ranges::transform(matches, ids.begin(), [&](uint32_t document) { return layer.index->id(document); });
    all = union_of(std::move(all), ids);
  }
  return all;
}

DocIds evaluate_query(const FtsIndexState& state, const FtsQuery& query,
                      FunctionRef<DocIds(const FtsClause&)> match_positive, CallContext& context) {
  DocIds all;
  for (const FtsQuery::Group& group : query.groups)
    all = union_of(std::move(all), match_group(state, group, match_positive, context));
  return all;
}

DocIds match_query(const FtsIndexState& state, const FtsQuery& query, CallContext& context) {
  auto exactly = [&](const FtsClause& clause) { return match_clause(state, clause, context); };
  return evaluate_query(state, query, exactly, context);
}

}  // namespace quorvane::fts
