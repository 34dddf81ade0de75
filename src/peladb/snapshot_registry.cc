/*
 * Keeps the sequences that are in use and derives from them how far compaction may go. Snapshots
 * are counted in stripes, each a list sorted by sequence under its own mutex, so the lowest is at
 * the front. Open ingestions are in one list with a mutex of its own, and bound only their own
 * family.
 */
#include "peladb/snapshot_registry.h"

#include <algorithm>

#include "base/assert.h"

namespace peladb {

SnapshotRegistry::Snapshot SnapshotRegistry::acquire(uint64_t floor) {
  const auto number = static_cast<uint32_t>(thread_stripe());
  Stripe& stripe = stripes_[number];
  std::lock_guard lock(stripe.mutex);
  // Read under the stripe's lock: read earlier, it could be outdated by the time it is registered,
  // and compaction_limit() might have passed this stripe with a higher limit.
  const uint64_t sequence = std::max(sequences_.visible(), floor);
  std::vector<Registered>& snapshots = stripe.snapshots;
  if (snapshots.empty() || snapshots.back().sequence < sequence) {
    snapshots.push_back({sequence, 1});
    return {sequence, number};
  }
  // The last entry is not below `sequence`, so `at` is valid. A floor can cause an insertion in
  // the middle: with 12 registered, 9 goes before it.
  const auto at = std::ranges::lower_bound(snapshots, sequence, {}, &Registered::sequence);
  if (at->sequence == sequence) {
    ++at->count;
  } else {
    snapshots.insert(at, {sequence, 1});
  }
  return {sequence, number};
}

void SnapshotRegistry::release(Snapshot snapshot) {
  // The stripe comes from the snapshot, as another thread than the acquiring one may release it.
  Stripe& stripe = stripes_[snapshot.stripe];
  std::lock_guard lock(stripe.mutex);
  std::vector<Registered>& snapshots = stripe.snapshots;
  const auto at = std::ranges::lower_bound(snapshots, snapshot.sequence, {}, &Registered::sequence);
  KORVEL_ASSERT(at != snapshots.end() && at->sequence == snapshot.sequence,
                "a snapshot is released once");
  if (--at->count == 0) snapshots.erase(at);
}

uint64_t SnapshotRegistry::acquire_ingestion(const ColumnFamily* family) {
  std::lock_guard lock(ingestions_mutex_);
  ingestions_.reserve(ingestions_.size() + 1);  // nothing may throw between reserve and publish
  const uint64_t sequence = sequences_.reserve(1);
  // Listed before it is published, so whoever reads a visible sequence that includes it also finds
  // the entry. It can still be invisible on return, behind an unfinished range.
  ingestions_.push_back({family, sequence});
  sequences_.publish(sequence, sequence + 1);
  return sequence;
}

void SnapshotRegistry::release_ingestion(const ColumnFamily* family, uint64_t sequence) {
  std::lock_guard lock(ingestions_mutex_);
  std::erase_if(ingestions_, [&](const OpenIngestion& ingestion) {
    return ingestion.family == family && ingestion.sequence == sequence;
  });
}

uint64_t SnapshotRegistry::compaction_limit(const ColumnFamily* family) const {
  // Whoever registers in a stripe after it was looked at reads a visible sequence no lower than
  // this one, as it only grows; an ingestion begun later reserves a higher one still.
  uint64_t limit = sequences_.visible();
  for (const Stripe& stripe : stripes_) {
    std::lock_guard lock(stripe.mutex);
    if (!stripe.snapshots.empty()) limit = std::min(limit, stripe.snapshots.front().sequence);
  }
  std::lock_guard lock(ingestions_mutex_);
  // With 20 visible and an ingestion at 6, its family gets 6 and another one 20.
  for (const OpenIngestion& ingestion : ingestions_) {
    if (ingestion.family == family) limit = std::min(limit, ingestion.sequence);
  }
  return limit;
}

uint64_t SnapshotRegistry::count(uint64_t sequence) const {
  uint64_t total = 0;
  // Stripes are locked in turn, so the total is exact only while nobody acquires or releases.
  for (const Stripe& stripe : stripes_) {
    std::lock_guard lock(stripe.mutex);
    const auto at = std::ranges::lower_bound(stripe.snapshots, sequence, {}, &Registered::sequence);
    if (at != stripe.snapshots.end() && at->sequence == sequence) total += at->count;
  }
  return total;
}

}  // namespace peladb
