// Puts every condition of ON and WHERE at the earliest step that can test it without changing the answer: the scan of
// one source, the keys of a join, its pairs, or the rows behind it.
#pragma once

#include "query/executor/select/bound_select.h"

namespace quorvane {

/// Is the first and the last of the sources that something reads; `first > last` if it reads none.
struct SourceSpan {
  size_t first = SIZE_MAX;
  size_t last = 0;

  bool is_empty() const { return first > last; }
  bool is_only(size_t source) const { return first == source && last == source; }
  bool lies_before(size_t source) const { return !is_empty() && last < source; }
};

SourceSpan sources_read(const Slots&, const BoundSelect&, const SlotTable&);

/// Places the ON of the source that was joined last.
void place_on(Conditions, BoundSelect&, SlotTable&);

/// Places the WHERE, once all sources are there.
void place_where(Conditions, BoundSelect&, SlotTable&);

}  // namespace quorvane
