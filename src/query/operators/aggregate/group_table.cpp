#include "query/operators/aggregate/group_table.h"

#include <algorithm>
#include <bit>

#include "base/platform.h"

namespace quorvane {
namespace {

constexpr size_t kBlockKeys = 512;

/// A low load factor is cheap: a slot is only 4 bytes, and a collision costs a mispredicted branch.
constexpr size_t kSlotsPerGroup = 3;

/// Returns the keys with room for NULL bits.
PoolVector<uint64_t> widen(const KeySpan& keys, size_t width, size_t room) {
  PoolVector<uint64_t> wide(room * width, 0);
  for (size_t i = 0; i < keys.count; ++i) std::copy_n(keys[i], keys.width, &wide[i * width]);
  return wide;
}

}  // namespace

GroupTable::GroupTable(const KeyLayout& layout) : layout_(layout), width_(layout.value_words), keys_(width_, 0) {
  reserve(1);
}

void GroupTable::reserve(size_t groups) {
  if (groups <= capacity_) return;
  const size_t slot_count = std::bit_ceil(groups * kSlotsPerGroup);
  capacity_ = std::min<size_t>(slot_count / kSlotsPerGroup, kAbsent - 1);
  home_shift_ = 64 - std::countr_zero(slot_count);
  PoolVector<uint64_t> larger((capacity_ + size_t{1}) * width_);
  std::copy_n(keys_.data(), (size_ + size_t{1}) * width_, larger.data());
  keys_ = std::move(larger);

  slots_.assign(slot_count, 0);
  for (size_t held = 1, size = size_, width = width_; held <= size; ++held) {
    size_t slot = home(keys_[held * width]);
    while (slots_[slot]) slot = (slot + 1) & (slot_count - 1);
    slots_[slot] = held;
  }
}

void GroupTable::add(const KeySpan& keys, uint32_t* groups, uint8_t* is_new) {
  if (keys.width > width_) {
    keys_ = widen({keys_.data(), size_ + size_t{1}, width_}, keys.width, capacity_ + size_t{1});
    width_ = keys.width;
  } else if (keys.width < width_) {
    const PoolVector<uint64_t> wide = widen(keys, width_, keys.count);
    return add({wide.data(), keys.count, width_, keys.has_long_texts}, groups, is_new);
  }
  std::fill_n(is_new, keys.count, false);
  with_fixed_width(keys.has_long_texts ? 0 : width_, [&]<size_t Width> {
    for (size_t first = 0; first < keys.count; first += kBlockKeys)
      add_block<Width>(keys.slice(first, std::min(kBlockKeys, keys.count - first)), groups + first, is_new + first);
  });
}

/// A `Width` other than 0 promises that `a` holds no long text.
template <size_t Width>
QUORVANE_ALWAYS_INLINE bool GroupTable::equal(const uint64_t* a, const uint64_t* b, size_t width) const {
  uint64_t difference = 0;
  size_t word = 0;
  if constexpr (Width == 0) {
    for (uint32_t text_end : layout_.text_ends) {
      for (; word < text_end; ++word) difference |= a[word] ^ b[word];
      if (difference) return false;
      word += is_long_text(a[word]) && is_long_text(b[word]) && long_text(a[word]) == long_text(b[word]);
    }
  }
  for (; word < width; ++word) difference |= a[word] ^ b[word];
  return difference == 0;
}

template <size_t Width>
void GroupTable::add_block(const KeySpan& block, uint32_t* groups, uint8_t* is_new) {
  const size_t width = Width ? Width : width_;
  const uint64_t* words = block.words;

  // Most keys are in their home slot. Checking it in short branch-free loops lets many cache misses overlap.
  const size_t count = block.count;
  for (size_t i = 0; i < count; ++i) groups[i] = slots_[home(words[i * width])] - 1;
  bool is_missed[kBlockKeys];
  for (size_t i = 0; i < count; ++i) {
    const uint32_t held = groups[i] + 1;
    is_missed[i] = (held == 0) | !equal<Width>(words + i * width, keys_.data() + held * width, width);
  }
  uint32_t missed[kBlockKeys];
  size_t misses = 0;
  for (size_t i = 0; i < count; misses += is_missed[i++]) missed[misses] = i;

  reserve(size_ + misses);
  uint32_t* slots = slots_.data();
  uint64_t* kept = keys_.data();
  const size_t last_slot = slots_.size() - 1;
  uint32_t size = size_;
  for (const uint32_t i : std::span(missed, misses)) {
    const uint64_t* key = words + i * width;
    size_t slot = home(key[0]);
    while (slots[slot] && !equal<Width>(key, kept + slots[slot] * width, width)) slot = (slot + 1) & last_slot;
    if (!slots[slot]) {
      slots[slot] = ++size;
      for (size_t word = 0; word < width; ++word) kept[size * width + word] = key[word];
      if constexpr (Width == 0) keep_long_texts(kept + size * width);
      is_new[i] = true;
    }
    groups[i] = slots[slot] - 1;
  }
  size_ = size;
}

void GroupTable::keep_long_texts(uint64_t* key) {
  for (uint32_t text_end : layout_.text_ends) {
    if (!is_long_text(key[text_end])) continue;
    const std::string_view text = long_text(key[text_end]);
    auto* view = static_cast<std::string_view*>(
        long_texts_.allocate(sizeof(std::string_view) + text.size(), alignof(std::string_view)));
    auto* bytes = reinterpret_cast<char*>(view + 1);
    key[text_end] = long_text_word(std::construct_at(view, bytes, text.copy(bytes, text.size())));
  }
}

uint32_t GroupTable::find(std::span<const uint64_t> key) const {
  auto are_clear = [](std::span<const uint64_t> nulls) { return std::ranges::all_of(nulls, std::logical_not()); };
  const size_t shared = std::min<size_t>(key.size(), width_);
  for (size_t slot = home(key[0]); slots_[slot]; slot = (slot + 1) & (slots_.size() - 1)) {
    const std::span kept(keys_.data() + size_t{slots_[slot]} * width_, width_);
    if (key[0] == kept[0] && equal<0>(key.data(), kept.data(), shared) && are_clear(key.subspan(shared)) &&
        are_clear(kept.subspan(shared)))
      return slots_[slot] - 1;
  }
  return kAbsent;
}

}  // namespace quorvane
