// Values by key in the order of their last use, each with its weight in bytes: the inside of the
// caches of queries, which bring their own locks and budgets.
//
// Threads: one at a time.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <unordered_map>
#include <utility>

namespace korvel::server {

template <typename Key, typename Value, typename Hash = std::hash<Key>>
class LruMap {
 public:
  size_t size() const { return places_.size(); }
  uint64_t bytes() const { return bytes_; }

  // Counts as a use. nullptr when there is none; valid until the next change.
  const Value* find(const Key& key) {
    const auto place = places_.find(key);
    if (place == places_.end()) return nullptr;
    entries_.splice(entries_.begin(), entries_, place->second);
    return &place->second->value;
  }

  // Replaces what the key had.
  void insert(const Key& key, Value value, uint64_t bytes) {
    if (const auto place = places_.find(key); place != places_.end()) erase(place->second);
    entries_.push_front({key, std::move(value), bytes});
    places_.emplace(key, entries_.begin());
    bytes_ += bytes;
  }

  // Drops the least recently used until the rest fits, but never the most recent.
  void shrink_to(uint64_t budget_bytes) {
    while (bytes_ > budget_bytes && size() > 1) erase(std::prev(entries_.end()));
  }

 private:
  struct Entry {
    Key key;
    Value value;
    uint64_t bytes;
  };
  using Place = typename std::list<Entry>::iterator;

  void erase(Place entry) {
    bytes_ -= entry->bytes;
    places_.erase(entry->key);
    entries_.erase(entry);
  }

  std::list<Entry> entries_;  // the most recently used first
  std::unordered_map<Key, Place, Hash> places_;
  uint64_t bytes_ = 0;
};

}  // namespace korvel::server
