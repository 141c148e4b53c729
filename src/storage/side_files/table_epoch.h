// The version of a table, as a type of its own so that it cannot be confused with the other counters.
#pragma once

#include <cstdint>

namespace quorvane {

/// Advances whenever a writer of any process changes the table's files. It lives in the lock file.
enum class TableEpoch : uint64_t {};

constexpr uint64_t number_of(TableEpoch epoch) { return static_cast<uint64_t>(epoch); }

}  // namespace quorvane
