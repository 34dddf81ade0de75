#include "peladb/snapshot_registry.h"

#include <algorithm>

#include "base/assert.h"

namespace peladb {

uint64_t SnapshotRegistry::acquire(uint64_t floor) {
  std::lock_guard lock(mutex_);
  const uint64_t sequence = std::max(sequences_.visible(), floor);
  if (snapshots_.empty() || snapshots_.back().sequence < sequence) {
    snapshots_.push_back({sequence, 1});
    return sequence;
  }
  const auto at = std::ranges::lower_bound(snapshots_, sequence, {}, &Snapshot::sequence);
  if (at->sequence == sequence) {
    ++at->count;
  } else {
    snapshots_.insert(at, {sequence, 1});
  }
  return sequence;
}

void SnapshotRegistry::release(uint64_t sequence) {
  std::lock_guard lock(mutex_);
  const auto at = std::ranges::lower_bound(snapshots_, sequence, {}, &Snapshot::sequence);
  KORVEL_ASSERT(at != snapshots_.end() && at->sequence == sequence, "a snapshot is released once");
  if (--at->count == 0) snapshots_.erase(at);
}

uint64_t SnapshotRegistry::acquire_ingestion(const ColumnFamily* family) {
  std::lock_guard lock(mutex_);
  const uint64_t sequence = sequences_.reserve(1);
  ingestions_.push_back({family, sequence});
  sequences_.publish(sequence, sequence + 1);
  return sequence;
}

void SnapshotRegistry::release_ingestion(const ColumnFamily* family, uint64_t sequence) {
  std::lock_guard lock(mutex_);
  std::erase_if(ingestions_, [&](const OpenIngestion& ingestion) {
    return ingestion.family == family && ingestion.sequence == sequence;
  });
}

uint64_t SnapshotRegistry::compaction_limit(const ColumnFamily* family) const {
  std::lock_guard lock(mutex_);
  uint64_t limit = sequences_.visible();
  if (!snapshots_.empty()) limit = std::min(limit, snapshots_.front().sequence);
  for (const OpenIngestion& ingestion : ingestions_) {
    if (ingestion.family == family) limit = std::min(limit, ingestion.sequence);
  }
  return limit;
}

uint32_t SnapshotRegistry::count(uint64_t sequence) const {
  std::lock_guard lock(mutex_);
  const auto at = std::ranges::lower_bound(snapshots_, sequence, {}, &Snapshot::sequence);
  return at != snapshots_.end() && at->sequence == sequence ? at->count : 0;
}

}  // namespace peladb
