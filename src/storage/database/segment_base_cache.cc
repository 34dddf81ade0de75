#include "storage/database/segment_base_cache.h"

namespace korvel::storage {

// What falls out of the cache is freed after its lock is released: it can be hundreds of megabytes.

std::shared_ptr<const SegmentBase> SegmentBaseCache::find(const SegmentRef& segment) {
  const std::lock_guard lock(mutex_);
  const auto found = by_segment_.find(segment);
  if (found == by_segment_.end()) return nullptr;
  entries_.splice(entries_.begin(), entries_, found->second);
  return found->second->base;
}

void SegmentBaseCache::insert(const SegmentRef& segment, std::shared_ptr<const SegmentBase> base,
                              uint64_t size_bytes, uint64_t generation) {
  std::list<Entry> entry;
  entry.push_back({.segment = segment, .base = std::move(base), .size_bytes = size_bytes});
  std::list<Entry> dropped;

  const std::lock_guard lock(mutex_);
  if (generation != generation_) return;
  const auto [place, added] = by_segment_.try_emplace(segment, entry.begin());
  if (!added) {
    size_bytes_ -= place->second->size_bytes;
    dropped.splice(dropped.end(), entries_, place->second);
    place->second = entry.begin();
  }
  entries_.splice(entries_.begin(), entry);
  size_bytes_ += size_bytes;
  evict_to_budget(dropped);
}

uint64_t SegmentBaseCache::generation() const {
  const std::lock_guard lock(mutex_);
  return generation_;
}

void SegmentBaseCache::set_budget(uint64_t bytes) {
  std::list<Entry> dropped;
  const std::lock_guard lock(mutex_);
  budget_ = bytes;
  evict_to_budget(dropped);
}

void SegmentBaseCache::evict(const SegmentRef& segment) {
  std::list<Entry> dropped;
  const std::lock_guard lock(mutex_);
  ++generation_;
  const auto found = by_segment_.find(segment);
  if (found == by_segment_.end()) return;
  size_bytes_ -= found->second->size_bytes;
  dropped.splice(dropped.end(), entries_, found->second);
  by_segment_.erase(found);
}

void SegmentBaseCache::evict_to_budget(std::list<Entry>& dropped) {
  while (size_bytes_ > budget_ && entries_.size() > 1) {
    const auto oldest = std::prev(entries_.end());
    size_bytes_ -= oldest->size_bytes;
    by_segment_.erase(oldest->segment);
    dropped.splice(dropped.end(), entries_, oldest);
  }
}

}  // namespace korvel::storage
