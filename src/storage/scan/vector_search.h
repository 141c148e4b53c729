// Nearest-neighbour search in a snapshot or an array. It covers exactly the live rows that have a vector, with their
// patches applied, wherever they are stored. Vectors are read in place.
//
// A Binary column is searched as packed float32 numbers. Its first value that is not NULL must have the dimension of
// the query; later values of another length are left out.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "compute/topk_heap.h"
#include "storage/scan/scan.h"

namespace quorvane {

/// Returns the position of a vector or Binary column, or throws.
int find_vector_column(const TableSchema&, std::string_view name);

/// Returns the k nearest rows for each query, as RowPositions. `passed` limits the search to some rows, in the order
/// of the table; null stands for all. Throws if the queries do not have the dimension of the column.
std::vector<TopkHits> batch_topk_vectors(const Snapshot&, int column, const std::vector<Selection>* passed,
                                         std::span<const PreparedQuery>, uint64_t k, Scoring, CallContext&);

/// Searches an array of float32 lists or of bytes. The hits are its rows.
TopkHits topk_arrow_column(const ArrayPtr& vectors, const PreparedQuery&, uint64_t k, CallContext&);

/// Returns where a hit of `batch_topk_vectors` is.
RowPlace place_of(const Snapshot&, const TopkHit&);

}  // namespace quorvane
