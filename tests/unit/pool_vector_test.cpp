#include "base/pool_vector.h"

#include <arrow/memory_pool.h>
#include <doctest/doctest.h>

namespace quorvane {

TEST_CASE("scratch memory that is kept for the next query stays bounded and is never shared") {
  const int64_t before = arrow::default_memory_pool()->bytes_allocated();
  for (size_t round = 0; round < 4; ++round) {
    std::vector<PoolVector<size_t>> blocks;
    for (size_t i = 0; i < 300; ++i) blocks.emplace_back(4000 + i * 700 * (round % 2 + 1)).back() = i;
    for (size_t i = 0; i < blocks.size(); ++i) blocks[i].front() = i;
    for (size_t i = 0; i < blocks.size(); ++i) REQUIRE((blocks[i].front() == i && blocks[i].back() == i));
  }
  CHECK(arrow::default_memory_pool()->bytes_allocated() - before <= 256 << 20);
}

}  // namespace quorvane
