#include "fts/roaring.h"

#include <algorithm>

#include "base/bits.h"
#include "base/numbers.h"
#include "fts/errors.h"

namespace quorvane::fts {
namespace {

constexpr uint32_t kCookie = 12346, kCookieWithRuns = 12347;
constexpr size_t kContainerBits = 65536;
constexpr size_t kMaxArrayIds = 4096;
constexpr size_t kMinContainersWithOffsets = 4;

/// Removes and returns the leading ids that are equal from `bit` up.
std::span<const DocId> take_group(std::span<const DocId>& ids, int bit) {
  const size_t count = std::ranges::upper_bound(ids, ids.front() | ((DocId{1} << bit) - 1)) - ids.begin();
  return std::exchange(ids, ids.subspan(count)).first(count);
}

size_t count_groups(std::span<const DocId> ids, int bit) {
  size_t count = 0;
  for (; !ids.empty(); ++count) take_group(ids, bit);
  return count;
}

void write_container(ByteWriter& out, std::span<const DocId> ids) {
  if (ids.size() <= kMaxArrayIds) {
    ByteCursor array(out.zeros(ids.size() * sizeof(uint16_t)));
    for (DocId id : ids) array.write<uint16_t>(id);
  } else {
    char* bits = out.zeros(kContainerBits / 8);
    for (DocId id : ids) bits[id % kContainerBits / 8] |= 1 << id % 8;
  }
}

void write_bitmap(ByteWriter& out, std::span<const DocId> ids) {
  const size_t start = out.size(), count = count_groups(ids, 16);
  out.write<uint32_t>(kCookie);
  out.write<uint32_t>(count);
  const size_t descriptions = out.size(), offsets = descriptions + 4 * count;
  out.zeros(8 * count);
  for (size_t i = 0; i < count; ++i) {
    const std::span<const DocId> container = take_group(ids, 16);
    out.patch<uint16_t>(descriptions + 4 * i, container.front() >> 16);
    out.patch<uint16_t>(descriptions + 4 * i + 2, container.size() - 1);
    out.patch<uint32_t>(offsets + 4 * i, out.size() - start);
    write_container(out, container);
  }
}

/// Its errors are plain; `read_roaring_set` says which set they are about.
class SetReader {
 public:
  explicit SetReader(std::string_view bytes)
      : in_(bytes, "the set ends too soon"), bitmaps_left_(in_.read<uint64_t>()) {}

  /// Returns the ids of the next container, which are valid until the next call, or none at the end of the set.
  std::span<const DocId> next() {
    while (container_ == descriptions_.size() / 4) {
      if (bitmaps_left_-- == 0) return {};
      read_bitmap_header();
    }
    const char* description = &descriptions_[4 * container_];
    const DocId base = upper_half_ | DocId{load<uint16_t>(description)} << 16;
    const size_t cardinality = load<uint16_t>(description + 2) + 1;
    require(ids_.empty() || base > ids_.back(), "containers are out of order");
    ids_.clear();
    ids_.reserve(cardinality);
    if (!run_flags_.empty() && run_flags_[container_ / 8] >> container_ % 8 & 1)
      read_runs(base);
    else if (cardinality <= kMaxArrayIds)
      read_array(base, cardinality);
    else
      read_bits(base);
    require(ids_.size() == cardinality, "a container has the wrong cardinality");
    ++container_;
    return ids_;
  }

  size_t position() const { return in_.position(); }

 private:
  static void require(bool holds, std::string_view fault) {
    if (!holds) throw Error{ErrorKind::invalid_data, fault};
  }

  void read_bitmap_header() {
    upper_half_ = DocId{in_.read<uint32_t>()} << 32;
    const auto cookie = in_.read<uint32_t>();
    const bool has_runs = static_cast<uint16_t>(cookie) == kCookieWithRuns;
    require(has_runs || cookie == kCookie, "unknown cookie");
    const size_t count = has_runs ? (cookie >> 16) + 1 : in_.read<uint32_t>();
    run_flags_ = in_.bytes(has_runs ? divide_up(count, 8) : 0);
    descriptions_ = in_.bytes(count, 4);
    if (!has_runs || count >= kMinContainersWithOffsets) in_.bytes(count, 4);
    container_ = 0;
  }

  void read_runs(DocId base) {
    for (auto runs = in_.read<uint16_t>(); runs > 0; --runs) {
      const size_t start = in_.read<uint16_t>(), end = start + in_.read<uint16_t>() + 1;
      require(end <= kContainerBits && (ids_.empty() || base + start > ids_.back()), "runs overlap");
      for (size_t low = start; low < end; ++low) ids_.push_back(base + low);
    }
  }

  void read_array(DocId base, size_t count) {
    const char* lows = in_.bytes(count, sizeof(uint16_t)).data();
    ids_.resize(count);
    for (size_t i = 0; i < count; ++i) ids_[i] = base + load<uint16_t>(lows + i * sizeof(uint16_t));
    require(std::ranges::adjacent_find(ids_, std::greater_equal{}) == ids_.end(), "ids are out of order");
  }

  void read_bits(DocId base) {
    uint64_t words[words_for_bits(kContainerBits)];
    std::memcpy(words, in_.bytes(sizeof words).data(), sizeof words);
    ids_.resize(count_bits(words, kContainerBits));
    for_each_set_bit(words, kContainerBits, [base, out = ids_.data()](size_t low) mutable { *out++ = base + low; });
  }

  ByteReader in_;
  uint64_t bitmaps_left_;
  DocId upper_half_ = 0;
  std::string_view run_flags_, descriptions_;
  size_t container_ = 0;
  DocIds ids_;
};

}  // namespace

void write_roaring_set(ByteWriter& out, std::span<const DocId> ids) {
  out.write<uint64_t>(count_groups(ids, 32));
  while (!ids.empty()) {
    out.write<uint32_t>(ids.front() >> 32);
    write_bitmap(out, take_group(ids, 32));
  }
}

size_t read_roaring_set(std::string_view bytes, std::string_view what,
                        FunctionRef<void(std::span<const DocId>)> visit) {
  try {
    SetReader reader(bytes);
    for (std::span<const DocId> ids; !(ids = reader.next()).empty();) visit(ids);
    return reader.position();
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::invalid_data) throw;
    throw index_error(what, ": ", error.what());
  }
}

}  // namespace quorvane::fts
