// What the fused pass accumulates, and how it reads that block by block.
#pragma once

#include <functional>
#include <optional>
#include <variant>
#include <vector>

#include "storage/format/tally.h"
#include "storage/scan/scan.h"

namespace quorvane {

struct StoredColumn {
  int column;
};

/// One of the arrays that ComputeColumns returns.
struct ComputedColumn {
  size_t position;
};

/// A column, an expression or a constant.
using BlockSource = std::variant<int64_t, double, StoredColumn, ComputedColumn>;

/// Evaluates expressions on rows that have passed the scan. Workers call it, with at most kMorselRows rows. An array
/// whose values are needed must hold Int64, Float64, dates, timestamps or booleans.
using ComputeColumns = std::function<std::vector<ArrayPtr>(SegmentReader&, const RowSelection&)>;

/// The values of one Tally: `input`, or CASE WHEN `condition` THEN `input` END, perhaps with ELSE 0.
struct AggregateSpec {
  BlockSource input = int64_t{1};
  TallyNeeds needs = {};
  std::optional<Filter> condition = std::nullopt;
  bool is_zero_otherwise = false;
};

/// Rows that have passed the scan, with the columns computed from them.
struct PassingRows {
  PassingRows(const RowSelection&, const ComputeColumns&, SegmentReader&);

  RowSelection rows;
  std::vector<ChunkPtr> computed;
};

/// An AggregateSpec, prepared once for all segments. The spec must outlive it.
class AggregateInput {
 public:
  explicit AggregateInput(const AggregateSpec&);

  const AggregateSpec& spec() const { return *spec_; }

  /// Reads it in one segment, with the patches applied. One thread uses it.
  class Reader {
   public:
    Reader(const AggregateInput&, SegmentReader&);

    /// Reads at most ValueBlock::kMostRows of the rows, from the `first` on.
    void read(const PassingRows&, int64_t first, ValueBlock&) const;

    /// Tells whether any of the rows is NULL.
    bool has_nulls(const PassingRows&) const;

    /// Counts the rows that pass the condition.
    int64_t count_matches(const RowSelection&) const;

   private:
    void read(const PassingRows&, int64_t first, bool with_values, ValueBlock&) const;

    const AggregateSpec& spec_;
    SegmentFilter condition_;
    ChunkPtr stored_;
    const ColumnPatch* patch_ = nullptr;
    ChunkPtr patched_;
  };

 private:
  const AggregateSpec* spec_;
  std::optional<PreparedFilter> condition_;
};

/// Returns one of `count` runs of consecutive morsels, which are about equally long.
inline std::span<const Selection> stripe_of(std::span<const Selection> morsels, size_t number, size_t count) {
  return {morsels.data() + morsels.size() * number / count, morsels.data() + morsels.size() * (number + 1) / count};
}

/// Returns at most ValueBlock::kMostRows of the rows, from the `first` on.
inline RowSelection block_at(const RowSelection& rows, int64_t first) {
  return rows.slice(first, std::min(ValueBlock::kMostRows, rows.count - first));
}

}  // namespace quorvane
