// A search of a full-text index that a statement needs for MATCH, FUZZY_MATCH or FTS_SCORE. Like an uncorrelated
// subquery it runs once, before the first row, and expressions then only look up ids in its result.
#pragma once

#include "query/binder/bound_select.h"

namespace quorvane {

struct TextSearch {
  enum class Kind {
    match,
    fuzzy_match,
    score,           // FTS_SCORE('…'), which knows no operators.
    score_of_match,  // FTS_SCORE(), with the query of the statement's MATCH.
  };

  Kind kind;
  std::string query;
  StoredTable table;
  std::shared_ptr<SubqueryResult> ids = std::make_shared<SubqueryResult>();     // Ascending.
  std::shared_ptr<SubqueryResult> scores = std::make_shared<SubqueryResult>();  // One for each id, if it scores.
};

}  // namespace quorvane
