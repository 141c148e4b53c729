#include "storage/index/index_entries.h"

#include <algorithm>
#include <ranges>

#include "base/bytes.h"
#include "base/numbers.h"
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
  return std::pair(key_of(entry).tail, entry.id) < std::pair(other.key_of(others).tail, others.id);
}

void IndexRun::sort() {
  auto before = [&](const Entry& a, const Entry& b) { return is_before(a, *this, b); };
  if (!std::ranges::is_sorted(entries_, before)) std::ranges::sort(entries_, before);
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

IndexRun IndexRun::merge(std::vector<IndexRun> runs, Work& work) {
  while (runs.size() > 1) {
    runs = map_ordered(work, divide_up(runs.size(), 2), [&](size_t pair) {
      IndexRun first = std::move(runs[2 * pair]);
      if (2 * pair + 1 == runs.size()) return first;
      return merge(first, std::exchange(runs[2 * pair + 1], {}));
    });
  }
  return runs.empty() ? IndexRun() : std::move(runs.front());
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

size_t IndexRun::lower_bound(std::string_view key) const {
  auto found = std::ranges::lower_bound(entries_, SplitKey::of(key), {}, [&](const Entry& at) { return key_of(at); });
  return found - entries_.begin();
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

RowIds IndexEntries::find(const KeyRange& range) const {
  IndexRun found;
  for (const auto& level : levels_) {
    const IndexRun& run = level->run;
    IndexRun part;
    for (size_t entry = run.lower_bound(range.low), end = run.lower_bound(range.high); entry < end; ++entry)
      part.add(run.key(entry), run.id(entry));
    found = found.size() == 0 ? std::move(part) : IndexRun::merge(found, part, level->superseded);
  }
  RowIds ids(found.size());
  for (size_t entry = 0; entry < ids.size(); ++entry) ids[entry] = found.id(entry);
  return ids;
}

}  // namespace quorvane
