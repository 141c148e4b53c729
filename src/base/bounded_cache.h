// An LRU cache: a map that evicts its least recently used entries when their total weight exceeds the capacity.
// It is not thread-safe.
#pragma once

#include <cstddef>
#include <list>
#include <unordered_map>

namespace quorvane {

template <class Key, class T, class Hash = std::hash<Key>>
class BoundedCache {
 public:
  explicit BoundedCache(size_t capacity) : capacity_(capacity) {}

  /// Returns the entry, valid until the next `put`, or null.
  T* find(const Key& key) {
    auto found = places_.find(key);
    if (found == places_.end()) return nullptr;
    entries_.splice(entries_.begin(), entries_, found->second);
    return &found->second->value;
  }

  /// Does the same, but doesn't count as a use.
  const T* peek(const Key& key) const {
    auto found = places_.find(key);
    return found == places_.end() ? nullptr : &found->second->value;
  }

  size_t weight() const { return weight_; }

  /// Adds a new entry as the least recently used one, unless that would evict another.
  void put_into_free_room(const Key& key, T value, size_t weight) {
    if (weight_ + weight > capacity_ || places_.contains(key)) return;
    put(key, std::move(value), weight);
    entries_.splice(entries_.end(), entries_, entries_.begin());
  }

  /// Adds or replaces an entry. One that is heavier than the whole cache is not kept.
  void put(const Key& key, T value, size_t weight = 1) {
    erase(key);
    if (weight > capacity_) return;
    while (weight_ + weight > capacity_) erase(entries_.back().key);
    entries_.push_front({key, std::move(value), weight});
    places_.emplace(key, entries_.begin());
    weight_ += weight;
  }

  void erase(const Key& key) {
    auto found = places_.find(key);
    if (found == places_.end()) return;
    auto entry = found->second;
    weight_ -= entry->weight;
    places_.erase(found);
    entries_.erase(entry);
  }

 private:
  struct Entry {
    Key key;
    T value;
    size_t weight;
  };

  size_t capacity_;
  size_t weight_ = 0;
  std::list<Entry> entries_;  // The most recently used comes first.
  std::unordered_map<Key, typename std::list<Entry>::iterator, Hash> places_;
};

}  // namespace quorvane
