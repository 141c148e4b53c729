// One immutable layer of a full-text index. Its only form is the bytes of an index file, mapped or in memory: terms are
// found by binary search in place, and posting lists are decoded on demand and kept in an LRU cache. Beside the bytes
// and the cache it takes 20 bytes a document. Any thread may use it.
#pragma once

#include <mutex>
#include <optional>

#include "base/bounded_cache.h"
#include "base/pool_vector.h"
#include "base/prefetch.h"
#include "fts/index_file.h"
#include "fts/posting_list.h"

namespace quorvane::fts {

/// The term ids of a document's tokens, in place.
class TokenList {
 public:
  TokenList(const char* ids, uint32_t size) : ids_(ids), size_(size) {}

  uint32_t size() const { return size_; }
  uint32_t operator[](size_t i) const { return load<uint32_t>(ids_ + i * sizeof(uint32_t)); }

  uint32_t count(uint32_t term_id) const {
    uint32_t count = 0;
    for (size_t i = 0; i < size_; ++i) count += (*this)[i] == term_id;
    return count;
  }

 private:
  const char* ids_;
  uint32_t size_;
};

using PostingPtr = std::shared_ptr<const PostingList>;

class MappedSnapshot {
 public:
  static constexpr size_t kCacheAll = SIZE_MAX;

  /// Takes the result of `lay_out_index_file` or `read_index_file`. Throws an index error if its token section is
  /// damaged.
  MappedSnapshot(SharedBytes, size_t cached_postings, CallContext&);

  /// Throws an index error unless the set of documents agrees with the token section.
  void check_document_set() const;
  /// Decodes every posting list and token list, and throws an index error if one is damaged. The lists of frequent
  /// terms, which are the slow ones to decode, stay in the cache.
  void load_mapped_terms(CallContext&) const;

  std::string_view bytes() const { return bytes_.view; }

  // Terms are named by their index in the directory, which is in byte order.

  uint32_t term_count() const { return header_.term_count; }
  std::string_view term(uint32_t index) const {
    const TermDirectoryEntry found = entry(index);
    return {bytes().data() + found.term_offset, found.term_len};
  }
  std::optional<uint32_t> lookup_mapped_term(std::string_view) const;

  /// These throw an index error if the posting list is damaged.
  Ordinals decode_mapped_posting(uint32_t index) const;
  PostingPtr cached_mapped_posting(uint32_t index) const;

  /// Returns the impacts of one of this layer's posting lists.
  std::span<const Impact> impacts(const PostingList&, CallContext&) const;

  // Documents are named by their ordinals.

  uint32_t document_count() const { return ids_.size(); }
  uint64_t token_count() const { return token_count_; }
  DocId id(uint32_t document) const { return ids_[document]; }
  std::optional<uint32_t> find_document(DocId) const;
  /// Counts the tokens, without column separators.
  uint32_t length(uint32_t document) const { return lengths_[document]; }

  TokenList fts_document_tokens(uint32_t document) const {
    const char* record = records_[document];
    return {record + kTokenRecordHeaderBytes, load<uint32_t>(record + sizeof(DocId))};
  }

  /// Calls visit(i, tokens) for each of the documents. Their token lists lie far apart, so prefetching them makes this
  /// three times as fast.
  template <class Visit>
  void for_each_token_list(std::span<const uint32_t> documents, Visit visit) const {
    constexpr size_t kAhead = 16;
    for (size_t i = 0; i < documents.size(); ++i) {
      if (i + 2 * kAhead < documents.size()) __builtin_prefetch(&records_[documents[i + 2 * kAhead]]);
      if (i + kAhead < documents.size()) {
        prefetch_all(records_[documents[i + kAhead]], 2 * kCacheLineBytes);
        __builtin_prefetch(&lengths_[documents[i + kAhead]]);
      }
      visit(i, fts_document_tokens(documents[i]));
    }
  }

  /// Returns some of the documents as the analyzer made them, by ascending ordinal.
  DocumentBlock documents(std::span<const uint32_t> ordinals) const;

 private:
  TermDirectoryEntry entry(uint32_t index) const {
    return load<TermDirectoryEntry>(bytes().data() + sizeof header_ + size_t{index} * sizeof(TermDirectoryEntry));
  }
  void find_token_records();
  void read_ids_and_lengths(CallContext&);
  bool has_consecutive_ids() const { return !ids_.empty() && ids_.back() - ids_.front() == ids_.size() - 1; }
  void append_ordinals(std::span<const DocId>, Ordinals&) const;
  /// Returns 1 + the index of the term with this id, or the column separator itself.
  uint32_t term_number(uint32_t term_id) const {
    return has_term_ids_in_order_ && term_id <= term_count() ? term_id : look_up_term_number(term_id);
  }
  uint32_t look_up_term_number(uint32_t term_id) const;

  const SharedBytes bytes_;
  const IndexFileHeader header_;
  uint64_t token_count_ = 0;
  bool has_term_ids_in_order_ = true;  // The term at index i has the id i + 1, as in all files that we write.
  PoolVector<DocId> ids_;
  PoolVector<const char*> records_;
  PoolVector<uint32_t> lengths_;
  /// Maps term ids to index + 1, unless they are in order.
  Lazy<std::unordered_map<uint32_t, uint32_t>> term_numbers_;

  mutable std::mutex mutex_;  // Guards `posting_cache_`. It is not held while a posting list is decoded.
  mutable BoundedCache<uint32_t, PostingPtr> posting_cache_;
};

using MappedSnapshotPtr = std::shared_ptr<const MappedSnapshot>;

/// Opens an index file. With a `lazy_cache_size` the file is loaded lazily: its checksum and posting lists go
/// unchecked, and a damaged one fails the search that reads it.
MappedSnapshotPtr open_mapped_snapshot(SharedBytes, const Path&, std::optional<size_t> lazy_cache_size, CallContext&);

}  // namespace quorvane::fts
