// "{table file}.deltastore": bulk deletions and updates that are not compacted into row groups yet. The file is
// replaced as a whole.
//
//   u64 count, the deleted ids, ascending
//   u64 count, for each patched cell:  u64 id, u64 length and name of the column, the value, u64 sequence number, u64 0
//   u64 next sequence number
//
// Values are those of value_codec.h, with u32 tags and u64 lengths. If a cell occurs twice, the later entry wins.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/file.h"
#include "base/function_ref.h"
#include "storage/side_files/row_change.h"

namespace quorvane {

/// Reports the deletions, then the updates, or throws an Error of the kind invalid_data.
void read_delta_store(std::string_view bytes, FunctionRef<void(RowChange&&)> report);

class DeltaStoreEncoder {
 public:
  /// Starts with the contents of an earlier delta store, or empty if there are no bytes.
  explicit DeltaStoreEncoder(std::string_view earlier);

  void add_update(const RowChange&);
  /// Borrows the ids until `write`.
  void add_deletions(std::span<const RowId>);
  /// Fills an empty file.
  void write(File&);

 private:
  std::span<const RowId> deleted_;  // Ascending. Points into `merged_`, or at the caller's ids if one call gave all.
  RowIds merged_;
  ByteWriter cells_;
  uint64_t cell_count_ = 0;
};

}  // namespace quorvane
