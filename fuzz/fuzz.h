// A fuzz target is a file of this folder that defines the two functions below. `scripts/fuzz NAME MINUTES` runs it
// under libFuzzer and the sanitizers; every test build compiles it, so that it cannot rot.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/file.h"

namespace quorvane::fuzz {

/// Returns valid inputs, from which the fuzzer starts.
std::vector<std::string> seeds();

/// Feeds bytes to a parser. It may throw an Error; any other exception, a crash or a hang is a finding.
void run(std::string_view input);

// The rest is for targets to call.

/// Returns a temporary folder, which is a new one for each input.
Path scratch_directory();

/// Gives a file in that folder these bytes, and returns its path.
Path scratch_file(std::string_view name, std::string_view bytes);

/// Runs SQL on the database in that folder.
void run_sql(std::string_view text);

}  // namespace quorvane::fuzz
