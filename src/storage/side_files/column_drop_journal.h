// The positions of the last columns that were dropped from a table. It is part of the lock file.
//
// Columns have no identity but their name and position, and after "DROP x; RENAME y TO x" neither tells which one is
// left. Adding and renaming keep all positions, so a process that has rows in its memtable replays the drops to learn
// where its columns are now.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace quorvane {

class ColumnDropJournal {
 public:
  /// Drops are entered before the table file is replaced, which may fail or never happen.
  struct Progress {
    uint64_t finished = 0;
    uint64_t begun = 0;
    uint64_t columns_before = 0;  // The number of columns before the drops that are begun but not finished.

    /// Returns how many drops a table has seen that had so many columns when this progress was read.
    uint64_t drops_in(size_t columns) const { return columns < columns_before ? begun : finished; }
    bool operator==(const Progress&) const = default;
  };

  Progress progress() const { return {finished_, begun_, columns_before_}; }

  /// Returns the positions of the drops from `first` up to `end`, each counted after the drops before it. Returns
  /// nothing if the journal no longer has them all.
  std::optional<std::vector<size_t>> positions(uint64_t first, uint64_t end) const;

  // These need the write lock.

  void begin(std::span<const size_t> positions, size_t columns_before);
  /// Keeps or discards the drops that were begun, by the number of columns that the table has now.
  void settle(size_t columns);

 private:
  std::atomic<uint64_t> finished_ = 0;
  std::atomic<uint64_t> begun_ = 0;
  std::atomic<uint64_t> columns_before_ = 0;
  std::array<std::atomic<uint32_t>, 232> ring_ = {};
};

}  // namespace quorvane
