/*
 * Keeps two caches of the same build: a list in order of use, and a map from each segment to its
 * place in that list. Moving a list node by splice leaves iterators to it valid, so the map needs
 * no update when the order changes. An insert passes the generation check first, then goes to the
 * front and pushes segments off the back until the budget holds. LaneCache has a second map inside
 * each segment, for its terms, but still drops segments whole.
 */
#include "storage/segment_cache.h"

namespace korvel::storage {

// What falls out of a cache is freed after its lock is released: it can be hundreds of megabytes.

std::shared_ptr<const SegmentBase> SegmentBaseCache::find(const SegmentRef& segment) {
  const std::lock_guard lock(mutex_);
  const auto found = by_segment_.find(segment);
  if (found == by_segment_.end()) return nullptr;
  entries_.splice(entries_.begin(), entries_, found->second);
  // The caller gets a share of its own, so the base outlives an eviction while it is in use.
  return found->second->base;
}

void SegmentBaseCache::insert(const SegmentRef& segment, std::shared_ptr<const SegmentBase> base,
                              uint64_t size_bytes, uint64_t generation) {
  // Built in a list of its own before the lock is taken, so that under the lock the node only has
  // to be linked in.
  std::list<Entry> entry;
  entry.push_back({.segment = segment, .base = std::move(base), .size_bytes = size_bytes});
  // Declared before the lock and so destroyed after it, as in the other methods that drop
  // something.
  std::list<Entry> dropped;

  const std::lock_guard lock(mutex_);
  if (generation != generation_) return;
  // The iterator stays good when the node moves into entries_ below.
  const auto [place, added] = by_segment_.try_emplace(segment, entry.begin());
  // The segment was cached already: its old size is taken off and its old node dropped, or it
  // would be charged twice.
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
  // Counts up even when the segment isn't cached, because someone may be about to insert what they
  // read before. The counter is shared by the whole cache, so pending inserts for other segments
  // are refused too.
  ++generation_;
  const auto found = by_segment_.find(segment);
  if (found == by_segment_.end()) return;
  size_bytes_ -= found->second->size_bytes;
  dropped.splice(dropped.end(), entries_, found->second);
  by_segment_.erase(found);
}

// With a budget of 100 and sizes 80, 30 and 20 from the front, the 20 and the 30 go and 80 stays.
// A lone entry stays even when it is over the budget.
void SegmentBaseCache::evict_to_budget(std::list<Entry>& dropped) {
  while (size_bytes_ > budget_ && entries_.size() > 1) {
    const auto oldest = std::prev(entries_.end());
    size_bytes_ -= oldest->size_bytes;
    by_segment_.erase(oldest->segment);
    dropped.splice(dropped.end(), entries_, oldest);
  }
}

std::shared_ptr<const TermEntry> LaneCache::get(const SegmentRef& segment, std::string_view term) {
  const std::lock_guard lock(mutex_);
  const auto found = by_segment_.find(segment);
  if (found == by_segment_.end()) return nullptr;
  const auto known = found->second->terms.find(term);
  if (known == found->second->terms.end()) return nullptr;
  // Only a known term moves its segment to the front; asking for an unknown one leaves the order
  // as it is.
  segments_.splice(segments_.begin(), segments_, found->second);
  ++hits_;
  return known->second.entry;
}

void LaneCache::count_miss() {
  const std::lock_guard lock(mutex_);
  ++misses_;
}

void LaneCache::insert(const SegmentRef& segment, std::string_view term,
                       std::shared_ptr<const TermEntry> entry, uint64_t size_bytes,
                       uint64_t generation) {
  std::list<Segment> dropped;
  const std::lock_guard lock(mutex_);
  if (generation != generation_) return;

  const auto [place, added] = by_segment_.try_emplace(segment);
  if (added) {
    segments_.emplace_front().segment = segment;
    place->second = segments_.begin();
  } else {
    segments_.splice(segments_.begin(), segments_, place->second);
  }

  // Both branches have put the segment in front.
  Segment& terms = segments_.front();
  Term& known = terms.terms[std::string(term)];
  // A new term starts at size 0, so one formula serves adding and replacing. The difference may
  // wrap, but unsigned sums come out right: going from 100 to 40 lowers both totals by 60.
  terms.size_bytes += size_bytes - known.size_bytes;
  size_bytes_ += size_bytes - known.size_bytes;
  known = {.entry = std::move(entry), .size_bytes = size_bytes};
  evict_to_budget(dropped);
}

uint64_t LaneCache::generation() const {
  const std::lock_guard lock(mutex_);
  return generation_;
}

void LaneCache::set_budget(uint64_t bytes) {
  std::list<Segment> dropped;
  const std::lock_guard lock(mutex_);
  budget_ = bytes;
  evict_to_budget(dropped);
}

void LaneCache::evict(const SegmentRef& segment) {
  std::list<Segment> dropped;
  const std::lock_guard lock(mutex_);
  ++generation_;
  const auto found = by_segment_.find(segment);
  if (found == by_segment_.end()) return;
  size_bytes_ -= found->second->size_bytes;
  dropped.splice(dropped.end(), segments_, found->second);
  by_segment_.erase(found);
}

LaneCacheStats LaneCache::stats() const {
  // One lock for all the numbers, so they belong to the same moment.
  const std::lock_guard lock(mutex_);
  return {.bytes = size_bytes_,
          .segments = segments_.size(),
          .hits = hits_,
          .misses = misses_,
          .evictions = evictions_};
}

void LaneCache::evict_to_budget(std::list<Segment>& dropped) {
  while (size_bytes_ > budget_ && segments_.size() > 1) {
    const auto oldest = std::prev(segments_.end());
    size_bytes_ -= oldest->size_bytes;
    by_segment_.erase(oldest->segment);
    dropped.splice(dropped.end(), segments_, oldest);
    // Counts drops for the budget only; evict() leaves the number alone.
    ++evictions_;
  }
}

}  // namespace korvel::storage
