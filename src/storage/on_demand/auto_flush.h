// When a memtable is flushed without being asked, and how much is waiting.
#pragma once

#include <cstdint>

namespace quorvane {

/// The limits at which the memtable is flushed automatically. 0 switches a limit off.
struct AutoFlush {
  uint64_t rows = 10'000;
  uint64_t bytes = 524'288'000;
};

/// The changes of this process that are not yet durable in the table's files.
struct Unflushed {
  uint64_t memtable_rows = 0;
  uint64_t memtable_bytes = 0;
  bool changed_by_id = false;  // A method without SQL has updated or deleted rows since the last `flush`.
};

}  // namespace quorvane
