#include "storage/scan/hashed_keys.h"

#include <arrow/array.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

#include "base/error.h"
#include "base/hash.h"
#include "base/numbers.h"
#include "data/take_rows.h"

namespace quorvane {
namespace {

constexpr double kFloatTolerance = 0x1p-52;

// Only floats up to 1 lie closer together than the tolerance. Those below 2 are hashed by the nearest multiple of
// 2^-40, so that equal ones differ in their hash only where they lie on both sides of a midpoint.
constexpr double kGridSteps = 0x1p40;

uint64_t word_of_integer(int64_t number) {
  return number > -2 && number < 2 ? number * static_cast<int64_t>(kGridSteps) : number;
}

uint64_t word_of_float(double number) {
  if (std::abs(number) < 2) return std::llround(number * kGridSteps);
  if (std::optional<int64_t> integer = exact_integer(number)) return *integer;
  return std::isnan(number) ? 0 : std::bit_cast<uint64_t>(number);
}

}  // namespace

Keys::Part::Part(ArrayPtr given) : array(without_dictionary(given)), has_nulls(array->null_count() != 0) {
  if (is_text(*array->type()) || is_bytes(*array->type())) {
    family = is_text(*array->type()) ? Family::text : Family::bytes;
    texts.emplace(*array);
    return;
  }
  switch (array->type_id()) {
    case arrow::Type::BOOL:
      family = Family::boolean;
      break;
    case arrow::Type::DATE32:
      family = Family::date;
      values = array->data()->GetValues<int32_t>(1);
      break;
    case arrow::Type::FIXED_SIZE_LIST: {
      const auto& vectors = static_cast<const arrow::FixedSizeListArray&>(*array);
      family = Family::vector;
      values = vectors.values()->data()->GetValues<float>(1) + vectors.value_offset(0);
      vector_bytes = vectors.value_length() * sizeof(float);
      break;
    }
    default:
      family = array->type_id() == arrow::Type::DOUBLE      ? Family::floating
               : array->type_id() == arrow::Type::TIMESTAMP ? Family::timestamp
                                                            : Family::integer;
      values = array->data()->GetValues<int64_t>(1);
  }
}

int64_t Keys::Part::integer(uint32_t row) const {
  if (family == Family::boolean) return static_cast<const arrow::BooleanArray&>(*array).Value(row);
  return family == Family::date ? static_cast<const int32_t*>(values)[row] : static_cast<const int64_t*>(values)[row];
}

std::string_view Keys::Part::bytes(uint32_t row) const {
  return texts ? (*texts)[row] : std::string_view(static_cast<const char*>(values) + row * vector_bytes, vector_bytes);
}

uint64_t Keys::Part::word(uint32_t row) const {
  if (family >= Family::text) return hash_bytes(bytes(row));
  return family == Family::floating ? word_of_float(floating(row)) : word_of_integer(integer(row));
}

bool Keys::Part::equal(uint32_t row, const Part& other, uint32_t other_row) const {
  if (family == Family::integer && other.family == Family::floating) return other.equal(other_row, *this, row);
  if (family == Family::floating && other.family == Family::integer)
    return exact_integer(floating(row)) == other.integer(other_row);
  if (family != other.family) return false;
  if (family >= Family::text) return bytes(row) == other.bytes(other_row);
  if (family != Family::floating) return integer(row) == other.integer(other_row);
  double a = floating(row), b = other.floating(other_row);
  return a == b || std::abs(a - b) < kFloatTolerance || (std::isnan(a) && std::isnan(b));
}

Keys::Keys(std::span<const ArrayPtr> parts)
    : parts_(parts.begin(), parts.end()), size_(static_cast<uint32_t>(parts.front()->length())) {
  if (size_ != parts.front()->length())
    throw Error{ErrorKind::unsupported, "Too many rows for one change of a table with keys; write them in parts"};
}

bool Keys::has_null(uint32_t row) const {
  return std::ranges::any_of(parts_, [&](const Part& part) { return part.has_nulls && part.array->IsNull(row); });
}

uint64_t Keys::hash(uint32_t row) const {
  uint64_t hash = kHashSeed;
  for (const Part& part : parts_) hash = hash_step(hash, part.word(row));
  return hash_end(hash);
}

std::optional<std::pair<int64_t, int64_t>> Keys::integer_bounds() const {
  const Part& part = parts_.front();
  if (part.family == Family::floating || part.family >= Family::text) return std::nullopt;
  std::pair<int64_t, int64_t> bounds{INT64_MAX, INT64_MIN};
  for (uint32_t row = 0; row < size_; ++row)
    if (!has_null(row))
      bounds = {std::min(bounds.first, part.integer(row)), std::max(bounds.second, part.integer(row))};
  return bounds;
}

void Keys::for_each_hash_of_equals(uint32_t row, FunctionRef<void(uint64_t)> visit) const {
  if (!has_null(row)) visit_hashes(row, 0, kHashSeed, visit);
}

void Keys::visit_hashes(uint32_t row, size_t first, uint64_t so_far, FunctionRef<void(uint64_t)> visit) const {
  for (size_t i = first; i < parts_.size(); ++i) {
    const Part& part = parts_[i];
    uint64_t word = part.word(row);
    if (part.family == Family::floating && std::abs(part.floating(row)) <= 1) {
      for (double step : {-kFloatTolerance, kFloatTolerance})
        if (uint64_t neighbour = word_of_float(part.floating(row) + step); neighbour != word)
          visit_hashes(row, i + 1, hash_step(so_far, neighbour), visit);
    }
    so_far = hash_step(so_far, word);
  }
  visit(hash_end(so_far));
}

bool Keys::equal(uint32_t row, const Keys& other, uint32_t other_row) const {
  for (size_t i = 0; i < parts_.size(); ++i)
    if (!parts_[i].equal(row, other.parts_[i], other_row)) return false;
  return true;
}

uint64_t hash_of_key(int64_t number) { return hash_word(word_of_integer(number)); }

uint64_t hash_of_key(std::string_view text) { return hash_word(hash_bytes(text)); }

KeyFilter::KeyFilter(const Keys& keys)
    : row_mask_(static_cast<uint32_t>((uint64_t{1} << std::bit_width(keys.size())) - 1)), starts_(keys.size() / 4 + 2) {
  // This is a counting sort. It fills each bucket from its end, so that afterwards `starts_` holds the starts.
  for (uint32_t row = 0; row < keys.size(); ++row)
    if (!keys.has_null(row)) ++starts_[bucket_of(keys.hash(row))];
  std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
  entries_.resize(starts_.back());
  for (uint32_t row = keys.size(); row-- > 0;) {
    if (keys.has_null(row)) continue;
    uint64_t hash = keys.hash(row);
    entries_[--starts_[bucket_of(hash)]] = fingerprint_of(hash) | row;
  }
}

std::optional<uint32_t> HashedKeys::find(const Keys& probe, uint32_t row) const {
  std::optional<uint32_t> first;
  probe.for_each_hash_of_equals(row, [&](uint64_t hash) {
    filter_.for_each_candidate(hash, [&](uint32_t candidate) {
      if (!keys_.equal(candidate, probe, row)) return true;
      first = std::min(candidate, first.value_or(candidate));
      return false;
    });
  });
  return first;
}

bool HashedKeys::has_duplicate() const {
  for (uint32_t row = 1; row < keys_.size(); ++row)
    if (find(keys_, row).value_or(row) != row) return true;
  return false;
}

}  // namespace quorvane
