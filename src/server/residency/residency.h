// With a bucket, the local store is a cache of the bucket's segments. Residency decides which of
// them this node keeps, brings in those that are missing, and evicts those of other nodes when the
// store is over its capacity. Segments without a bundle take no part in any of this.
//
// A hydration that fails is no caller's error: it is reported, and tried again after a back-off.
// Callers hold no write gate, since a hydration can take long.
//
// Threads: any, but one at a time for the two sweeps. It starts none that outlives a call; the
// owner runs the sweeps as a job.
#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "server/bucket/membership.h"
#include "server/residency/eviction_ledger.h"
#include "server/residency/hydrator.h"
#include "server/residency/placement_view.h"

namespace korvel::server {

// As the last sweep found them.
struct ResidencyCounts {
  uint64_t segments_owned = 0;             // placed here
  uint64_t segments_resident = 0;          // placed here or not
  uint64_t segments_foreign_resident = 0;  // placed elsewhere
  uint64_t segments_unhydratable = 0;      // placed here, and failing again and again

  bool operator==(const ResidencyCounts&) const = default;
};

class Residency {
 public:
  // All of these outlive it. With options.bucket->parallel_requests at 1 it hydrates on the calling
  // thread, in order.
  Residency(const EngineOptions& options, storage::StorageDb& db, const Bucket& bucket,
            Membership& membership, ServerMetrics& metrics, const base::Clock& clock);

  // Whether a segment may be read: one with a bundle opens before it is complete and checked, and
  // counts only once its bundle mapping is stored. The error says why not. One point read.
  storage::Status check_resident(const SealedSegment& segment) const {
    return hydrator_.check_complete(segment);
  }
  // Queries leave these out, so that they have no reader when their time comes. Mostly empty.
  std::vector<storage::SegmentRef> queued_for_eviction() const { return ledger_.queued(); }

  // Takes them off that queue, without fetching any.
  void keep_for_use(std::span<const SealedSegment> segments);

  PlacementView placement_view();

  // The next four return how many segments they installed.

  // What is placed here, at start-up. Nothing is begun after `deadline` (monotonic), and no silent
  // peer is waited for.
  uint64_t hydrate_at_open(const NamespaceSegments& listed, const PlacementView& placement,
                           std::chrono::nanoseconds deadline);
  // What is placed here, of a namespace that has just been discovered.
  uint64_t hydrate_placed(const NamespaceSegments& listed);
  // Wherever they are placed; those that were queued for eviction are so no longer. If another
  // caller is fetching one of them, this one waits for that until its budget is over.
  uint64_t hydrate_for_use(const NamespaceSegments& wanted,
                           std::optional<size_t> limit = std::nullopt,
                           const base::RequestBudget& budget = base::RequestBudget::unlimited());
  // Counts what is here, then fetches some of what is placed here and missing.
  uint64_t hydrate_sweep(std::span<const NamespaceSegments> namespaces);

  // Over capacity: evicts some segments whose grace has passed and that have no reader, and queues
  // some more. Returns how many it evicted.
  uint64_t evict_sweep(std::span<const NamespaceSegments> namespaces);

  // Keeps the segments from eviction for as long as the result lives. Hydrate them after this.
  [[nodiscard]] EvictionLedger::Pins pin_for_merge(std::vector<storage::SegmentRef> segments) {
    return ledger_.pin(std::move(segments));
  }

  // For PartMounts, which brings segments in and throws them out as well.
  SegmentTurns& turns() { return turns_; }
  HydrationFailures& failures() { return hydrator_.failures(); }

  // None before the first sweep.
  std::optional<ResidencyCounts> counts() const;
  bool hydration_ready();

 private:
  // With a capacity and no placement, segments are fetched on demand only.
  bool fetches_ahead(const PlacementView& placement) const;
  // Returns what is placed here and missing.
  std::vector<SealedSegment> count_segments(const NamespaceSegments& listed,
                                            const PlacementView& placement,
                                            ResidencyCounts& counts) const;
  void publish_counts(const ResidencyCounts& counts);
  void forget_unlisted_failures(std::span<const NamespaceSegments> namespaces);
  bool is_far_over_capacity();
  bool evict(const EvictionLedger::Entry& entry);
  void queue_foreign(std::span<const NamespaceSegments> namespaces, const PlacementView& placement,
                     std::chrono::nanoseconds now);
  uint64_t counted(uint64_t installed);

  const EngineOptions& options_;
  storage::StorageDb& db_;
  Membership& membership_;
  ServerMetrics& metrics_;
  const base::Clock& clock_;
  SegmentTurns turns_;
  Hydrator hydrator_;
  EvictionLedger ledger_;

  // The sweeps' own: each warning is given once an episode.
  bool warned_of_failures_ = false;
  bool warned_of_capacity_ = false;

  mutable std::mutex counts_mutex_;
  std::optional<ResidencyCounts> counts_;
};

}  // namespace korvel::server
