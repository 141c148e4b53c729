// Dictionary encoding of few values: numbers them from 1 in the order of their first appearance. The code 0 is NULL.
//
// A value is a string of bytes: a text, or the 8 bytes of a number.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "storage/format/encoding/chunk.h"

namespace quorvane {

inline constexpr uint16_t kNullCode = 0;
inline constexpr size_t kMostCodedValues = 4096;

class ValueNumbering {
 public:
  /// Starts with these distinct values.
  explicit ValueNumbering(std::span<const std::string> values = {});

  /// Returns the value's code, or nothing if it is new and there is no room for it.
  std::optional<uint16_t> add(std::string_view value);

  /// Returns the code of each row, or nothing if room runs out. Floats that are one group key get one code.
  std::optional<std::vector<uint16_t>> add(const Chunk&);

  size_t size() const { return values_.size(); }

  /// Moves the values out. That of code c is at c - 1.
  std::vector<std::string> values() && { return std::move(values_); }

 private:
  std::vector<std::string> values_;
  size_t bytes_ = 0;
  std::vector<uint16_t> table_;  // Open addressing with linear probing. An empty place has kNullCode.
};

/// Returns the value of each code, as Utf8 for `bytes`, Float64 for `float64`, and else Int64.
ArrayPtr decode_values(std::span<const std::string> values, PhysicalType, std::span<const uint32_t> codes);

/// Returns the memory that the values take.
size_t bytes_of_values(std::span<const std::string>);

}  // namespace quorvane
