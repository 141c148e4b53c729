#include "query/operators/work_sizes.h"

#include <atomic>

#include "data/row_selection.h"

namespace quorvane {
namespace {

constexpr WorkSizes kUsual{.first_round_morsels = 16,
                           .max_round_morsels = 256,
                           .round_keys = 64 * kMorselRows,
                           .morsel_keys = 8 * kMorselRows,
                           .partition_keys = 16384,
                           .block_pairs = kMorselRows,
                           .unplanned_rows = 4096};
constexpr WorkSizes kTiny{.first_round_morsels = 1,
                          .max_round_morsels = 3,
                          .round_keys = 256,
                          .morsel_keys = 200,
                          .partition_keys = 2,
                          .block_pairs = 3,
                          .unplanned_rows = 0};

std::atomic<const WorkSizes*> current = &kUsual;

}  // namespace

const WorkSizes& work_sizes() { return *current.load(std::memory_order_relaxed); }

void use_tiny_work_sizes(bool tiny) { current = tiny ? &kTiny : &kUsual; }

}  // namespace quorvane
