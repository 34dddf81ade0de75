/*
 * Keeps decoded bases within a budget of bytes, in a list and map under mutex_, with shortcuts in
 * each stripe so that repeated finds need only the stripe's lock. Where both locks are held,
 * mutex_ is taken first. drop() clears the shortcuts of every stripe before an entry leaves the
 * list. A caller takes generation() before it reads a segment and hands it to insert().
 */
#include "storage/database/segment_base_cache.h"

#include <utility>

namespace korvel::storage {

// What falls out of the cache is freed after its lock is released: it can be hundreds of megabytes.

std::shared_ptr<const SegmentBase> SegmentBaseCache::Shortcut::use() const {
  if (!was_used->load(std::memory_order_relaxed)) was_used->store(true, std::memory_order_relaxed);
  return base;
}

std::shared_ptr<const SegmentBase> SegmentBaseCache::find(const SegmentRef& segment) {
  Stripe& stripe = stripes_[peladb::thread_stripe()];
  {
    const std::lock_guard stripe_lock(stripe.mutex);
    const auto known = stripe.shortcuts.find(segment);
    if (known != stripe.shortcuts.end()) return known->second.use();
  }
  const std::lock_guard lock(mutex_);
  const auto found = by_segment_.find(segment);
  if (found == by_segment_.end()) return nullptr;
  Entry& entry = *found->second;
  // The shortcut has a reference count of its own, so stripes do not contend for one; the copy in
  // the deleter keeps the base alive.
  Shortcut shortcut{.base = {entry.base.get(), [kept = entry.base](const SegmentBase*) {}},
                    .was_used = &entry.was_used};
  // mutex_ is still held, so drop() cannot run in between and leave a shortcut whose was_used
  // points into a freed entry.
  const std::lock_guard stripe_lock(stripe.mutex);
  return stripe.shortcuts.try_emplace(segment, std::move(shortcut)).first->second.use();
}

void SegmentBaseCache::insert(const SegmentRef& segment, std::shared_ptr<const SegmentBase> base,
                              uint64_t size_bytes, uint64_t generation) {
  Entries entry;
  entry.emplace_back(segment, std::move(base), size_bytes);
  Entries dropped;

  const std::lock_guard lock(mutex_);
  // An eviction of any segment since then may mean that this base was read from purged content.
  if (generation != generation_) return;
  drop(segment, dropped);
  size_bytes_ += size_bytes;
  // The new entry is counted but not yet listed, so it stays even if it exceeds the budget alone.
  evict_to_budget(0, dropped);
  by_segment_.emplace(segment, entry.begin());
  entries_.splice(entries_.begin(), entry);
}

uint64_t SegmentBaseCache::generation() const {
  const std::lock_guard lock(mutex_);
  return generation_;
}

void SegmentBaseCache::set_budget(uint64_t bytes) {
  Entries dropped;
  const std::lock_guard lock(mutex_);
  budget_ = bytes;
  evict_to_budget(1, dropped);
}

void SegmentBaseCache::evict(const SegmentRef& segment) {
  Entries dropped;
  const std::lock_guard lock(mutex_);
  ++generation_;
  drop(segment, dropped);
}

void SegmentBaseCache::drop(const SegmentRef& segment, Entries& dropped) {
  const auto found = by_segment_.find(segment);
  if (found == by_segment_.end()) return;
  for (Stripe& stripe : stripes_) {
    const std::lock_guard stripe_lock(stripe.mutex);
    stripe.shortcuts.erase(segment);
  }
  size_bytes_ -= found->second->size_bytes;
  dropped.splice(dropped.end(), entries_, found->second);
  by_segment_.erase(found);
}

void SegmentBaseCache::evict_to_budget(size_t entries_min, Entries& dropped) {
  // One round at most, however busy the readers are.
  size_t reprieves = entries_.size();
  while (size_bytes_ > budget_ && entries_.size() > entries_min) {
    const auto oldest = std::prev(entries_.end());
    // A used entry loses its mark and moves to the front. With 1 oldest and marked and 2 unmarked,
    // 1 is spared and 2 is dropped.
    if (reprieves > 0 && oldest->was_used.exchange(false, std::memory_order_relaxed)) {
      --reprieves;
      entries_.splice(entries_.begin(), entries_, oldest);
    } else {
      drop(oldest->segment, dropped);
    }
  }
}

}  // namespace korvel::storage
