/*
 * Keeps a queue of segments and a record of pinned ones under one mutex. Pinning takes a segment
 * out of the queue, and enqueue turns a pinned one away, so no segment is in both. The end of a
 * pin does not queue the segment again; that takes a new enqueue. Lookups answer for the moment of
 * the call and may be outdated once the lock is released.
 */
#include "server/residency/eviction_ledger.h"

namespace korvel::server {

EvictionLedger::Pins::~Pins() {
  const std::lock_guard lock(ledger_.mutex_);
  // Erases one entry through its iterator, not by key, so that pins which others hold on the same
  // segment remain.
  for (const storage::SegmentRef& segment : segments_)
    ledger_.pinned_.erase(ledger_.pinned_.find(segment));
}

EvictionLedger::Pins EvictionLedger::pin(std::vector<storage::SegmentRef> segments) {
  const std::lock_guard lock(mutex_);
  for (const storage::SegmentRef& segment : segments) {
    queue_.erase(segment);
    pinned_.insert(segment);
  }
  return Pins(*this, std::move(segments));
}

bool EvictionLedger::enqueue(Entry entry) {
  const std::lock_guard lock(mutex_);
  // Copied first, since the entry is moved from in the same expression that needs the key.
  const storage::SegmentRef segment = entry.segment;
  // False means pinned or queued already; in the latter case the earlier entry stays, with its own
  // `queued_at`.
  return !pinned_.contains(segment) && queue_.try_emplace(segment, std::move(entry)).second;
}

void EvictionLedger::dequeue(const storage::SegmentRef& segment) {
  const std::lock_guard lock(mutex_);
  queue_.erase(segment);
}

void EvictionLedger::dequeue_if(base::FunctionRef<bool(const Entry&)> leaves) {
  const std::lock_guard lock(mutex_);
  // The predicate runs under the lock and during the erasure, so it must not call back into the
  // ledger.
  std::erase_if(queue_, [&](const auto& queued) { return leaves(queued.second); });
}

bool EvictionLedger::is_queued(const storage::SegmentRef& segment) const {
  const std::lock_guard lock(mutex_);
  return queue_.contains(segment);
}

std::vector<storage::SegmentRef> EvictionLedger::queued() const {
  const std::lock_guard lock(mutex_);
  std::vector<storage::SegmentRef> segments;
  for (const auto& [segment, entry] : queue_) segments.push_back(segment);
  return segments;
}

std::vector<EvictionLedger::Entry> EvictionLedger::queued_until(
    std::chrono::nanoseconds instant) const {
  const std::lock_guard lock(mutex_);
  std::vector<Entry> entries;
  for (const auto& [segment, entry] : queue_)
    if (entry.queued_at <= instant) entries.push_back(entry);
  return entries;
}

}  // namespace korvel::server
