// The analyzer turns documents and queries into terms. It has no stop words and does no stemming.
//
// A text is normalised to NFKC and lower-cased. If it is then pure ASCII, its tokens are the runs of letters, digits
// and
// "_"; otherwise they are the words of UAX #29. Tokens of one character are dropped. CJK characters are tokens one by
// one, and their runs of two and three are additional terms (n-grams).
//
// Index files record kAnalyzerVersion, which must change with any of these rules.
#pragma once

#include "fts/documents.h"

namespace quorvane::fts {

inline constexpr uint32_t kAnalyzerVersion = 2;

/// Adds a document that consists of these columns.
void analyze_row_document(TermBuilder&, DocId, std::span<const std::string_view> columns);

AnalyzedText analyze_query_text(std::string_view);

/// Tells whether the term is an n-gram, and so occurs in no list of tokens.
bool is_ngram(std::string_view term);

}  // namespace quorvane::fts
