#include "query/executor/select/text_searches.h"

#include <algorithm>

#include "data/array_writer.h"
#include "fts/errors.h"
#include "fts/manager.h"
#include "fts/matching.h"
#include "fts/ranking.h"
#include "query/binder/text_search.h"

namespace quorvane {
namespace {

/// Explicit documents may have ids that no row can have. They come last.
bool fits_id_column(fts::DocId id) { return std::in_range<int64_t>(id); }

void fill(TextSearch& search, const fts::DocIds& ids) {
  const auto end = std::ranges::partition_point(ids, fits_id_column);
  FixedWriter<int64_t> out(arrow::int64(), end - ids.begin());
  std::copy(ids.begin(), end, out.data());
  search.ids->values = out.finish();
}

void fill(TextSearch& search, const std::vector<fts::Hit>& hits) {
  const int64_t count = std::ranges::partition_point(hits, fits_id_column, &fts::Hit::id) - hits.begin();
  FixedWriter<int64_t> ids(arrow::int64(), count);
  FixedWriter<double> scores(arrow::float64(), count);
  for (int64_t i = 0; i < count; ++i) {
    ids[i] = hits[i].id;
    scores[i] = hits[i].score;
  }
  search.scores->values = scores.finish();
  search.ids->values = ids.finish();
}

void run(TextSearch& search, CallContext& context) try {
  const fts::FtsEnginePtr engine = fts::get_or_open_fts_engine(search.table.table.table());
  const fts::FtsIndexStatePtr state = engine->begin_search(search.table.snapshot, context);
  switch (search.kind) {
    case TextSearch::Kind::match:
      return fill(search, fts::match_query(*state, fts::parse_fts_query(search.query), context));
    case TextSearch::Kind::fuzzy_match:
      return fill(search, fts::fts_fuzzy_search(*state, fts::parse_fts_query(search.query), engine->fuzzy_config(), 1,
                                                context));
    case TextSearch::Kind::score_of_match:
      if (const fts::FtsQuery query = fts::parse_fts_query(search.query); query.has_operators)
        return fill(search, fts::score_positive_words(*state, query, context));
      [[fallthrough]];
    case TextSearch::Kind::score:
      return fill(search, fts::score_matches(*state, fts::parse_plain_query(search.query), context));
  }
} catch (const Error& error) {
  if (!fts::is_fts_error(error)) throw;
  throw Error{ErrorKind::other, error.what()};
}

}  // namespace

void run_text_searches(const BoundSelect& select, CallContext& context) {
  for (const std::shared_ptr<TextSearch>& search : select.text_searches)
    if (!search->ids->values) run(*search, context);
}

}  // namespace quorvane
