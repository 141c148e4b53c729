#include "storage/format/encoding/bit_packing.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace quorvane {
namespace {

TEST_CASE("numbers of every width are unpacked as they were packed, from any position on") {
  constexpr int64_t kBase = -12345;
  std::mt19937_64 chance(1);
  for (unsigned width = 1; width <= 56; ++width) {
    std::vector<int64_t> values(1104);
    for (int64_t& value : values) value = kBase + static_cast<int64_t>(chance() >> (64 - width));
    std::vector<char> packed(values.size() * width / 8 + kSpareBytes);
    pack_bits(values, kBase, width, packed.data());
    for (size_t first : {0, 3, 1101}) {
      std::vector<int64_t> unpacked(values.size() - first);
      unpack_bits(packed.data(), width, first, kBase, unpacked);
      CAPTURE(width);
      CHECK(std::ranges::equal(unpacked, std::span(values).subspan(first)));
    }
  }
}

}  // namespace
}  // namespace quorvane
