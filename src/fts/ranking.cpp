#include "fts/ranking.h"

#include <algorithm>
#include <cmath>

#include "base/sorted.h"
#include "fts/analyzer.h"
#include "fts/matching.h"

namespace quorvane::fts {
namespace {

/// The contribution of one term to the score of a document. Scores and ties depend on every rounding, so the
/// order of the operations is fixed.
class TermScorer {
 public:
  TermScorer(const FtsIndexState& state, uint64_t documents_with_term) {
    const float all = std::max<uint64_t>(state.documents, 1), some = documents_with_term;
    idf_ = std::log((all - some + 0.5f) / (some + 0.5f) + 1.0f);
    average_length_ = std::max(static_cast<float>(state.tokens) / all, 1.0f);
    for (int frequency = 0; frequency < int{Impact::kFrequencies}; ++frequency)
      for (int length = 0; length < int{Impact::kLengths}; ++length)
        table_[frequency * Impact::kLengths + length] = score(frequency, length);
  }

  /// Adds the term's score to scores[i] for each of the members, which all hold the term.
  void add_scores(const MappedSnapshot& layer, const PostingList& posting, std::span<const uint32_t> members,
                  float* scores, CallContext& context) const {
    const Impact* impacts = layer.impacts(posting, context).data();
    posting.for_each_position(members, [&](size_t i, size_t position) {
      const Impact impact = impacts[position];
      if (impact.is_tabulated()) [[likely]] {
        scores[i] += table_[impact.table_index()];
      } else {
        const bool is_capped = impact.frequency() == Impact::kMaxFrequency;
        scores[i] +=
            score(is_capped ? layer.fts_document_tokens(members[i]).count(posting.term_id()) : impact.frequency(),
                  layer.length(members[i]));
      }
    });
  }

 private:
  float score(float frequency, float length) const {
    const float saturation = 1.2f * (0.25f + 0.75f * length / average_length_);
    return idf_ * frequency * 2.2f / (saturation + frequency);
  }

  float idf_;
  float average_length_;
  float table_[Impact::kTabulated];
};

/// The documents of one layer that are to be scored.
struct LayerScores {
  const FtsLayer& layer;
  std::vector<PostingPtr> postings;  // For each term of the query.
  Ordinals documents = {};
  std::vector<float> scores = {};
};

TermScorer scorer_for(const FtsIndexState& state, std::span<const LayerScores> layers, size_t term) {
  uint64_t count = 0;
  for (const LayerScores& part : layers)
    if (part.postings[term]) count += part.layer.count_live(part.postings[term]->documents());
  return {state, count};
}

std::vector<LayerScores> score_clause(const FtsIndexState& state, const FtsClause& clause, CallContext& context) {
  std::vector<LayerScores> layers;
  layers.reserve(state.layers.size());
  bool any_match = false;
  for (const FtsLayer& layer : state.layers) {
    LayerScores& part = layers.emplace_back(LayerScores{layer, collect_fts_term_postings(layer, clause.text, context)});
    part.documents = match_analyzed_text(layer, clause, part.postings);
    part.scores.resize(part.documents.size());
    any_match |= !part.documents.empty();
  }
  for (size_t term = 0; any_match && term < clause.text.terms.size(); ++term) {
    if (is_ngram(clause.text.terms[term])) continue;
    context.check_cancelled();
    const TermScorer scorer = scorer_for(state, layers, term);
    for (LayerScores& part : layers)
      if (!part.documents.empty())
        scorer.add_scores(*part.layer.index, *part.postings[term], part.documents, part.scores.data(), context);
  }
  return layers;
}

std::vector<Hit> hits_by_id(std::span<const LayerScores> layers) {
  std::vector<Hit> hits;
  for (const LayerScores& part : layers) {
    const size_t start = hits.size();
    hits.resize(start + part.documents.size());
    for (size_t i = 0; i < part.documents.size(); ++i)
      hits[start + i] = {part.layer.index->id(part.documents[i]), part.scores[i]};
    std::ranges::inplace_merge(hits, hits.begin() + start, {}, &Hit::id);
  }
  return hits;
}

bool ranks_before(Hit a, Hit b) { return a.score != b.score ? a.score > b.score : a.id < b.id; }

}  // namespace

std::vector<Hit> fts_search(const FtsIndexState& state, const FtsClause& clause, uint64_t limit, CallContext& context) {
  if (limit == 0) return {};
  std::vector<Hit> best;  // A heap with the worst hit on top.
  float threshold = 0;
  for (const LayerScores& part : score_clause(state, clause, context)) {
    const auto may_enter = [&](float score) { return score >= threshold; };
    for (auto score = part.scores.begin();
         (score = std::find_if(score, part.scores.end(), may_enter)) != part.scores.end(); ++score) {
      const Hit hit{part.layer.index->id(part.documents[score - part.scores.begin()]), *score};
      if (best.size() == limit) {
        if (!ranks_before(hit, best.front())) continue;
        std::ranges::pop_heap(best, ranks_before);
        best.pop_back();
      }
      best.push_back(hit);
      std::ranges::push_heap(best, ranks_before);
      if (best.size() == limit) threshold = best.front().score;
    }
  }
  std::ranges::sort_heap(best, ranks_before);
  return best;
}

std::vector<Hit> score_matches(const FtsIndexState& state, const FtsClause& clause, CallContext& context) {
  return hits_by_id(score_clause(state, clause, context));
}

std::vector<Hit> score_positive_words(const FtsIndexState& state, const FtsQuery& query, CallContext& context) {
  AnalyzedText words;
  for (const FtsQuery::Group& group : query.groups)
    for (const FtsClause& clause : group)
      if (!clause.is_negated) std::ranges::remove_copy_if(clause.text.terms, std::back_inserter(words.terms), is_ngram);
  words.terms = sorted_without_repeats(std::move(words.terms));

  // Term at a time, with an accumulator for every document.
  std::vector<LayerScores> layers;
  for (const FtsLayer& layer : state.layers)
    layers.push_back({.layer = layer,
                      .postings = collect_fts_term_postings(layer, words, context),
                      .scores = std::vector<float>(layer.index->document_count())});
  for (size_t term = 0; term < words.terms.size(); ++term) {
    context.check_cancelled();
    const TermScorer scorer = scorer_for(state, layers, term);
    for (LayerScores& part : layers) {
      if (!part.postings[term]) continue;
      const std::span<const uint32_t> documents = part.postings[term]->documents();
      std::vector<float> scores(documents.size());
      scorer.add_scores(*part.layer.index, *part.postings[term], documents, scores.data(), context);
      for (size_t i = 0; i < documents.size(); ++i) part.scores[documents[i]] += scores[i];
    }
  }
  for (LayerScores& part : layers) {
    for (uint32_t document = 0; document < part.scores.size(); ++document) {
      if (part.scores[document] == 0 || !part.layer.is_live(document)) continue;
      part.scores[part.documents.size()] = part.scores[document];
      part.documents.push_back(document);
    }
  }
  return hits_by_id(layers);
}

}  // namespace quorvane::fts
