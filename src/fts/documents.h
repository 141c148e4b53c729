// Analysed documents: the form in which text travels from the analyzer to the index and to its log.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace quorvane::fts {

/// The `_id` of a document's row. An explicit document may have any 64-bit id, with or without a row.
using DocId = uint64_t;
using DocIds = std::vector<DocId>;

inline constexpr size_t kMaxTermBytes = 1 << 20;

/// Stands between the tokens of two columns, so that no phrase matches across them. Terms are numbered from 1.
inline constexpr uint32_t kColumnSeparator = 0;

/// One query or document.
struct AnalyzedText {
  std::vector<std::string> terms;    // Distinct, in byte order. CJK n-grams are terms, but not tokens.
  std::vector<uint32_t> token_refs;  // For each token in text order, the number of its term.
};

/// Terms that are numbered from 1 and stored end to end.
class TermList {
 public:
  uint32_t size() const { return ends_.size(); }

  std::string_view operator[](uint32_t number) const {
    const size_t start = number == 1 ? 0 : ends_[number - 2];
    return {bytes_.data() + start, ends_[number - 1] - start};
  }

  uint32_t add(std::string_view term) {
    ends_.push_back(bytes_.append(term).size());
    return size();
  }

 private:
  std::string bytes_;
  std::vector<size_t> ends_;
};

/// A TermList with an open-addressing hash table that keeps its terms distinct.
class TermDictionary {
 public:
  /// Returns the number of the term, which is added if it is new.
  uint32_t intern_term(std::string_view);

  const TermList& terms() const& { return terms_; }
  TermList terms() && { return std::move(terms_); }

 private:
  struct Slot {
    uint32_t hash = 0;
    uint32_t number = 0;  // 0 marks a free slot.
  };

  void grow();

  TermList terms_;
  std::vector<Slot> slots_ = std::vector<Slot>(64);
};

/// Documents that share one numbering of terms.
struct DocumentBlock {
  struct Document {
    DocId id;
    size_t tokens_end;  // In `refs`, where a document's n-grams follow its tokens.
    size_t end;
  };

  TermList terms;  // Some may be unused.
  std::vector<Document> documents;
  std::vector<uint32_t> refs;  // Numbers of terms, and column separators.

  std::span<const uint32_t> tokens(size_t i) const {
    return {refs.data() + start(i), refs.data() + documents[i].tokens_end};
  }
  std::span<const uint32_t> tokens_and_ngrams(size_t i) const {
    return {refs.data() + start(i), refs.data() + documents[i].end};
  }
  AnalyzedText analyzed_text(size_t i) const;

 private:
  size_t start(size_t i) const { return i == 0 ? 0 : documents[i - 1].end; }
};

/// Builds a DocumentBlock, one document after the other.
class TermBuilder {
 public:
  void add_token(std::string_view term);
  void add_ngram(std::string_view term) { ngrams_.push_back(dictionary_.intern_term(term)); }
  /// Puts a separator before the next token, if the document has tokens already.
  void end_column() { separates_ = block_.refs.size() > document_start_; }
  void end_document(DocId);

  void add_document(DocId, const AnalyzedText&);

  DocumentBlock finish() &&;

 private:
  TermDictionary dictionary_;
  DocumentBlock block_;
  size_t document_start_ = 0;
  std::vector<uint32_t> ngrams_;
  bool separates_ = false;
};

}  // namespace quorvane::fts
