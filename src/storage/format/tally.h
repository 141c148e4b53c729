// Computes the Tally of the rows of one morsel. Queries, the cached totals of segments and the ".stats" file all add
// up morsel by morsel with this code, so a float sum has the same bits whichever of them it comes from.
#pragma once

#include <vector>

#include "storage/format/value_block.h"

namespace quorvane {

/// What is wanted of some values beside their count.
struct TallyNeeds {
  bool is_float = false;
  bool sum = false;
  bool extremes = false;

  bool reads_values() const { return sum || extremes; }
};

class MorselTally {
 public:
  /// Floats are added in row order if the morsel `has_nulls`, and else as FloatSum does.
  MorselTally(TallyNeeds needs, bool has_nulls) : needs_(needs), has_nulls_(has_nulls) {}

  /// All blocks but the last must be full.
  void add(const ValueBlock&);

  const Tally& tally() const { return tally_; }

 private:
  void add_floats(const ValueBlock&);

  TallyNeeds needs_;
  bool has_nulls_;
  FloatSum float_sum_;
  Tally tally_;
};

/// Returns the whole tally of each morsel of a chunk of numbers, dates, timestamps or booleans.
std::vector<Tally> tally_morsels(const Chunk&);

/// Counts the NULLs among at most kMorselRows rows.
uint32_t count_nulls(const Chunk&, const RowSelection&);

}  // namespace quorvane
