#include "base/find_bytes.h"

#include <bit>
#include <cstdint>
#include <cstring>

#include "base/platform.h"
#include "base/prefetch.h"

namespace quorvane {

// The needle's first and last byte are compared at 32 positions at once, which leaves few candidates for memcmp.
QUORVANE_HOT_LOOP size_t find_bytes(std::string_view text, std::string_view needle, size_t from) {
  using Bytes = char __attribute__((vector_size(32)));
  using Words = uint64_t __attribute__((vector_size(32)));
  for (; from + needle.size() + sizeof(Bytes) <= text.size() + 1; from += sizeof(Bytes)) {
    Bytes firsts, lasts;
    prefetch_ahead(text.data() + from);
    std::memcpy(&firsts, text.data() + from, sizeof firsts);
    std::memcpy(&lasts, text.data() + from + needle.size() - 1, sizeof lasts);
    const auto hits = reinterpret_cast<Words>((firsts == needle.front()) & (lasts == needle.back()));
    if (!(hits[0] | hits[1] | hits[2] | hits[3])) continue;
    for (int i = 0; i < 4; ++i) {
      for (uint64_t word = hits[i] & 0x0101010101010101; word; word &= word - 1) {
        const size_t place = from + 8 * i + std::countr_zero(word) / 8;
        if (std::memcmp(text.data() + place, needle.data(), needle.size()) == 0) return place;
      }
    }
  }
  return text.find(needle, from);
}

}  // namespace quorvane
