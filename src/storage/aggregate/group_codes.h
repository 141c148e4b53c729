// Group codes: the stored values of a key as small integers, so that grouping needs no hash table.
//
// Each segment has codes of its own. A text dictionary is such a coding already; any other key gets one at first use.
// A second numbering then spans the segments of a table. Both live in the SegmentCache, and so do their refusals.
// They describe the stored cells, whatever deletions and patches a snapshot has.
#pragma once

#include <memory>

#include "storage/aggregate/group_key.h"
#include "storage/aggregate/value_numbering.h"
#include "storage/scan/segment_reader.h"

namespace quorvane {

/// The distinct values of a key in one segment, and a code for each row.
struct GroupCodeCache {
  std::vector<std::string> values;
  std::vector<uint16_t> codes;  // Empty if there are too many values.

  size_t bytes() const { return bytes_of_values(values) + codes.size() * sizeof(uint16_t); }
};

/// Reads the codes of one segment, from its dictionary or from its GroupCodeCache.
class SegmentCodes {
 public:
  /// Returns nothing if the key has more than kMostCodedValues values there. The key must not be CaseBuckets.
  static std::optional<SegmentCodes> open(SegmentReader&, const GroupKey&);

  /// Codes run from 1 to this number. A dictionary may have values that no row has, and the same value twice.
  uint32_t size() const { return cached_ ? cached_->values.size() : dictionary_->code_count() - 1; }
  std::string_view value(uint32_t code) const { return cached_ ? cached_->values[code - 1] : dictionary_->entry(code); }
  bool has_nulls() const;

  /// Writes `translation[code]` for each of at most ValueBlock::kMostRows rows.
  void read(const RowSelection&, const uint32_t* translation, uint32_t* out) const;

 private:
  ChunkPtr dictionary_;
  std::shared_ptr<const GroupCodeCache> cached_;
};

/// The numbering of a key's values across the segments of a table. It depends only on the list of segments, and is
/// extended when segments are appended.
struct GroupKeyCache {
  struct Member {
    std::weak_ptr<const Segment> segment;
    std::shared_ptr<const std::vector<uint16_t>> table_codes;  // One for each of the segment's own codes.
    size_t values_so_far;
    bool has_nulls_so_far;
  };

  std::vector<std::string> values;
  std::vector<Member> members;
  bool is_refused = false;  // The last member brought too many values.

  bool has_nulls() const { return !members.empty() && members.back().has_nulls_so_far; }
  size_t bytes() const;
};

/// Returns the numbering, with a member for each segment, or null if the key has too many values.
std::shared_ptr<const GroupKeyCache> cached_group_codes(const Snapshot&, const GroupKey&, CallContext&);

/// Hands out a text column that is stored plain as a dictionary array, so that joins and functions work once a value.
class CodedTexts {
 public:
  /// Returns nothing for any other column, for patched or small segments, and if the texts are too many.
  static std::optional<CodedTexts> open(SegmentReader&, int column);

  /// The dictionary is the same each time.
  ArrayPtr values(const RowSelection&) const;

 private:
  std::shared_ptr<const GroupCodeCache> cached_;
  ArrayPtr entries_;
};

}  // namespace quorvane
