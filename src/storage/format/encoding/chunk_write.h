// Chooses how a column of a row group is encoded, and writes it as chunk_layout.h draws it.
#pragma once

#include <optional>

#include "base/bytes.h"
#include "data/schema.h"
#include "storage/format/encoding/chunk.h"
#include "storage/format/zone_map.h"

namespace quorvane {

/// Tells whether a dictionary makes the texts a tenth smaller. That is never tried for fewer than 1,000 rows.
bool dictionary_pays(const Chunk& texts);

/// Bounds what `write_column_encoded` writes for `rows` rows with `text_bytes` of text. It counts kSpareBytes too.
uint64_t max_chunk_size(const Column&, uint64_t rows, uint64_t text_bytes);

/// Writes the tag and the payload. The values are in the column's stored form, and the zone map is theirs.
void write_column_encoded(const Chunk& values, const Column&, const std::optional<ZoneMap>&, ByteCursor& out);

}  // namespace quorvane
