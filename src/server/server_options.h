// What both servers are started with, and how they report it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "storage/table/database.h"

namespace quorvane {

/// The current table of every client, which the name "default" means.
inline constexpr std::string_view kServedTable = "quorvane";

struct ServerOptions {
  std::string data_dir;
  std::string host;
  uint16_t port;  // With 0 the system chooses one.
};

/// The directory need not exist before its first table does.
DatabasePtr open_served_directory(const ServerOptions&);

/// Writes to standard output at once, also where that is a pipe.
void announce(std::string_view text);

}  // namespace quorvane
