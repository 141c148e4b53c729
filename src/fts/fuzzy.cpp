#include "fts/fuzzy.h"

#include <algorithm>
#include <map>

#include "base/sorted.h"
#include "fts/edit_distance.h"
#include "fts/matching.h"

namespace quorvane::fts {
namespace {

constexpr uint64_t kMaxCandidates = 256;

/// The candidates for one query term. The maximum distance is the same in every pass, so they are found once.
class Expansion {
 public:
  Expansion(const FtsIndexState& state, std::string_view term, const FuzzyConfig& config, CallContext& context)
      : state_(state),
        max_candidates_(std::clamp<uint64_t>(config.max_candidates, 1, kMaxCandidates)),
        context_(context) {
    FuzzyTerm fuzzy(term, config.max_distance);
    for (const FtsLayer& layer : state.layers) {
      for (uint32_t index = 0; index < layer.index->term_count(); ++index) {
        if (index % 1024 == 0) context.check_cancelled();
        const std::string_view candidate = layer.index->term(index);
        if (auto match = fuzzy.fuzzy_term_matches(candidate))
          tiers_[{match->distance, -match->similarity}].terms.push_back(candidate);
      }
    }
  }

  /// Returns the documents that hold any of the best candidates with at least this similarity.
  const DocIds& documents(double threshold) {
    std::vector<std::string_view> best;
    for (auto& [closeness, tier] : tiers_) {
      if (best.size() == max_candidates_ || -closeness.second < threshold) continue;
      if (!std::exchange(tier.is_ranked, true)) rank(tier.terms);
      std::copy_n(tier.terms.begin(), std::min(tier.terms.size(), max_candidates_ - best.size()),
                  std::back_inserter(best));
    }
    if (best == kept_) return documents_;
    kept_ = std::move(best);
    documents_.clear();
    for (std::string_view term : kept_)
      documents_ =
          union_of(std::move(documents_), match_clause(state_, {.text = {.terms = {std::string(term)}}}, context_));
    return documents_;
  }

 private:
  /// Candidates of equal distance and similarity.
  struct Tier {
    std::vector<std::string_view> terms;
    bool is_ranked = false;
  };

  /// Puts the terms with more documents first, then in byte order, and drops those that no live document holds.
  void rank(std::vector<std::string_view>& terms) const {
    std::vector<std::pair<int64_t, std::string_view>> ranked;
    for (std::string_view term : sorted_without_repeats(std::move(terms))) {
      context_.check_cancelled();
      if (const int64_t documents = state_.count_documents_with(term)) ranked.emplace_back(-documents, term);
    }
    std::ranges::sort(ranked);
    terms.clear();
    for (auto [documents, term] : ranked) terms.push_back(term);
  }

  const FtsIndexState& state_;
  const size_t max_candidates_;
  CallContext& context_;
  std::map<std::pair<uint64_t, double>, Tier> tiers_;  // By distance and negated similarity, so the best comes first.
  std::vector<std::string_view> kept_;
  DocIds documents_;  // Those of `kept_`.
};

}  // namespace

DocIds fts_fuzzy_search(const FtsIndexState& state, const FtsQuery& query, const FuzzyConfig& config,
                        uint64_t min_results, CallContext& context) {
  DocIds found = match_query(state, query, context);
  if (found.size() >= min_results) return found;

  std::map<std::string_view, Expansion> expansions;
  for (double threshold = config.threshold;; threshold = std::max(threshold - 0.1, 0.0)) {
    auto match_expanded = [&](const FtsClause& clause) {
      std::optional<DocIds> common;
      for (const std::string& term : clause.text.terms) {
        const DocIds& ids =
            expansions.try_emplace(term, state, term, config, context).first->second.documents(threshold);
        common = common ? intersection_of(*common, ids) : ids;
        if (common->empty()) break;
      }
      return std::move(common).value_or(DocIds{});
    };
    found = evaluate_query(state, query, match_expanded, context);
    if (found.size() >= min_results || threshold <= 0) return found;
  }
}

}  // namespace quorvane::fts
