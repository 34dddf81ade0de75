// Immutable values that all threads look up all the time, within a budget of bytes. A full cache
// takes in few newcomers (base/cache_admission.h); for them the oldest value goes first, unless it
// was used since it was last looked at.
//
// Whoever loads a value that evict() may forbid takes generation() first and hands it to insert(),
// which drops what was loaded before the last evict().
//
// Threads: any number at once; a hit writes to nothing but the calling thread's stripe. What is
// handed out stays valid when it is evicted.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "base/cache_admission.h"
#include "peladb/common/striped.h"

namespace korvel::storage {

// Values of the second rank outlast all of the first, until they are demoted.
enum class CacheRank : uint8_t { First, Second };

template <typename Key, typename Value, typename Hash = std::hash<Key>>
class StripedCache {
 public:
  explicit StripedCache(uint64_t budget_bytes) : budget_bytes_(budget_bytes) {}

  // nullptr when it isn't there.
  std::shared_ptr<const Value> find(const Key& key) {
    Stripe& stripe = stripes_[peladb::thread_stripe()];
    {
      const std::lock_guard stripe_lock(stripe.mutex);
      const auto known = stripe.shortcuts.find(key);
      if (known != stripe.shortcuts.end()) return known->second.use();
    }
    const std::lock_guard lock(mutex_);
    const auto found = by_key_.find(key);
    if (found == by_key_.end()) return nullptr;
    Entry& entry = *found->second;
    Shortcut shortcut{.value = {entry.value.get(), [kept = entry.value](const Value*) {}},
                      .was_used = &entry.was_used};
    const std::lock_guard stripe_lock(stripe.mutex);
    return stripe.shortcuts.try_emplace(key, std::move(shortcut)).first->second.use();
  }

  // Replaces what the key had. `size_bytes` is charged against the budget, which one value alone
  // may exceed.
  void insert(const Key& key, std::shared_ptr<const Value> value, uint64_t size_bytes,
              uint64_t generation, CacheRank rank = CacheRank::First) {
    Entries entry;
    entry.emplace_back(key, std::move(value), size_bytes, rank);
    Entries dropped;  // freed after the lock is released: it can be hundreds of megabytes

    const std::lock_guard lock(mutex_);
    if (generation != generation_) return;
    drop(key, dropped);
    // What the newcomer can't simply take the place of.
    const uint64_t lasting_bytes =
        size_bytes_ - (rank == CacheRank::Second ? shelf(CacheRank::First).size_bytes : 0);
    if (lasting_bytes != 0 && lasting_bytes + size_bytes > budget_bytes_ && !admission_.admits()) {
      return;
    }
    make_room(size_bytes, rank, dropped);
    Shelf& own = shelf(rank);
    own.size_bytes += size_bytes;
    size_bytes_ += size_bytes;
    by_key_.emplace(key, entry.begin());
    own.entries.splice(own.entries.begin(), entry);
  }

  void evict(const Key& key) {
    Entries dropped;
    const std::lock_guard lock(mutex_);
    ++generation_;
    drop(key, dropped);
  }

  uint64_t generation() const {
    const std::lock_guard lock(mutex_);
    return generation_;
  }

  // Values of the second rank that were neither used nor inserted since the last call become the
  // next to go.
  void demote_unused() {
    const std::lock_guard lock(mutex_);
    Shelf& first = shelf(CacheRank::First);
    Shelf& second = shelf(CacheRank::Second);
    for (auto next = second.entries.begin(); next != second.entries.end();) {
      const auto entry = next++;
      if (entry->was_used.exchange(false, std::memory_order_relaxed)) continue;
      entry->rank = CacheRank::First;
      second.size_bytes -= entry->size_bytes;
      first.size_bytes += entry->size_bytes;
      first.entries.splice(first.entries.end(), second.entries, entry);
    }
  }

  void set_budget(uint64_t bytes) {
    Entries dropped;
    const std::lock_guard lock(mutex_);
    budget_bytes_ = bytes;
    make_room(0, CacheRank::Second, dropped);
  }

  uint64_t size_bytes() const {
    const std::lock_guard lock(mutex_);
    return size_bytes_;
  }

 private:
  struct Entry {
    Entry(const Key& key, std::shared_ptr<const Value> value, uint64_t size_bytes, CacheRank rank)
        : key(key),
          value(std::move(value)),
          size_bytes(size_bytes),
          rank(rank),
          was_used(rank == CacheRank::Second) {}

    const Key key;
    const std::shared_ptr<const Value> value;
    const uint64_t size_bytes;
    CacheRank rank;
    std::atomic<bool> was_used;
  };
  using Entries = std::list<Entry>;
  struct Shelf {
    Entries entries;  // the next to go at the back
    uint64_t size_bytes = 0;
  };

  // A stripe's way to an entry; it goes before the entry does.
  struct Shortcut {
    std::shared_ptr<const Value> value;  // with a reference count of its own
    std::atomic<bool>* was_used;

    std::shared_ptr<const Value> use() const {
      if (!was_used->load(std::memory_order_relaxed)) {
        was_used->store(true, std::memory_order_relaxed);
      }
      return value;
    }
  };
  struct alignas(peladb::STRIPE_ALIGNMENT) Stripe {
    std::mutex mutex;  // guards shortcuts; taken after mutex_
    std::unordered_map<Key, Shortcut, Hash> shortcuts;
  };

  Shelf& shelf(CacheRank rank) { return shelves_[static_cast<size_t>(rank)]; }

  void drop(const Key& key, Entries& dropped) {
    const auto found = by_key_.find(key);
    if (found == by_key_.end()) return;
    for (Stripe& stripe : stripes_) {
      const std::lock_guard stripe_lock(stripe.mutex);
      stripe.shortcuts.erase(key);
    }
    const auto entry = found->second;
    Shelf& own = shelf(entry->rank);
    own.size_bytes -= entry->size_bytes;
    size_bytes_ -= entry->size_bytes;
    by_key_.erase(found);
    dropped.splice(dropped.end(), own.entries, entry);
  }

  // Evicts what is of `rank` at most, and the first rank first.
  void make_room(uint64_t bytes, CacheRank rank, Entries& dropped) {
    for (const CacheRank evicted : {CacheRank::First, CacheRank::Second}) {
      if (evicted > rank) return;
      Entries& entries = shelf(evicted).entries;
      // One round at most, however busy the readers are.
      size_t reprieves = entries.size();
      while (size_bytes_ + bytes > budget_bytes_ && !entries.empty()) {
        const auto oldest = std::prev(entries.end());
        if (reprieves > 0 && oldest->was_used.exchange(false, std::memory_order_relaxed)) {
          --reprieves;
          entries.splice(entries.begin(), entries, oldest);
        } else {
          drop(oldest->key, dropped);
        }
      }
    }
  }

  std::array<Stripe, peladb::STRIPES> stripes_;

  mutable std::mutex mutex_;  // guards everything below
  std::array<Shelf, 2> shelves_;
  std::unordered_map<Key, typename Entries::iterator, Hash> by_key_;
  uint64_t budget_bytes_;
  uint64_t size_bytes_ = 0;
  uint64_t generation_ = 0;
  base::CacheAdmission admission_;
};

}  // namespace korvel::storage
