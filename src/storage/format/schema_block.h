// The bytes of a schema, as they stand in a table file's footer and in a database's registry.
// A text is a u16 length and that many bytes.
//
//   u32 count, for each column:  text name, u8 type
//   for each column:  u8 flags (1 NOT NULL, 2 PRIMARY KEY, 4 UNIQUE, 8 has a default, 16 AUTOINCREMENT)
//   0xDF, for each column:  u8 kind of default, and its value
//         (0 none, 1 i64, 2 f64, 3 text, 4 u8 boolean, 5 NULL, 6 CURRENT_DATE, 7 CURRENT_TIMESTAMP, 8 UNIX_TIMESTAMP,
//          9 i32 date, 10 i64 timestamp)
//   0xCE, for each column:  text of its CHECK, or the empty text
//   0xFC, for each column:  text table and text column of its foreign key, or one empty text
//   0xA7, u16 count, for each vector derivation:  text source, text target, u16 codec version
//
// A tagged section is left out when it has nothing to say.
#pragma once

#include <string>
#include <string_view>

#include "data/schema.h"

namespace quorvane {

/// Throws if something cannot be stored, such as a name, a default or a check of 64 KiB or more.
std::string serialize_table_schema(const TableSchema&);

/// Parses the block at the start of `bytes`. Columns and derivations must be complete; constraints may be truncated.
TableSchema parse_table_schema(std::string_view bytes);

}  // namespace quorvane
