// Inverts analysed documents into a layer, by a parallel counting sort of their (term, document) pairs. The result does
// not depend on how the documents are divided into blocks: terms get their ids in byte order.
#pragma once

#include "base/call_context.h"
#include "fts/mapped_snapshot.h"

namespace quorvane::fts {

/// The documents may come in any order, but their ids must be distinct.
MappedSnapshotPtr build_layer(std::vector<DocumentBlock>, CallContext&);

}  // namespace quorvane::fts
