// The first stage of a hydration: the live nodes that rank best for a segment are asked for its
// bundle, which is verified as one from the bucket is. Whatever goes wrong, the bucket comes next.
//
// Threads: any, but one at a time for one segment.
#pragma once

#include <chrono>
#include <cstddef>
#include <map>
#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

#include "server/bucket/membership.h"
#include "server/common/engine_options.h"
#include "server/common/sealed_segment.h"
#include "server/common/server_metrics.h"
#include "server/residency/bundle_fetcher.h"

namespace korvel::storage {
class StorageDb;
}

namespace korvel::server {

// In the background, nodes go to the bucket in the order of their rank for the segment: the first
// reads it, and the others then get it from the first.
enum class Urgency { Background, Demand };

class PeerHydration {
 public:
  enum class Outcome { Installed, Bucket, Wait };

  PeerHydration(const EngineOptions& options, storage::StorageDb& db, Membership& membership,
                BundleBudget& budget, ServerMetrics& metrics, const base::Clock& clock)
      : options_(options),
        db_(db),
        membership_(membership),
        metrics_(metrics),
        clock_(clock),
        fetcher_(budget, {.first_sign = options.p2p_first_sign_wait}) {}

  // `segment` has a bundle. Bucket at once when the node does not hydrate from peers, or has none.
  // Wait when `deadline` (monotonic) has passed: no silent peer is waited for beyond it.
  Outcome hydrate_from_peer(std::string_view namespace_name, const SealedSegment& segment,
                            Urgency urgency, std::optional<std::chrono::nanoseconds> deadline);

 private:
  struct Ladder {
    std::vector<NodeRecord> peers;  // those to ask, the best first
    size_t own_rank = 0;            // among all live nodes
  };

  Ladder ladder_for(const base::ContentDigest& key);
  Outcome climb(std::string_view namespace_name, const SealedSegment& segment, Urgency urgency,
                std::optional<std::chrono::nanoseconds> deadline);
  Outcome install(std::string_view namespace_name, const SealedSegment& segment,
                  const NodeRecord& peer, std::string bytes);
  // Counted from the first call for the segment.
  bool has_waited(const base::ContentDigest& key, std::chrono::nanoseconds delay);

  const EngineOptions& options_;
  storage::StorageDb& db_;
  Membership& membership_;
  ServerMetrics& metrics_;
  const base::Clock& clock_;
  BundleFetcher fetcher_;

  std::mutex waiting_mutex_;
  std::map<base::ContentDigest, std::chrono::nanoseconds> waiting_since_;  // monotonic
};

}  // namespace korvel::server
