// Full-text queries may come from strangers. Each is also indexed as a document, which it must then find.

#include <cstdlib>

#include "fts/analyzer.h"
#include "fts/catch_up.h"
#include "fts/fuzzy.h"
#include "fts/ranking.h"
#include "fuzz.h"

namespace quorvane::fuzz {

std::vector<std::string> seeds() {
  return {"harbour lamp", "\"night train\"", "quick and not brown or +fox -dog",
          "東京タワー café don't 3.14 Ｈｅｌｌｏ"};
}

void run(std::string_view text) {
  if (!is_utf8(text)) return;
  CallContext context;
  const std::vector<std::string> documents{"the quick brown fox", std::string(text)};
  fts::FtsIndexState index;
  index.apply(fts::analyze_columns(fts::DocIds{1, 2}, {&documents, 1}, context), context);

  const fts::FtsClause plain{.text = fts::analyze_query_text(text), .is_phrase = true};
  if (!plain.text.terms.empty() && fts::fts_search(index, plain, 2, context).empty()) std::abort();
  const fts::FtsQuery query = fts::parse_fts_query(text);
  fts::score_positive_words(index, query, context);
  fts::fts_fuzzy_search(index, query, {}, 2, context);
}

}  // namespace quorvane::fuzz
