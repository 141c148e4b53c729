// Which rows an index reflects: for each, a 64-bit hash of its indexed text. A row is analysed again only if that
// differs.
//
// The hashes are a few immutable sorted runs, as in an LSM tree, so a copy is cheap and a change costs its own size.
#pragma once

#include "fts/documents.h"
#include "fts/shared_bytes.h"

namespace quorvane::fts {

/// The hash of a row that does not exist. No text has it, nor kUnknownText.
inline constexpr uint64_t kNoRowHash = 0;
inline constexpr uint64_t kUnknownText = 1;

/// Returns the same hash in every process. Empty columns don't count, as they don't for the document.
uint64_t hash_indexed_text(std::span<const std::string_view> columns);

struct RowHash {
  DocId id;
  uint64_t hash;
};

class RowHashes {
 public:
  RowHashes() = default;
  /// Takes unaligned RowHash structs with ascending ids.
  explicit RowHashes(SharedBytes run) : runs_{std::move(run)} {}

  uint64_t find(DocId) const;

  /// Returns the rows that exist, by ascending id.
  std::vector<RowHash> all() const;

  /// Sets hashes, given in any order. Of two for one id, the later counts.
  void update(std::vector<RowHash>);

 private:
  std::vector<RowHash> merged(size_t first_run) const;

  std::vector<SharedBytes> runs_;  // The oldest comes first.
};

/// Returns the bytes of the hashes, as they are stored.
inline std::string_view bytes_of(std::span<const RowHash> rows) {
  return {reinterpret_cast<const char*>(rows.data()), rows.size_bytes()};
}

void append_row_hashes(std::string_view bytes, std::vector<RowHash>&);

}  // namespace quorvane::fts
