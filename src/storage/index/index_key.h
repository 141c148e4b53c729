// The order-preserving encoding of index keys: comparing the bytes compares the keys. A key is the concatenation of its
// parts; each begins with a byte that says what follows:
//
//   00                NULL
//   01, 02            false, true
//   0C … 14 … 1C      an integer, date or timestamp of 8 … 0 … 8 bytes, highest first; below 14 it is negative
//   21                a float in 8 bytes; -0.0 is 0.0, and all NaNs are one, above infinity
//   30, 31            text, bytes; each 00 in them is followed by FF, and a 00 alone ends them
//
// No part begins with FF. So the keys that begin with some parts are those from these parts up to them and FF.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/arrow.h"
#include "base/function_ref.h"
#include "data/schema.h"

namespace quorvane {

/// Sorts after every key part.
inline constexpr char kAfterAllParts = '\xFF';
/// Sorts after NULL and before every other key part.
inline constexpr char kAfterNullPart = '\x01';

/// Appends a value of one of the kinds that columns are read in.
void append_key_part(std::string& key, const Value&);

/// Takes the first part off a key. It comes back as NULL, a boolean, an int64, a float64, a string or a binary.
Value take_key_part(std::string_view& key);

/// Returns the kind in which `take_key_part` gives the values of a column.
ValueKind key_kind_of(const Column&);

/// Returns the key part of the column's cells that equal the value. Returns nothing for NULL, and for a value that
/// cannot be converted to the column's type without loss.
std::optional<std::string> key_part_for(const Value&, const Column&);

/// Visits the key of each row, given one array for each part.
void for_each_key(std::span<const ArrayPtr> parts, FunctionRef<void(int64_t row, std::string_view key)>);

}  // namespace quorvane
