#include "fts/mapped_snapshot.h"

#include <algorithm>
#include <numeric>

#include "base/numbers.h"
#include "base/parallel.h"
#include "fts/analyzer.h"
#include "fts/errors.h"
#include "fts/roaring.h"

namespace quorvane::fts {
namespace {

Error unknown_document() { return Error{ErrorKind::invalid_data, "its documents are not those of the token records"}; }

/// Calls visit(first, end) for ranges of `step` items, in parallel.
void for_each_range(CallContext& context, size_t items, size_t step, FunctionRef<void(size_t, size_t)> visit) {
  parallel_for(context, divide_up(items, step), [&](size_t i) { visit(i * step, std::min(items, (i + 1) * step)); });
}

}  // namespace

MappedSnapshot::MappedSnapshot(SharedBytes bytes, size_t cached_postings, CallContext& context)
    : bytes_(std::move(bytes)), header_(load<IndexFileHeader>(bytes_.view.data())), posting_cache_(cached_postings) {
  find_token_records();
  read_ids_and_lengths(context);
  for (uint32_t index = 0; index < term_count(); ++index) has_term_ids_in_order_ &= entry(index).term_id == index + 1;
  if (std::ranges::adjacent_find(ids_, std::greater_equal{}) == ids_.end()) return;
  std::ranges::sort(records_, {}, [](const char* record) { return load<DocId>(record); });
  read_ids_and_lengths(context);
  if (std::ranges::adjacent_find(ids_) != ids_.end()) throw index_error("a document has two token records");
}

void MappedSnapshot::find_token_records() {
  const char* record = bytes().data() + header_.token_section_offset;
  const char* const end = bytes().data() + header_.data_end;
  auto left = [&] { return static_cast<uint64_t>(end - record); };
  auto out_of_bounds = [] { return index_error("token record exceeds snapshot bounds"); };
  if (left() < sizeof(uint64_t)) throw index_error("truncated VrelFTS v3 metadata");
  const auto count = load<uint64_t>(record);
  record += sizeof count;
  if (count > left() / kTokenRecordHeaderBytes || count > UINT32_MAX) throw out_of_bounds();

  records_.resize(count);
  for (uint32_t document = 0; document < count; ++document) {
    if (left() < kTokenRecordHeaderBytes) throw out_of_bounds();
    prefetch_ahead(record);
    records_[document] = record;
    const TokenList tokens = fts_document_tokens(document);
    const uint64_t size = kTokenRecordHeaderBytes + uint64_t{tokens.size()} * sizeof(uint32_t);
    if (left() < size) throw out_of_bounds();
    record += size;
  }
  if (record != end) throw index_error("unexpected bytes after token records");
}

void MappedSnapshot::read_ids_and_lengths(CallContext& context) {
  ids_.resize(records_.size());
  lengths_.resize(records_.size());
  for_each_range(context, records_.size(), 16'384, [&](size_t first, size_t end) {
    for (size_t document = first; document < end; ++document) {
      prefetch_ahead(records_[document]);
      const TokenList tokens = fts_document_tokens(document);
      ids_[document] = load<DocId>(records_[document]);
      lengths_[document] = tokens.size() - tokens.count(kColumnSeparator);
    }
  });
  token_count_ = std::accumulate(lengths_.begin(), lengths_.end(), uint64_t{0});
}

void MappedSnapshot::check_document_set() const {
  // The token section, which has been checked, keeps the length from being read beyond the file.
  const uint64_t start = header_.doc_bitmap_offset + sizeof(uint64_t);
  const auto length = load<uint64_t>(&bytes()[header_.doc_bitmap_offset]);
  if (start + length < start) throw index_error("document bitmap overflow");
  if (start + length > header_.token_section_offset) throw index_error("document bitmap exceeds its section");
  std::span<const DocId> expected = ids_;
  read_roaring_set(bytes().substr(start, length), "invalid document bitmap", [&](std::span<const DocId> ids) {
    if (ids.size() > expected.size() || !std::ranges::equal(ids, expected.first(ids.size()))) throw unknown_document();
    expected = expected.subspan(ids.size());
  });
  if (!expected.empty()) throw index_error("invalid document bitmap: ", unknown_document().what());
}

void MappedSnapshot::load_mapped_terms(CallContext& context) const {
  for_each_range(context, term_count(), 256, [&](size_t first, size_t end) {
    constexpr uint64_t kFrequentPostingBytes = 2048;
    for (size_t index = first; index < end; ++index) {
      if (entry(index).posting_len >= kFrequentPostingBytes && !is_ngram(term(index)))
        impacts(*cached_mapped_posting(index), context);
      else
        decode_mapped_posting(index);
    }
  });
  for_each_range(context, document_count(), 8192, [&](size_t first, size_t end) {
    for (size_t document = first; document < end; ++document) {
      const TokenList tokens = fts_document_tokens(document);
      for (size_t i = 0; i < tokens.size(); ++i) term_number(tokens[i]);
    }
  });
}

std::optional<uint32_t> MappedSnapshot::lookup_mapped_term(std::string_view wanted) const {
  for (uint32_t low = 0, high = term_count(); low < high;) {
    const uint32_t middle = low + (high - low) / 2;
    const int order = term(middle).compare(wanted);
    if (order == 0) return middle;
    if (order < 0)
      low = middle + 1;
    else
      high = middle;
  }
  return std::nullopt;
}

std::optional<uint32_t> MappedSnapshot::find_document(DocId id) const {
  if (ids_.empty() || id < ids_.front() || id > ids_.back()) return std::nullopt;
  const size_t document = has_consecutive_ids() ? id - ids_.front() : std::ranges::lower_bound(ids_, id) - ids_.begin();
  return ids_[document] == id ? std::optional<uint32_t>(document) : std::nullopt;
}

void MappedSnapshot::append_ordinals(std::span<const DocId> ids, Ordinals& ordinals) const {
  if (ids_.empty() || ids.front() < ids_.front() || ids.back() > ids_.back()) throw unknown_document();
  size_t at = ordinals.empty() ? 0 : ordinals.back();
  ordinals.resize(ordinals.size() + ids.size());
  uint32_t* out = ordinals.data() + ordinals.size() - ids.size();
  if (has_consecutive_ids()) {
    std::ranges::transform(ids, out, [first = ids_.front()](DocId id) { return id - first; });
    return;
  }
  for (DocId id : ids) {
    *out++ = at = gallop<DocId>(ids_, at, id);
    if (ids_[at] != id) throw unknown_document();
  }
}

Ordinals MappedSnapshot::decode_mapped_posting(uint32_t index) const {
  const TermDirectoryEntry found = entry(index);
  if (found.posting_codec == PostingCodec::single_document) {
    if (std::optional<uint32_t> document = find_document(found.posting_offset)) return {*document};
    throw index_error("invalid mmap posting: ", unknown_document().what());
  }
  Ordinals ordinals;
  const std::string_view set = bytes().substr(found.posting_offset, found.posting_len);
  auto append = [&](std::span<const DocId> ids) { append_ordinals(ids, ordinals); };
  if (read_roaring_set(set, "invalid mmap posting", append) != set.size())
    throw index_error("unexpected bytes after mmap posting");
  ordinals.shrink_to_fit();
  return ordinals;
}

PostingPtr MappedSnapshot::cached_mapped_posting(uint32_t index) const {
  std::unique_lock guard(mutex_);
  if (const PostingPtr* cached = posting_cache_.find(index)) return *cached;
  guard.unlock();
  auto posting =
      std::make_shared<const PostingList>(entry(index).term_id, decode_mapped_posting(index), document_count());
  guard.lock();
  posting_cache_.put(index, posting);
  return posting;
}

std::span<const Impact> MappedSnapshot::impacts(const PostingList& posting, CallContext& context) const {
  return posting.impacts.get([&] {
    std::vector<Impact> impacts(posting.documents().size());
    for_each_range(context, impacts.size(), 2048, [&](size_t first, size_t end) {
      const std::span<const uint32_t> documents = posting.documents().subspan(first, end - first);
      for_each_token_list(documents, [&](size_t i, TokenList tokens) {
        impacts[first + i] = Impact(tokens.count(posting.term_id()), length(documents[i]));
      });
    });
    return impacts;
  });
}

uint32_t MappedSnapshot::look_up_term_number(uint32_t term_id) const {
  if (term_id == kColumnSeparator) return term_id;
  const auto& numbers = term_numbers_.get([&] {
    std::unordered_map<uint32_t, uint32_t> all(term_count());
    for (uint32_t index = 0; index < term_count(); ++index) all.emplace(entry(index).term_id, index + 1);
    return all;
  });
  const auto found = numbers.find(term_id);
  if (found == numbers.end()) throw index_error("token id ", term_id, " names no term");
  return found->second;
}

DocumentBlock MappedSnapshot::documents(std::span<const uint32_t> ordinals) const {
  DocumentBlock block;
  // N-grams are in no token list, so they are recovered from their posting lists, as (document, term number).
  std::vector<std::pair<uint32_t, uint32_t>> ngrams;
  for (uint32_t index = 0; index < term_count(); ++index) {
    const uint32_t number = block.terms.add(term(index));
    if (!is_ngram(term(index))) continue;
    for (uint32_t document : decode_mapped_posting(index))
      if (std::ranges::binary_search(ordinals, document)) ngrams.emplace_back(document, number);
  }
  std::ranges::sort(ngrams);

  block.documents.reserve(ordinals.size());
  auto ngram = ngrams.begin();
  for (uint32_t document : ordinals) {
    const TokenList tokens = fts_document_tokens(document);
    for (size_t i = 0; i < tokens.size(); ++i) block.refs.push_back(term_number(tokens[i]));
    const size_t tokens_end = block.refs.size();
    for (; ngram != ngrams.end() && ngram->first == document; ++ngram) block.refs.push_back(ngram->second);
    block.documents.push_back({id(document), tokens_end, block.refs.size()});
  }
  return block;
}

MappedSnapshotPtr open_mapped_snapshot(SharedBytes file, const Path& path, std::optional<size_t> lazy_cache_size,
                                       CallContext& context) {
  auto layer =
      std::make_shared<const MappedSnapshot>(read_index_file(std::move(file), path, lazy_cache_size.has_value()),
                                             lazy_cache_size.value_or(MappedSnapshot::kCacheAll), context);
  layer->check_document_set();
  if (!lazy_cache_size) layer->load_mapped_terms(context);
  return layer;
}

}  // namespace quorvane::fts
