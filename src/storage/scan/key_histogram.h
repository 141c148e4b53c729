// The exact histogram of an integer column with few values, over the rows that pass a scan.
#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "storage/scan/scan.h"

namespace quorvane {

/// Returns the number of rows with each value. It gives up, usually after a few thousand rows, if the column holds a
/// NULL or no integers, or has more than 1,024 values that span more than 4,096.
std::optional<std::map<int64_t, uint64_t>> key_histogram(const Scan&, int column);

}  // namespace quorvane
