// The in-memory form of a secondary index: (key, row id) pairs in immutable sorted runs, as in a log-structured merge
// tree. A change of the table adds a small run, and neighbouring runs of similar size are merged, so there are few runs
// and a change costs time proportional to its own size. Hash and B-tree indexes are stored alike; the kind only decides
// which lookups an index serves.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/call_context.h"
#include "base/pool_vector.h"
#include "data/row_id.h"

namespace quorvane {

/// The half-open key range [low, high).
struct KeyRange {
  std::string low, high;

  /// Returns the range of the keys that begin with these parts.
  static KeyRange starting_with(std::string parts);
};

/// A run of entries, 24 bytes each plus the key bytes beyond the first 8. Once sorted, they are ordered by key, then
/// id. All keys have the same number of parts.
class IndexRun {
 public:
  IndexRun();

  void reserve(size_t entries) { entries_.reserve(entries); }
  void add(std::string_view key, RowId);
  void sort() { sort(0, size()); }

  /// Combines unsorted runs into one sorted run, in parallel.
  static IndexRun sorted(std::vector<IndexRun>, CallContext&);
  /// Merges two sorted runs, dropping the entries of `older` whose ids are in `superseded`, which is ascending.
  static IndexRun merge(const IndexRun& older, const IndexRun& newer, const RowIds& superseded = {});

  // The methods below need a sorted run.

  size_t size() const { return entries_.size(); }
  RowId id(size_t entry) const { return entries_[entry].id; }
  /// Returns the key; one of less than 8 bytes is filled up with zeros.
  std::string key(size_t entry) const;
  bool same_key(size_t a, size_t b) const { return key_of(entries_[a]) == key_of(entries_[b]); }
  bool has_duplicate() const;

  /// Returns the first entry whose key is in the range, and the first behind it.
  std::pair<size_t, size_t> entries_within(const KeyRange&) const;
  RowIds ids_within(const KeyRange&) const;

 private:
  /// A key whose first 8 bytes are held as a number, which decides most comparisons.
  struct SplitKey {
    static SplitKey of(std::string_view key);
    auto operator<=>(const SplitKey&) const = default;

    uint64_t head;
    std::string_view tail;
  };

  struct Entry {
    uint64_t head;
    RowId id;
    uint64_t tail;  // The offset in `tails_` of a 32-bit length and that many bytes.
  };

  SplitKey key_of(const Entry&) const;
  void add(SplitKey, RowId);
  void sort(size_t first, size_t end);
  bool is_before(const Entry&, const IndexRun& other, const Entry& others) const;

  PoolVector<Entry> entries_;
  std::string tails_;  // It begins with the empty tail.
};

/// The sorted runs of one index. It is cheap to copy, and any thread may search it.
class IndexEntries {
 public:
  explicit IndexEntries(IndexRun sorted);

  /// Removes the entries of the ascending ids in `superseded`, and adds those of the run.
  void update(RowIds superseded, IndexRun sorted);

  /// Returns the ids in the order of their keys.
  RowIds find(const KeyRange&) const;

  /// Returns how many entries `find` has to look at, which is at least as many as it returns.
  uint64_t count(const KeyRange&) const;

  /// Merges all runs and returns the one that is left.
  const IndexRun& merged();

 private:
  struct Level {
    IndexRun run;
    RowIds superseded;  // Tombstones: older levels' entries with these ids are deleted.

    size_t weight() const { return run.size() + superseded.size(); }
  };

  void merge_last_levels();

  std::vector<std::shared_ptr<const Level>> levels_;  // The oldest comes first.
};

}  // namespace quorvane
