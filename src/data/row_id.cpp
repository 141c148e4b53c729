#include "data/row_id.h"

#include <algorithm>

namespace quorvane {

void sort_and_drop_repeats(RowIds& ids) {
  if (!std::ranges::is_sorted(ids)) std::ranges::sort(ids);
  ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
}

}  // namespace quorvane
