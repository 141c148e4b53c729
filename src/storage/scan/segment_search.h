// Adaptive indexing: the structures that a segment grows as it is searched, by which later searches skip most rows.
//
//   whether a column ascends   found by the first search      serves intervals, by binary search
//   ChunkBlooms                built by the second search     serves `=` and IN on plain text
//   KeyFilter                  built by repeated searches     serves `=` and IN on integers and text
//
// All of them describe the stored cells. Patches and deletions are left to the caller.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "storage/scan/hashed_keys.h"
#include "storage/scan/segment_reader.h"
#include "storage/scan/value_set.h"

namespace quorvane {

/// The only rows of a segment whose values can be in a set.
struct CandidateRanges {
  std::vector<RowRange> ranges;  // In ascending order.
  bool all_match = false;
};

/// Returns the candidates, or nothing if every row has to be tested. It counts the search, and builds what is due.
std::optional<CandidateRanges> search_segment(const ValueSet&, SegmentReader&, int column);

/// Estimates how many rows are tested after `search_segment`, without reading any. Zero means that none can match.
int64_t rows_to_search(const ValueSet&, const Segment&, int column);

/// Tells whether the stored values of a column ascend and have no NULL. It checks them once.
bool column_ascends(SegmentReader&, int column);

/// Prepares the search for a single key. A table with keys in random order has one cache miss in the KeyFilter of every
/// segment; announcing all searches first lets these misses overlap.
void prefetch_search(const ValueSet&, const Segment&, int column);

/// Returns the KeyFilter of a column's stored values, which is built on first use and lives as long as the segment.
const KeyFilter& key_filter(SegmentReader&, int column);

/// Returns false if the zone maps and KeyFilters show that no live row has this value in the column: an integer, a
/// date, a timestamp or a text, of the column's type. No cell is read, so a patched column may hold anything.
bool may_hold_key(const Snapshot&, int column, const Value& key, CallContext&);

/// Counts a search for the first row with some text. The second one gives the column a KeyFilter.
void string_first_id_index(SegmentReader&, int column);

}  // namespace quorvane
