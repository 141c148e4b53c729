// SipHash-1-3 with a key of zeros. Unlike the hashes of hash.h it is the same in every process, so it may be stored.
#pragma once

#include <cstdint>
#include <string_view>

namespace quorvane {

uint64_t siphash13(std::string_view bytes);

}  // namespace quorvane
