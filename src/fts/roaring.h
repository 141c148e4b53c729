// Sets of document ids in the portable 64-bit Roaring format. Numbers are little-endian.
//
//   set          u64 count of bitmaps; for each, in ascending order: u32 upper half of its ids, bitmap
//   bitmap       u32 12346, u32 count of containers; or u16 12347, u16 count - 1, a bit for each container: it has runs
//                for each container: u16 key (bits 16 to 31 of its ids), u16 cardinality - 1
//                for each container: u32 offset; left out if there are runs and fewer than 4 containers
//                the containers
//   container    with runs: u16 count of runs; for each: u16 start, u16 length - 1
//                else up to 4,096 ids: ascending u16; else 65,536 bits
//
// The decoder is our own because sets come from files: the Roaring library reads past the end of a damaged one.
#pragma once

#include "base/bytes.h"
#include "base/function_ref.h"
#include "fts/documents.h"

namespace quorvane::fts {

/// Appends a set of strictly ascending ids. It writes no run containers.
void write_roaring_set(ByteWriter&, std::span<const DocId>);

/// Visits the ids of the set that `bytes` starts with, in strictly ascending order and a container at a time. Returns
/// the length of the set. A damaged set is an index error whose text starts with `what`.
size_t read_roaring_set(std::string_view bytes, std::string_view what, FunctionRef<void(std::span<const DocId>)> visit);

}  // namespace quorvane::fts
