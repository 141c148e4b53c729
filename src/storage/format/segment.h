// A segment is an immutable set of rows: a row group of a table file, or a batch that is in no group yet. Snapshots
// share segments, and all methods are thread-safe.
//
// Columns are known by their position in the table's schema. One that was added after the segment was made is NULL.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/arrow.h"
#include "base/function_ref.h"
#include "data/row_id.h"
#include "storage/format/encoding/chunk.h"
#include "storage/format/zone_map.h"

namespace quorvane {

/// Stands for `_id` where a column's position is asked for.
inline constexpr int kIdColumn = -1;

/// Tells the page cache whether a compressed group is likely to be read again soon.
enum class ReadPattern { scan, point };

class Segment {
 public:
  virtual ~Segment();

  uint32_t rows() const { return rows_; }
  RowId min_id() const { return min_id_; }
  RowId max_id() const { return max_id_; }

  RowId id(uint32_t row) const;
  /// Finds the row with this id, deleted or not.
  std::optional<uint32_t> find(RowId) const;
  /// Tells whether each row has the id after that of the row before.
  bool has_consecutive_ids() const;

  /// Opens a column, or throws if its bytes are damaged. From the second call on that costs next to nothing, except in
  /// a compressed group that the page cache lacks: hold one of its chunks for as long as you work on it.
  virtual ChunkPtr chunk(int column, ReadPattern = ReadPattern::scan) const = 0;

  /// Returns the zone map of a column of numbers or text, or null for other columns and perhaps where all rows are
  /// NULL. One that the file lacks is computed on first use.
  virtual const ZoneMap* zone(int column) const;

  /// Returns the rows that the file itself marks as deleted, as bits, or null if there are none.
  virtual const uint64_t* stored_deletions() const { return nullptr; }

  /// Returns the T that is cached for a column, and calls `make` if there is none yet. It lives as long as the segment.
  /// Threads that miss at the same time may each call `make`.
  template <class T, class Make>
  const T& derived(int column, Make&& make) const {
    return *static_cast<const T*>(derived(&kind_of<T>, column, [&] { return std::make_shared<const T>(make()); }));
  }

  /// Returns the T that is cached for a column, or null.
  template <class T>
  const T* find_derived(int column) const {
    return static_cast<const T*>(find_derived(&kind_of<T>, column));
  }

 protected:
  Segment(uint32_t rows, RowId min_id, RowId max_id, size_t columns);

 private:
  struct Derived;

  /// Gives every type an address of its own.
  template <class T>
  static inline char kind_of = 0;

  const void* find_derived(const void* kind, int column) const;
  std::atomic<const Derived*>& derived_list(int column) const;
  const void* derived(const void* kind, int column, FunctionRef<std::shared_ptr<const void>()> make) const;

  uint32_t rows_;
  RowId min_id_;
  RowId max_id_;
  mutable std::vector<std::atomic<const Derived*>> derived_;  // A lock-free list for each column.
};

using SegmentPtr = std::shared_ptr<const Segment>;

/// Returns a segment over a batch: `_id` first, then the table's first columns, in the types that they are read in.
/// With a schema, quantized vectors may come in their stored form. A column of NULLs may have any type.
SegmentPtr make_segment(BatchPtr, SchemaPtr = nullptr);

/// Returns the ids of a batch that has `_id` first.
std::span<const RowId> ids_of(const arrow::RecordBatch&);

}  // namespace quorvane
