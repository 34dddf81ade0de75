/*
 * Asks live peers for a segment's bundle, the best ranked first, and installs the first one that
 * arrives. hydrate_from_peer climbs a ladder of peers, hands fetched bytes to install, and tells
 * the caller whether the segment is here, should come from the bucket, or should be tried again
 * later. The start times of waiting segments are shared between calls under a mutex, and an entry
 * lasts until a climb ends in something other than Wait.
 */
#include "server/residency/peer_hydration.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <utility>

#include <fmt/core.h>

#include "coordinator/placement.h"
#include "proto/client/rpc_channel.h"
#include "storage/bundle/bundle_install.h"
#include "storage/database/storage_db.h"

namespace korvel::server {
namespace {

using std::chrono::milliseconds;
using std::chrono::nanoseconds;

// Beyond a segment's replicas: who held it before the last nodes joined.
constexpr uint64_t FORMER_HOLDERS = 2;

}  // namespace

PeerHydration::Outcome PeerHydration::hydrate_from_peer(std::string_view namespace_name,
                                                        const SealedSegment& segment,
                                                        Urgency urgency,
                                                        std::optional<nanoseconds> deadline) {
  if (!options_.p2p_hydration) return Outcome::Bucket;
  const Outcome outcome = climb(namespace_name, segment, urgency, deadline);
  // Wait alone keeps the start time. After another outcome the next hydration of this segment
  // counts its stagger from zero again, and settled segments do not pile up in the map.
  if (outcome != Outcome::Wait) {
    const std::lock_guard lock(waiting_mutex_);
    waiting_since_.erase(segment.record.base_digest);
  }
  return outcome;
}

PeerHydration::Ladder PeerHydration::ladder_for(const base::ContentDigest& key) {
  const NodeRecord& self = membership_.self();
  std::vector<NodeRecord> nodes = membership_.live_nodes();
  // If this node were missing from the ranking, own_rank would stay 0 and the node would pass for
  // the first in line at the bucket.
  if (std::ranges::count(nodes, self.node, &NodeRecord::node) == 0) nodes.push_back(self);
  std::vector<std::string> ids;
  for (const NodeRecord& node : nodes) ids.push_back(node.node);

  // A replication factor of 3 gives up to 5 peers to ask; 0 counts as 1 and gives up to 3.
  const uint64_t rungs = std::max<uint64_t>(options_.replication_factor, 1) + FORMER_HOLDERS;
  const std::vector<size_t> ranking = coordinator::placement::rank(key, ids);
  Ladder ladder;
  // The loop goes on when the rungs are full, since this node may rank below them. Nodes without
  // an address are not asked but still count in own_rank.
  for (size_t rank = 0; rank < ranking.size(); ++rank) {
    NodeRecord& node = nodes[ranking[rank]];
    if (node.node == self.node) {
      ladder.own_rank = rank;
    } else if (!node.addr.empty() && ladder.peers.size() < rungs) {
      ladder.peers.push_back(std::move(node));
    }
  }
  return ladder;
}

PeerHydration::Outcome PeerHydration::climb(std::string_view namespace_name,
                                            const SealedSegment& segment, Urgency urgency,
                                            std::optional<nanoseconds> deadline) {
  const base::ContentDigest& key = segment.record.base_digest;
  const Ladder ladder = ladder_for(key);
  bool any_busy = false;
  for (const NodeRecord& peer : ladder.peers) {
    auto time_left = milliseconds::max();
    // Computed anew for each peer, so what one peer uses up is taken from the next. Rounding up
    // turns 0.4 ms into 1 ms, so a deadline still ahead is not treated as passed.
    if (deadline) time_left = std::chrono::ceil<milliseconds>(*deadline - clock_.monotonic());
    if (time_left <= milliseconds(0)) return Outcome::Wait;
    BundleFetcher::Outcome answer = fetcher_.fetch_bundle(
        proto::peer_url(peer.addr), {namespace_name, *segment.bundle, key}, time_left);
    // The first bundle to arrive ends the climb. If install refuses it the result is Bucket, and
    // no further peer is asked.
    if (auto* fetched = std::get_if<BundleFetcher::Fetched>(&answer))
      return install(namespace_name, segment, peer, std::move(fetched->bytes));
    if (const auto* failed = std::get_if<BundleFetcher::Failed>(&answer))
      fmt::print(stderr, "p2p: peer {} could not serve a bundle: {}\n", peer.node, failed->message);
    any_busy |= std::holds_alternative<BundleFetcher::Busy>(answer);
  }
  if (urgency == Urgency::Demand) return Outcome::Bucket;
  // With a stagger of 2 s, a node of rank 3 turns to the bucket 6 s after its first call, and one
  // of rank 0 at once. A busy peer makes it 2 s for either.
  const size_t staggers = any_busy ? 1 : ladder.own_rank;
  return has_waited(key, options_.seed_stagger * staggers) ? Outcome::Bucket : Outcome::Wait;
}

PeerHydration::Outcome PeerHydration::install(std::string_view namespace_name,
                                              const SealedSegment& segment, const NodeRecord& peer,
                                              std::string bytes) {
  // Counted before the bundle is verified, so the bytes of a rejected one are included.
  metrics_.hydration_peer_bytes_total.add(bytes.size());
  const auto installed = storage::cas::hydrate_bundle(
      db_, segment.record, *segment.bundle, std::move(bytes), {}, options_.text_locality_bucket);
  if (installed) {
    db_.await_visible_commits();  // the caller is often another thread
    metrics_.hydrations_peer_total.add();
    return Outcome::Installed;
  }
  const uint64_t number = segment.record.segment.segment;
  const std::string cause = installed.error().message();
  // This kind of error is put down to the local store, so the peer is not charged with a
  // rejection. Both branches lead to the bucket.
  if (installed.error().is<storage::StorageError::Pela>()) {
    fmt::print(stderr,
               "p2p: LOCAL hydrate of {} segment {} failed after a verified fetch from {} ({}): {} "
               "— the peer's bytes were fine; falling back to the bucket, which will hit the same "
               "store if the failure persists\n",
               namespace_name, number, peer.node, peer.addr, cause);
  } else {
    metrics_.hydrations_peer_rejected_total.add();
    fmt::print(stderr,
               "p2p: REJECTED bundle for {} segment {} from peer {} ({}): {} — falling back to the "
               "bucket for this segment; repeated occurrences are a scrub finding, not a retry\n",
               namespace_name, number, peer.node, peer.addr, cause);
  }
  return Outcome::Bucket;
}

bool PeerHydration::has_waited(const base::ContentDigest& key, nanoseconds delay) {
  const nanoseconds now = clock_.monotonic();
  const std::lock_guard lock(waiting_mutex_);
  // try_emplace leaves an earlier start time alone, so repeated calls measure from the first. That
  // first call measures 0, which is enough only when there is no delay.
  return now - waiting_since_.try_emplace(key, now).first->second >= delay;
}

}  // namespace korvel::server
