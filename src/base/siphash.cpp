#include "base/siphash.h"

#include <bit>

#include "base/bytes.h"

namespace quorvane {
namespace {

struct SipState {
  uint64_t v0 = 0x736f6d6570736575, v1 = 0x646f72616e646f6d, v2 = 0x6c7967656e657261, v3 = 0x7465646279746573;

  void round() {
    v0 += v1, v1 = std::rotl(v1, 13) ^ v0, v0 = std::rotl(v0, 32);
    v2 += v3, v3 = std::rotl(v3, 16) ^ v2;
    v0 += v3, v3 = std::rotl(v3, 21) ^ v0;
    v2 += v1, v1 = std::rotl(v1, 17) ^ v2, v2 = std::rotl(v2, 32);
  }

  void absorb(uint64_t word) {
    v3 ^= word;
    round();
    v0 ^= word;
  }
};

}  // namespace

uint64_t siphash13(std::string_view bytes) {
  char last[8] = {};
  last[7] = static_cast<char>(bytes.size());
  SipState state;
  for (; bytes.size() >= 8; bytes.remove_prefix(8)) state.absorb(load<uint64_t>(bytes.data()));
  bytes.copy(last, bytes.size());
  state.absorb(load<uint64_t>(last));
  state.v2 ^= 0xFF;
  for (int i = 0; i < 3; ++i) state.round();
  return state.v0 ^ state.v1 ^ state.v2 ^ state.v3;
}

}  // namespace quorvane
