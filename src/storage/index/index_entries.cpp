#include "storage/index/index_entries.h"

#include <algorithm>
#include <ranges>

#include "base/bytes.h"
#include "base/parallel.h"
#include "storage/index/index_key.h"

namespace quorvane {

KeyRange KeyRange::starting_with(std::string parts) { return {parts, parts + kAfterAllParts}; }

IndexRun::SplitKey IndexRun::SplitKey::of(std::string_view key) {
  char head[sizeof(uint64_t)] = {};
  size_t length = key.copy(head, sizeof head);
  return {__builtin_bswap64(load<uint64_t>(head)), key.substr(length)};
}

IndexRun::IndexRun() : tails_(sizeof(uint32_t), '\0') {}

IndexRun::SplitKey IndexRun::key_of(const Entry& entry) const {
  const char* tail = tails_.data() + entry.tail;
  return {entry.head, {tail + sizeof(uint32_t), load<uint32_t>(tail)}};
}

void IndexRun::add(std::string_view key, RowId id) { add(SplitKey::of(key), id); }

void IndexRun::add(SplitKey key, RowId id) {
  entries_.push_back({key.head, id, key.tail.empty() ? 0 : tails_.size()});
  if (key.tail.empty()) return;
  char length[sizeof(uint32_t)];
  store(length, static_cast<uint32_t>(key.tail.size()));
  tails_.append(length, sizeof length).append(key.tail);
}

bool IndexRun::is_before(const Entry& entry, const IndexRun& other, const Entry& others) const {
  if (entry.head != others.head) return entry.head < others.head;
  if (entry.tail == 0 && others.tail == 0) return entry.id < others.id;
  return std::pair(key_of(entry).tail, entry.id) < std::pair(other.key_of(others).tail, others.id);
}

void IndexRun::sort(size_t first, size_t end) {
  auto before = [&](const Entry& a, const Entry& b) { return is_before(a, *this, b); };
  std::span part(entries_.data() + first, end - first);
  if (!std::ranges::is_sorted(part, before)) std::ranges::sort(part, before);
}

// This is a sample sort: entries drawn from all runs cut the order into buckets, which are filled and sorted apart.
IndexRun IndexRun::sorted(std::vector<IndexRun> runs, CallContext& context) {
  constexpr size_t kSampleStep = 1021;
  constexpr size_t kSamplesInBucket = 32;
  IndexRun sample, all;
  std::vector<uint64_t> tails_start;
  for (IndexRun& run : runs) {
    for (size_t i = 0; i < run.size(); i += kSampleStep) sample.add(run.key_of(run.entries_[i]), run.id(i));
    tails_start.push_back(all.tails_.size());
    all.tails_ += run.tails_;
  }
  sample.sort();
  std::vector<Entry> bounds;
  for (size_t i = kSamplesInBucket; i < sample.size(); i += kSamplesInBucket) bounds.push_back(sample.entries_[i]);

  std::vector<std::vector<size_t>> places(runs.size(), std::vector<size_t>(bounds.size() + 1));
  auto buckets = map_ordered(context, runs.size(), [&](size_t r) {
    PoolVector<uint32_t> of_entries;
    of_entries.reserve(runs[r].size());
    for (const Entry& entry : runs[r].entries_) {
      // A binary search on the heads alone is branch-free; with random keys a branch would be mispredicted.
      std::span<const Entry> left = bounds;
      while (left.size() > 1 && left[left.size() / 2].head != entry.head) {
        size_t half = left.size() / 2;
        left = {left.data() + (left[half].head < entry.head) * half, left.size() - half};
      }
      auto is_below = [&](const Entry& bound) { return sample.is_before(bound, runs[r], entry); };
      of_entries.push_back(static_cast<uint32_t>(
          std::partition_point(left.data(), left.data() + left.size(), is_below) - bounds.data()));
      ++places[r][of_entries.back()];
    }
    return of_entries;
  });
  std::vector<size_t> starts{0};
  for (size_t bucket = 0; bucket <= bounds.size(); ++bucket) {
    size_t end = starts.back();
    for (auto& of_run : places) of_run[bucket] = std::exchange(end, end + of_run[bucket]);
    starts.push_back(end);
  }

  all.entries_.resize(starts.back());
  parallel_for(context, runs.size(), [&](size_t r) {
    IndexRun run = std::move(runs[r]);
    for (size_t i = 0; i < run.size(); ++i) {
      Entry& entry = all.entries_[places[r][buckets[r][i]]++] = run.entries_[i];
      if (entry.tail != 0) entry.tail += tails_start[r];
    }
  });
  parallel_for(context, starts.size() - 1, [&](size_t bucket) { all.sort(starts[bucket], starts[bucket + 1]); });
  return all;
}

IndexRun IndexRun::merge(const IndexRun& older, const IndexRun& newer, const RowIds& superseded) {
  IndexRun merged;
  merged.reserve(older.size() + newer.size());
  merged.tails_.reserve(older.tails_.size() + newer.tails_.size());
  auto next = newer.entries_.begin();
  for (const Entry& entry : older.entries_) {
    if (std::ranges::binary_search(superseded, entry.id)) continue;
    for (; next != newer.entries_.end() && newer.is_before(*next, older, entry); ++next)
      merged.add(newer.key_of(*next), next->id);
    merged.add(older.key_of(entry), entry.id);
  }
  for (; next != newer.entries_.end(); ++next) merged.add(newer.key_of(*next), next->id);
  return merged;
}

std::string IndexRun::key(size_t entry) const {
  auto [head, tail] = key_of(entries_[entry]);
  std::string key(sizeof head, '\0');
  store(key.data(), __builtin_bswap64(head));
  return key += tail;
}

bool IndexRun::has_duplicate() const {
  for (size_t entry = 1; entry < size(); ++entry)
    if (same_key(entry - 1, entry)) return true;
  return false;
}

std::pair<size_t, size_t> IndexRun::entries_within(const KeyRange& range) const {
  auto key_at = [&](const Entry& entry) { return key_of(entry); };
  const size_t first = std::ranges::lower_bound(entries_, SplitKey::of(range.low), {}, key_at) - entries_.begin();
  // Most ranges are short, so their end is found by galloping from the start.
  const SplitKey high = SplitKey::of(range.high);
  size_t length = 1;
  while (first + length < size() && key_at(entries_[first + length]) < high) length *= 2;
  const auto near = std::span(entries_).subspan(first, std::min(length, size() - first));
  return {first, first + (std::ranges::lower_bound(near, high, {}, key_at) - near.begin())};
}

RowIds IndexRun::ids_within(const KeyRange& range) const {
  const auto [first, end] = entries_within(range);
  RowIds ids(end - first);
  for (size_t i = 0; i < ids.size(); ++i) ids[i] = id(first + i);
  return ids;
}

IndexEntries::IndexEntries(IndexRun sorted) : levels_{std::make_shared<const Level>(Level{std::move(sorted), {}})} {}

void IndexEntries::update(RowIds superseded, IndexRun sorted) {
  if (superseded.empty() && sorted.size() == 0) return;
  levels_.push_back(std::make_shared<const Level>(Level{std::move(sorted), std::move(superseded)}));
  while (levels_.size() > 1 && levels_.end()[-2]->weight() <= 2 * levels_.back()->weight()) merge_last_levels();
}

void IndexEntries::merge_last_levels() {
  const Level& older = *levels_.end()[-2];
  const Level& newer = *levels_.back();
  Level merged{IndexRun::merge(older.run, newer.run, newer.superseded), {}};
  if (levels_.size() > 2) std::ranges::set_union(older.superseded, newer.superseded, back_inserter(merged.superseded));
  levels_.end()[-2] = std::make_shared<const Level>(std::move(merged));
  levels_.pop_back();
}

const IndexRun& IndexEntries::merged() {
  while (levels_.size() > 1) merge_last_levels();
  return levels_.front()->run;
}

uint64_t IndexEntries::count(const KeyRange& range) const {
  uint64_t entries = 0;
  for (const auto& level : levels_) {
    const auto [first, end] = level->run.entries_within(range);
    entries += end - first;
  }
  return entries;
}

RowIds IndexEntries::find(const KeyRange& range) const {
  if (levels_.size() == 1) return levels_.front()->run.ids_within(range);
  IndexRun found;
  for (const auto& level : levels_) {
    const IndexRun& run = level->run;
    IndexRun part;
    for (auto [entry, end] = run.entries_within(range); entry < end; ++entry) part.add(run.key(entry), run.id(entry));
    found = found.size() == 0 ? std::move(part) : IndexRun::merge(found, part, level->superseded);
  }
  return found.ids_within(range);
}

}  // namespace quorvane
