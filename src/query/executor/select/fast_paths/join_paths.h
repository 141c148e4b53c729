// The paths of a SELECT with several sources. All of them run the one join pipeline, which applies its techniques
// wherever they pay; a shape below gets its stage's name only if the technique that the name stands for has run.
#pragma once

#include "query/executor/select/fast_paths/fast_paths.h"

namespace quorvane {

/// The stage of every join that has none of its own.
inline constexpr std::string_view kHashJoinStage = "hash_join";

bool joins(const SelectCall&);
std::optional<Relation> run_hash_join(const SelectCall&);

/// SELECT COUNT(*) FROM a JOIN b ON a.k = b.k
bool counts_join(const SelectCall&);
std::optional<Relation> try_join_count_fast_path(const SelectCall&);

/// SELECT d.region, SUM(f.x) FROM f JOIN d ON f.k = d.k GROUP BY d.region
bool groups_by_dimension(const SelectCall&);
std::optional<Relation> try_join_preaggregated_dimension(const SelectCall&);

/// SELECT f.k, COUNT(*) FROM f JOIN d ON f.k = d.k GROUP BY f.k
bool counts_by_join_key(const SelectCall&);
std::optional<Relation> try_join_groupby_count_pushdown(const SelectCall&);

/// SELECT a.x, b.y FROM a FULL JOIN b ON a.k = b.k WHERE a.x > 5 LIMIT 50. The range rejects the rows that only b has,
/// so `run_hash_join` streams the rows of a, and the limit stops it.
bool is_bounded_full_outer_join(const SelectCall&);

}  // namespace quorvane
