// The language of MATCH.
//
// A query without operators is one text, all of whose terms must occur; in double quotes it is a phrase. The words
// "or", "and" and "not", in any letter case, and a leading "-" switch to operator mode, in which every other word is a
// clause and quotes mean nothing.
#pragma once

#include "fts/documents.h"

namespace quorvane::fts {

struct FtsClause {
  AnalyzedText text;
  bool is_phrase = false;
  bool is_negated = false;
};

/// A query in disjunctive normal form: a document matches if it satisfies all clauses of some group.
struct FtsQuery {
  using Group = std::vector<FtsClause>;

  std::vector<Group> groups;
  bool has_operators = false;
};

/// Reads a text in which operators are ordinary words.
FtsClause parse_plain_query(std::string_view);

/// Throws an index error if the query is malformed.
FtsQuery parse_fts_query(std::string_view);

}  // namespace quorvane::fts
