// Turns bundles, from peers or the bucket, into segments of the local store, several at once, and
// remembers which have failed.
//
// Threads: any. A hydration takes its segment's turn, then a peer's, then its share of the budget.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "server/bucket/bucket.h"
#include "server/common/engine_options.h"
#include "server/common/sealed_segment.h"
#include "server/common/server_metrics.h"
#include "server/residency/bundle_budget.h"
#include "server/residency/hydration_failures.h"
#include "server/residency/peer_hydration.h"
#include "server/residency/placement_view.h"
#include "server/residency/segment_turns.h"

namespace korvel::storage {
class StorageDb;
}

namespace korvel::server {

// Segments that a namespace lists. Both are borrowed for the length of a call.
struct NamespaceSegments {
  std::string_view name;
  std::span<const SealedSegment> segments;
};

class Hydrator {
 public:
  struct Scope {
    PlacementView placement{};  // as it stands, everything is placed here
    std::optional<size_t> limit{};
    std::optional<std::chrono::nanoseconds> deadline{};  // monotonic
    Urgency urgency = Urgency::Background;
    const base::RequestBudget& budget = base::RequestBudget::unlimited();
  };

  Hydrator(const EngineOptions& options, storage::StorageDb& db, const Bucket& bucket,
           Membership& membership, SegmentTurns& turns, ServerMetrics& metrics,
           const base::Clock& clock);

  // The segment has the mapping that is stored last of all, or needs none.
  storage::Status check_complete(const SealedSegment& segment) const;
  // It is complete, and it opens.
  storage::Status check_readable(const SealedSegment& segment) const;

  // Fetches those in scope that are not readable and not backing off. Returns how many it
  // installed.
  uint64_t hydrate_segments(const NamespaceSegments& listed, const Scope& scope);

  HydrationFailures& failures() { return failures_; }
  const HydrationFailures& failures() const { return failures_; }

 private:
  std::vector<const SealedSegment*> find_candidates(const NamespaceSegments& listed,
                                                    const Scope& scope) const;
  // Returns whether it installed the segment.
  bool hydrate_with_retry(std::string_view namespace_name, const SealedSegment& segment,
                          const Scope& scope);
  // Sets `fetched` once it has the whole bundle: a failure is not the bucket's silence then.
  storage::Status install_from_bucket(const SealedSegment& segment, bool& fetched);

  const EngineOptions& options_;
  storage::StorageDb& db_;
  const Bucket& bucket_;
  SegmentTurns& turns_;
  ServerMetrics& metrics_;
  const base::Clock& clock_;
  const size_t threads_;
  BundleBudget budget_;
  PeerHydration peers_;
  HydrationFailures failures_;
};

}  // namespace korvel::server
