#include "data/row_id.h"

#include "base/sorted.h"

namespace quorvane {

void sort_and_drop_repeats(RowIds& ids) { ids = sorted_without_repeats(std::move(ids)); }

}  // namespace quorvane
