/*
 * Looks up, records and evicts what is known of segments' terms, within a byte budget that all
 * segments share. Every write to a segment's terms goes through change_terms(), which keeps the
 * segment's size and the cache's total in step. A write that takes the total over the budget then
 * calls evict_to_budget(), which goes round the segments. The cache's mutex comes before a
 * segment's, so a writer must let go of its segment before it evicts.
 */
#include "storage/database/lane_cache.h"

#include <utility>

namespace korvel::storage {

std::optional<TermEntry> SegmentTerms::find(std::string_view term, TermPart wanted) {
  const std::shared_lock lock(mutex_);
  auto found = terms_.find(term, wanted);
  if (found) hits_.fetch_add(1, std::memory_order_relaxed);
  return found;
}

bool SegmentTerms::learn(std::string_view term, const TermEntry& entry) {
  if (!cache_.has_room() && !cache_.admission_.admits()) return false;
  change_terms([&] { terms_.put(term, entry); });
  if (cache_.size_bytes_ > cache_.budget_) cache_.evict_to_budget();
  return true;
}

void SegmentTerms::extend(std::string_view term, base::FunctionRef<void(TermEntry&)> change) {
  change_terms([&] {
    auto entry = terms_.find(term, TermPart::All);
    if (!entry) return;
    change(*entry);
    terms_.put(term, *entry);
  });
  if (cache_.size_bytes_ > cache_.budget_) cache_.evict_to_budget();
}

uint64_t SegmentTerms::change_terms(base::FunctionRef<void()> change) {
  const std::lock_guard lock(mutex_);
  if (closed_) return 0;
  const uint64_t before = terms_.size_bytes();
  change();
  size_bytes_ = terms_.size_bytes();
  // The difference is unsigned and wraps when the terms shrink, which still sums up right: going
  // from 1000 to 600 bytes adds 2^64 - 400, so the total falls by 400, and 400 is returned.
  cache_.size_bytes_ += size_bytes_ - before;
  return before > size_bytes_ ? before - size_bytes_ : 0;
}

void SegmentTerms::close() {
  PackedTerms dropped;  // freed after the lock is released
  change_terms([&] {
    std::swap(dropped, terms_);
    closed_ = true;
  });
}

std::shared_ptr<SegmentTerms> LaneCache::open(const SegmentRef& segment) {
  const std::lock_guard lock(mutex_);
  std::shared_ptr<SegmentTerms>& terms = segments_[segment];
  if (terms == nullptr) terms = std::make_shared<SegmentTerms>(*this);
  return terms;
}

void LaneCache::set_budget(uint64_t bytes) {
  budget_ = bytes;
  evict_to_budget();
}

void LaneCache::evict(const SegmentRef& segment) {
  std::shared_ptr<SegmentTerms> terms;
  {
    const std::lock_guard lock(mutex_);
    const auto found = segments_.find(segment);
    if (found == segments_.end()) return;
    terms = std::move(found->second);
    segments_.erase(found);
    // Carried over so that the totals in stats() don't fall when the segment goes.
    retired_hits_ += terms->hits_;
    retired_misses_ += terms->misses_;
  }
  terms->close();
}

LaneCacheStats LaneCache::stats() const {
  const std::lock_guard lock(mutex_);
  LaneCacheStats stats{.bytes = size_bytes_,
                       .hits = retired_hits_,
                       .misses = retired_misses_,
                       .evictions = evictions_};
  for (const auto& [segment, terms] : segments_) {
    if (terms->size_bytes_ != 0) ++stats.segments;
    stats.hits += terms->hits_;
    stats.misses += terms->misses_;
  }
  return stats;
}

void LaneCache::evict_to_budget() {
  const std::lock_guard lock(mutex_);
  const uint64_t budget = budget_;
  // Several writers may have seen the excess at once; the later ones find it gone.
  if (size_bytes_ <= budget) return;
  uint64_t dropped_bytes = 0;
  uint64_t spared_bytes = 0;
  // The first round may find that all terms were used since the last eviction.
  for (size_t visits = 2 * segments_.size(); visits > 0; --visits) {
    // Read once for the check and the subtraction below: a second read could be lower by then, and
    // the difference would wrap.
    const uint64_t size_bytes = size_bytes_;
    if (size_bytes <= evicted_to(budget)) break;
    // This finds the next segment even when the one at the hand has been evicted since.
    auto next = segments_.upper_bound(hand_);
    if (next == segments_.end()) next = segments_.begin();
    hand_ = next->first;
    SegmentTerms& terms = *next->second;
    if (terms.size_bytes_ == 0) continue;
    const uint64_t freed = terms.change_terms(
        [&] { spared_bytes += terms.terms_.forget(size_bytes - evicted_to(budget)); });
    if (freed != 0) ++evictions_;
    dropped_bytes += freed;
  }
  admission_.note_eviction(dropped_bytes, spared_bytes, budget);
}

}  // namespace korvel::storage
