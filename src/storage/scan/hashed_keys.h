// Hash lookup of rows by key, with the equality that constraints and ON CONFLICT use.
//
// A key with a NULL in it equals nothing. Numbers are compared by value, whatever their type; two floats are equal
// if they differ by less than 2^-52, and NaN equals itself. Values of other types equal only those of their own.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/arrow.h"
#include "base/function_ref.h"
#include "data/text_column.h"

namespace quorvane {

/// Reads the keys of rows from one array for each part of the key. The arrays have types that columns are read in.
class Keys {
 public:
  explicit Keys(std::span<const ArrayPtr> parts);
  explicit Keys(const ArrayPtr& part) : Keys(std::span(&part, 1)) {}

  uint32_t size() const { return size_; }
  bool has_null(uint32_t row) const;
  uint64_t hash(uint32_t row) const;

  /// Returns the lowest and highest number in the first part, if it holds integers, dates or timestamps.
  std::optional<std::pair<int64_t, int64_t>> integer_bounds() const;

  /// Visits every hash that an equal key may have. There is more than one only for a few floats.
  void for_each_hash_of_equals(uint32_t row, FunctionRef<void(uint64_t)>) const;

  bool equal(uint32_t row, const Keys& other, uint32_t other_row) const;

 private:
  enum class Family { integer, floating, boolean, date, timestamp, text, bytes, vector };

  struct Part {
    explicit Part(ArrayPtr);
    int64_t integer(uint32_t row) const;
    double floating(uint32_t row) const { return static_cast<const double*>(values)[row]; }
    std::string_view bytes(uint32_t row) const;
    uint64_t word(uint32_t row) const;
    bool equal(uint32_t row, const Part& other, uint32_t other_row) const;

    ArrayPtr array;
    Family family;
    bool has_nulls;
    const void* values = nullptr;
    size_t vector_bytes = 0;
    std::optional<TextColumn> texts;
  };

  void visit_hashes(uint32_t row, size_t part, uint64_t so_far, FunctionRef<void(uint64_t)>) const;

  std::vector<Part> parts_;
  uint32_t size_;
};

/// These return the hash that `Keys` gives to a key of one part. Dates and timestamps count as integers.
uint64_t hash_of_key(int64_t);
uint64_t hash_of_key(std::string_view);

/// A compact hash table from a key's hash to candidate rows, in about 5 bytes a row. It doesn't store the keys, so a
/// segment can cache it while its column stays encoded. Rows with a NULL in their key are left out.
class KeyFilter {
 public:
  explicit KeyFilter(const Keys&);

  /// Visits the candidates in ascending order until `visit` returns false. Very few of them have another hash.
  template <class Visit>
  void for_each_candidate(uint64_t hash, Visit&& visit) const {
    size_t bucket = bucket_of(hash);
    for (uint32_t i = starts_[bucket]; i < starts_[bucket + 1]; ++i)
      if ((entries_[i] & ~row_mask_) == fingerprint_of(hash) && !visit(entries_[i] & row_mask_)) return;
  }

  /// Starts loading what `for_each_candidate` reads first.
  void prefetch(uint64_t hash) const { __builtin_prefetch(&starts_[bucket_of(hash)]); }

 private:
  size_t bucket_of(uint64_t hash) const { return (hash >> 32) * (starts_.size() - 1) >> 32; }
  uint32_t fingerprint_of(uint64_t hash) const { return static_cast<uint32_t>(hash) & ~row_mask_; }

  uint32_t row_mask_;
  std::vector<uint32_t> starts_;
  std::vector<uint32_t> entries_;  // A row number in the low bits, bits of its hash in the others.
};

/// Keys together with their KeyFilter.
class HashedKeys {
 public:
  explicit HashedKeys(Keys keys) : keys_(std::move(keys)), filter_(keys_) {}

  const Keys& keys() const { return keys_; }

  /// Returns the first of these rows whose key equals that of the probe's row.
  std::optional<uint32_t> find(const Keys& probe, uint32_t row) const;

  /// Tells whether two of these rows have equal keys.
  bool has_duplicate() const;

 private:
  Keys keys_;
  KeyFilter filter_;
};

}  // namespace quorvane
