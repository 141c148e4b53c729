// ORDER BY with a large OFFSET, by selection instead of sorting (after Floyd and Rivest). Two values of the first key
// are found between which the page lies. One pass counts the rows before them and collects those between. Where many
// of these share one value, the next key narrows them in turn. Only what is left is sorted.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "data/sort_key.h"
#include "storage/scan/scan.h"

namespace quorvane {

/// Consecutive rows of the sort order, among them the whole page. Rows with equal keys are in the order of the table,
/// so a stable sort by the same keys is still to do.
struct DeepOffsetCandidates {
  std::vector<Selection> rows;
  uint64_t rows_before = 0;  // It is not above the offset.
};

/// How the two values may be found.
enum class RankSearch {
  histogram,           // Exactly. This needs integers without NULLs: a span of at most 4,096, or at most 1,024 values.
  histogram_or_sample  // Otherwise from a sample, which leaves about 2 % of the rows as candidates.
};

/// The keys name columns of the table. Returns nothing only if the first key doesn't allow the search that is asked
/// for.
std::optional<DeepOffsetCandidates> select_deep_offset_candidates(const Scan&, std::span<const SortKey>,
                                                                  uint64_t offset, uint64_t limit, RankSearch);

}  // namespace quorvane
