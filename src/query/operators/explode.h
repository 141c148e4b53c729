// Unnesting: turns a row into one row for each element of a list. A list is a text with U+0000 between its elements, so
// even the empty text has one.
#pragma once

#include <vector>

#include "query/operators/stream.h"

namespace quorvane {

struct Explosion {
  int list = 0;
  std::vector<int> repeated;  // The columns that each element gets a copy of.
  bool with_positions = false;
  bool keeps_null_lists = false;  // A NULL list gives one row of NULLs instead of none.
};

/// Returns the repeated columns, then the position from 0 if it is wanted, then the element.
Stream explode(Stream, Explosion);

}  // namespace quorvane
