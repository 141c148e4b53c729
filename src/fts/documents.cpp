#include "fts/documents.h"

#include <algorithm>

#include "base/hash.h"
#include "base/sorted.h"

namespace quorvane::fts {

uint32_t TermDictionary::intern_term(std::string_view term) {
  const uint32_t hash = hash_bytes(term) >> 32;
  const size_t mask = slots_.size() - 1;
  size_t i = hash & mask;
  for (; slots_[i].number != 0; i = (i + 1) & mask)
    if (slots_[i].hash == hash && terms_[slots_[i].number] == term) return slots_[i].number;
  slots_[i] = {hash, terms_.add(term)};
  if (2 * size_t{terms_.size()} > slots_.size()) grow();
  return terms_.size();
}

void TermDictionary::grow() {
  std::vector<Slot> larger(2 * slots_.size());
  const size_t mask = larger.size() - 1;
  for (Slot slot : slots_) {
    if (slot.number == 0) continue;
    size_t i = slot.hash & mask;
    while (larger[i].number != 0) i = (i + 1) & mask;
    larger[i] = slot;
  }
  slots_ = std::move(larger);
}

AnalyzedText DocumentBlock::analyzed_text(size_t i) const {
  std::vector<std::string_view> used;
  for (uint32_t ref : tokens_and_ngrams(i))
    if (ref != kColumnSeparator) used.push_back(terms[ref]);
  used = sorted_without_repeats(std::move(used));

  AnalyzedText text{.terms = {used.begin(), used.end()}};
  text.token_refs.reserve(tokens(i).size());
  for (uint32_t ref : tokens(i))
    text.token_refs.push_back(ref == kColumnSeparator ? ref
                                                      : std::ranges::lower_bound(used, terms[ref]) - used.begin() + 1);
  return text;
}

void TermBuilder::add_token(std::string_view term) {
  if (term.size() > kMaxTermBytes) return;
  if (std::exchange(separates_, false)) block_.refs.push_back(kColumnSeparator);
  block_.refs.push_back(dictionary_.intern_term(term));
}

void TermBuilder::end_document(DocId id) {
  const size_t tokens_end = block_.refs.size();
  block_.refs.insert(block_.refs.end(), ngrams_.begin(), ngrams_.end());
  document_start_ = block_.refs.size();
  block_.documents.push_back({id, tokens_end, document_start_});
  ngrams_.clear();
  separates_ = false;
}

void TermBuilder::add_document(DocId id, const AnalyzedText& text) {
  std::vector<bool> is_token(text.terms.size());
  for (uint32_t ref : text.token_refs) {
    if (ref == kColumnSeparator) {
      end_column();
    } else {
      add_token(text.terms[ref - 1]);
      is_token[ref - 1] = true;
    }
  }
  for (size_t i = 0; i < text.terms.size(); ++i)
    if (!is_token[i] && text.terms[i].size() <= kMaxTermBytes) add_ngram(text.terms[i]);
  end_document(id);
}

DocumentBlock TermBuilder::finish() && {
  block_.terms = std::move(dictionary_).terms();
  block_.refs.shrink_to_fit();
  return std::move(block_);
}

}  // namespace quorvane::fts
