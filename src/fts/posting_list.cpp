#include "fts/posting_list.h"

namespace quorvane::fts {

const PostingList::RankedBitmap* PostingList::ranked_bitmap() const {
  // At this density the bitmap takes twice as much memory as the list.
  constexpr size_t kLayerDocumentsPerMember = 64;
  if (documents_.size() <= 1 + layer_documents_ / kLayerDocumentsPerMember) return nullptr;
  return &bitmap_.get([&] {
    RankedBitmap bitmap{.words = std::vector<uint64_t>(words_for_bits(layer_documents_))};
    for (uint32_t document : documents_) set_bit(bitmap.words.data(), document);
    bitmap.bits_before.reserve(bitmap.words.size());
    for (uint32_t count = 0; uint64_t word : bitmap.words)
      bitmap.bits_before.push_back(std::exchange(count, count + std::popcount(word)));
    return bitmap;
  });
}

Ordinals PostingList::intersect(std::span<const uint32_t> candidates) const {
  Ordinals members(candidates.size());
  size_t count = 0;
  if (const RankedBitmap* bitmap = ranked_bitmap()) {
    for (uint32_t candidate : candidates) {
      members[count] = candidate;
      count += get_bit(bitmap->words.data(), candidate);
    }
  } else {
    for (size_t at = 0; uint32_t candidate : candidates) {
      at = gallop(documents(), at, candidate);
      if (at == documents_.size()) break;
      members[count] = candidate;
      count += documents_[at] == candidate;
    }
  }
  members.resize(count);
  return members;
}

}  // namespace quorvane::fts
