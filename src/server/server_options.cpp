#include "server/server_options.h"

#include <cstdio>

#include "base/fork.h"

namespace quorvane {

DatabasePtr open_served_directory(const ServerOptions& options) {
  const EngineGuard guard;
  return Database::open(options.data_dir.empty() ? "." : options.data_dir);
}

void announce(std::string_view text) {
  std::fwrite(text.data(), 1, text.size(), stdout);
  std::fflush(stdout);
}

}  // namespace quorvane
