#include "fts/build_layer.h"

#include <algorithm>
#include <numeric>

#include "base/assert.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "fts/errors.h"
#include "fts/roaring.h"

namespace quorvane::fts {
namespace {

/// Calls visit(i, ref) once for each distinct term of the i-th document of the block.
template <class Visit>
void for_each_posting(const DocumentBlock& block, Visit visit) {
  std::vector<uint32_t> last_seen_in(block.terms.size() + 1, UINT32_MAX);
  for (uint32_t i = 0; i < block.documents.size(); ++i)
    for (uint32_t ref : block.tokens_and_ngrams(i))
      if (ref != kColumnSeparator && std::exchange(last_seen_in[ref], i) != i) visit(i, ref);
}

class LayerBuilder {
 public:
  LayerBuilder(std::vector<DocumentBlock> blocks, CallContext& context) : context_(context) {
    inputs_.reserve(blocks.size());
    for (DocumentBlock& block : blocks) {
      const size_t count = block.documents.size();
      references_ += block.refs.size();
      inputs_.push_back({.block = std::move(block), .first_document = std::exchange(documents_, documents_ + count)});
    }
    if (documents_ > UINT32_MAX) throw index_error("document data overflow");
  }

  SharedBytes build() {
    order_documents();
    number_terms();
    encode_postings(invert());
    ByteWriter document_set;
    write_roaring_set(document_set, ids_);
    const std::vector<uint64_t> offsets = token_record_offsets();
    return lay_out_index_file(entries_, document_set.view(), offsets.back(),
                              [&](char* out) { write_tokens(out, offsets); });
  }

 private:
  /// A block and what is known of it. Its vectors are indexed by the block's own numbers of terms.
  struct Input {
    DocumentBlock block;
    size_t first_document;
    std::vector<uint32_t> term_ids = {};
    std::vector<uint64_t> cursors = {};  // First the number of the term's documents, then where the next one goes.
  };

  void run_tasks(size_t tasks, FunctionRef<void(size_t)> task) const {
    parallel_for_rows(context_, references_, tasks, task);
  }

  uint32_t ordinal(const Input& input, size_t i) const {
    return ordinals_.empty() ? input.first_document + i : ordinals_[input.first_document + i];
  }

  void order_documents() {
    ids_.reserve(documents_);
    for (const Input& input : inputs_)
      for (const DocumentBlock::Document& document : input.block.documents) ids_.push_back(document.id);
    if (!std::ranges::is_sorted(ids_)) {
      Ordinals order(documents_);
      std::iota(order.begin(), order.end(), 0);
      std::ranges::stable_sort(order, {}, [&](uint32_t i) { return ids_[i]; });
      ordinals_.resize(documents_);
      for (uint32_t i = 0; i < documents_; ++i) ordinals_[order[i]] = i;
      std::ranges::stable_sort(ids_);
    }
    QV_ASSERT(std::ranges::adjacent_find(ids_) == ids_.end());
  }

  /// Fills `entries_` with the terms that occur, in byte order, and tells each input their ids.
  void number_terms() {
    run_tasks(inputs_.size(), [&](size_t i) {
      Input& input = inputs_[i];
      input.cursors.resize(input.block.terms.size() + 1);
      input.term_ids.resize(input.cursors.size());
      for_each_posting(input.block, [&](uint32_t, uint32_t ref) { ++input.cursors[ref]; });
    });
    for (Input& input : inputs_) {
      context_.check_cancelled();
      for (uint32_t ref = 1; ref < input.cursors.size(); ++ref)
        if (input.cursors[ref] > 0) input.term_ids[ref] = vocabulary_.intern_term(input.block.terms[ref]);
    }

    const TermList& terms = vocabulary_.terms();
    std::vector<std::pair<uint64_t, uint32_t>> order(terms.size());
    for (uint32_t number = 1; number <= terms.size(); ++number)
      order[number - 1] = {leading_bytes(terms[number]), number};
    std::ranges::sort(order, [&](auto a, auto b) {
      return a.first != b.first ? a.first < b.first : terms[a.second] < terms[b.second];
    });
    std::vector<uint32_t> term_ids(terms.size() + 1);
    entries_.reserve(terms.size());
    for (auto [leading, number] : order) {
      term_ids[number] = entries_.size() + 1;
      entries_.push_back({.term = terms[number], .term_id = term_ids[number]});
    }
    for (Input& input : inputs_)
      for (uint32_t& term_id : input.term_ids) term_id = term_ids[term_id];
  }

  /// Returns the first 8 bytes as a number that sorts as they do, and decides most comparisons.
  static uint64_t leading_bytes(std::string_view term) {
    char bytes[sizeof(uint64_t)] = {};
    term.copy(bytes, sizeof bytes);
    return __builtin_bswap64(load<uint64_t>(bytes));
  }

  /// The documents of the term with the id t are those from ends[t - 1] up to ends[t].
  struct Postings {
    std::vector<uint64_t> ends;
    std::unique_ptr<uint32_t[]> documents;
  };

  Postings invert() {
    std::vector<uint64_t> ends(entries_.size() + 1);
    for (const Input& input : inputs_)
      for (size_t ref = 1; ref < input.cursors.size(); ++ref) ends[input.term_ids[ref]] += input.cursors[ref];
    std::exclusive_scan(ends.begin(), ends.end(), ends.begin(), uint64_t{0});
    for (Input& input : inputs_) {
      for (size_t ref = 1; ref < input.cursors.size(); ++ref) {
        uint64_t& end = ends[input.term_ids[ref]];
        input.cursors[ref] = std::exchange(end, end + input.cursors[ref]);
      }
    }
    auto documents = std::make_unique_for_overwrite<uint32_t[]>(ends.back());
    run_tasks(inputs_.size(), [&](size_t i) {
      const Input& input = inputs_[i];
      std::vector<uint64_t> cursors = std::move(inputs_[i].cursors);
      for_each_posting(input.block,
                       [&](uint32_t document, uint32_t ref) { documents[cursors[ref]++] = ordinal(input, document); });
    });
    return {std::move(ends), std::move(documents)};
  }

  void encode_postings(Postings postings) {
    constexpr size_t kTermsInTask = 256;
    sets_.resize(divide_up(entries_.size(), kTermsInTask));
    run_tasks(sets_.size(), [&](size_t task) {
      const size_t first = task * kTermsInTask, count = std::min(kTermsInTask, entries_.size() - first);
      ByteWriter out;
      size_t starts[kTermsInTask + 1] = {};
      DocIds ids;
      for (size_t i = 0; i < count; ++i) {
        const std::span documents(postings.documents.get() + postings.ends[first + i],
                                  postings.documents.get() + postings.ends[first + i + 1]);
        if (!ordinals_.empty()) std::ranges::sort(documents);
        ids.resize(documents.size());
        std::ranges::transform(documents, ids.begin(), [&](uint32_t document) { return ids_[document]; });
        entries_[first + i].single_document = ids.front();
        if (ids.size() > 1) write_roaring_set(out, ids);
        starts[i + 1] = out.size();
      }
      sets_[task] = out.view();
      for (size_t i = 0; i < count; ++i)
        entries_[first + i].set = std::string_view(sets_[task]).substr(starts[i], starts[i + 1] - starts[i]);
    });
  }

  /// Returns where each document's record starts in the token section, and then the size of the section.
  std::vector<uint64_t> token_record_offsets() const {
    std::vector<uint64_t> offsets(documents_ + 1);
    for (const Input& input : inputs_)
      for (size_t i = 0; i < input.block.documents.size(); ++i)
        offsets[ordinal(input, i)] = kTokenRecordHeaderBytes + input.block.tokens(i).size_bytes();
    std::exclusive_scan(offsets.begin(), offsets.end(), offsets.begin(), sizeof(uint64_t));
    return offsets;
  }

  void write_tokens(char* section, std::span<const uint64_t> offsets) {
    store<uint64_t>(section, documents_);
    run_tasks(inputs_.size(), [&](size_t task) {
      const Input input = std::move(inputs_[task]);  // Frees the block as soon as it is written.
      for (size_t i = 0; i < input.block.documents.size(); ++i) {
        ByteCursor out(section + offsets[ordinal(input, i)]);
        out.write<DocId>(input.block.documents[i].id);
        out.write<uint32_t>(input.block.tokens(i).size());
        for (uint32_t ref : input.block.tokens(i)) out.write<uint32_t>(input.term_ids[ref]);
      }
    });
  }

  CallContext& context_;
  std::vector<Input> inputs_;
  size_t documents_ = 0;
  size_t references_ = 0;
  DocIds ids_;         // By ordinal.
  Ordinals ordinals_;  // Of the documents in the order of the inputs. Empty if that is the order of their ids.
  TermDictionary vocabulary_;
  std::vector<TermEntry> entries_;
  std::vector<std::string> sets_;  // The bytes that `entries_` point to.
};

}  // namespace

MappedSnapshotPtr build_layer(std::vector<DocumentBlock> blocks, CallContext& context) {
  SharedBytes bytes = LayerBuilder(std::move(blocks), context).build();
  return std::make_shared<const MappedSnapshot>(std::move(bytes), MappedSnapshot::kCacheAll, context);
}

}  // namespace quorvane::fts
