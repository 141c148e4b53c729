// A full-text index at one moment: a few immutable layers, as in an LSM tree. New documents form a new layer and
// supersede their older versions, and neighbouring layers of similar size are merged.
//
// A state is cheap to copy. Once it is shared it never changes, so a search holds no lock.
#pragma once

#include "fts/mapped_snapshot.h"
#include "fts/row_hashes.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane::fts {

struct FtsLayer {
  explicit FtsLayer(MappedSnapshotPtr layer) : index(std::move(layer)), live_documents(index->document_count()) {}

  bool is_live(uint32_t document) const { return !superseded_docs || !get_bit(superseded_docs->data(), document); }
  uint64_t count_live(std::span<const uint32_t> documents) const;
  /// Returns null if no document of the layer, live or not, holds the term.
  PostingPtr fts_term_postings(std::string_view term) const;

  MappedSnapshotPtr index;
  /// A bit for each document that was removed or indexed again since. Null while there is none.
  std::shared_ptr<const std::vector<uint64_t>> superseded_docs;
  uint32_t live_documents;
};

/// A set of changes to an index. No id occurs twice among `documents`.
struct IndexChange {
  std::vector<DocumentBlock> documents = {};
  DocIds removed = {};
  std::vector<RowHash> rows = {};

  /// Returns the ids of the documents that are added, replaced or removed.
  DocIds ids() const;
};

struct FtsIndexState {
  /// The snapshot that the index reflects. It is null if only `rows` tells which rows those are.
  SnapshotPtr table;
  uint64_t incarnation = 0;          // Of the table that the ids belong to.
  std::vector<std::string> columns;  // The indexed columns of `table`.
  RowHashes rows;

  std::vector<FtsLayer> layers;  // The oldest comes first. A document is live in at most one.
  uint64_t documents = 0;        // The live documents, and their tokens.
  uint64_t tokens = 0;

  /// After an error the state must be discarded.
  void apply(IndexChange, CallContext&);

  /// A compact index has exactly one layer, without superseded documents.
  bool is_compact() const { return layers.size() == 1 && !layers.front().superseded_docs; }
  void compact(CallContext&);

  /// Returns the change that gives another state the documents and row hashes that this one has for the ascending ids.
  IndexChange extract(std::span<const DocId>) const;

  uint64_t count_documents_with(std::string_view term) const;
  /// Counts the distinct terms of the live documents.
  uint64_t count_terms(CallContext&) const;

 private:
  void fts_remove_documents(std::span<const DocId>);
  void merge_layers_from(size_t first, CallContext&);
};

using FtsIndexStatePtr = std::shared_ptr<const FtsIndexState>;

}  // namespace quorvane::fts
