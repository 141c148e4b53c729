// Perfect hashing of group keys. A KeyCoder gives every value that a key has in one snapshot a small code, patches
// included, and GroupSlots combines the codes of several keys into one number, the slot.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "storage/aggregate/group_key.h"
#include "storage/scan/segment_reader.h"

namespace quorvane {

/// Writes a code or a slot for each of at most kFilterBlockRows rows of one segment. One thread uses it.
using CodeReader = std::function<void(const RowSelection&, uint32_t* out)>;

/// Thread-safe. The snapshot must outlive it.
class KeyCoder {
 public:
  /// Returns null if the key needs more than `most_values` codes beside that of NULL, or has a type without codes.
  static std::unique_ptr<const KeyCoder> make(const Snapshot&, const GroupKey&, uint64_t most_values, CallContext&);

  virtual ~KeyCoder() = default;

  /// Returns a bound of the codes. Some of them may belong to no live row.
  uint32_t size() const { return std::max(values_ + has_null_, 1u); }

  /// Tells whether the code 0 stands for NULL.
  bool has_null() const { return has_null_; }

  /// The result must outlive neither the coder nor the reader. The coder of a text column also takes a table of
  /// `substitutes`, which it then writes in the place of their codes at no extra cost.
  virtual CodeReader on(SegmentReader&, const uint32_t* substitutes = nullptr) const = 0;

  /// Returns the value of each code as Utf8, Float64 or Int64.
  virtual ArrayPtr decode(std::span<const uint32_t> codes) const = 0;

  /// Returns the values of all codes.
  ArrayPtr decode_all() const;

 protected:
  uint32_t values_ = 0;
  bool has_null_ = false;
};

/// The slot of a row is the mixed-radix number whose digits are the codes of its keys. Without keys it is 0.
class GroupSlots {
 public:
  /// Returns nothing if the keys have no codes, or need more than `most_slots`.
  static std::optional<GroupSlots> make(const Snapshot&, std::span<const GroupKey>, uint64_t most_slots, CallContext&);

  uint32_t size() const { return size_; }
  const KeyCoder& key(size_t position) const { return *keys_[position]; }

  CodeReader on(SegmentReader&) const;

  /// Returns a column for each key, with its value in each of the slots.
  std::vector<ArrayPtr> decode(std::span<const uint32_t> slots) const;

 private:
  std::vector<std::unique_ptr<const KeyCoder>> keys_;
  uint32_t size_ = 1;
};

/// The smallest and largest value of an integer key, if it has any.
struct KeyBounds {
  int64_t lowest = 0;
  uint64_t span = 0;  // The number of integers from the smallest to the largest. It saturates.
  bool has_null = false;
};

/// Returns the range of a column of integers, dates, timestamps or booleans, patches and deleted rows included. It
/// comes from the column's totals; zone maps are unchecked, and can't be trusted with an address.
std::optional<KeyBounds> integer_key_range(const Snapshot&, int column, CallContext&);

}  // namespace quorvane
