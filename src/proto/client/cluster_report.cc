/*
 * Starts a stream to each peer before it waits for any, then collects one report from each in the
 * order given. A peer that can't be opened, reached or read still gets its entry, without stats.
 */
#include "proto/client/cluster_report.h"

#include <optional>
#include <vector>

#include "base/clock.h"
#include "proto/client/admin_client.h"

namespace korvel::proto {

admin::v1::ClusterStatsResponse cluster_report(admin::v1::ServerStatsResponse own,
                                               std::span<const PeerTarget> peers,
                                               std::chrono::milliseconds patience) {
  const auto deadline = std::chrono::steady_clock::now() + patience;
  std::vector<std::optional<ServerStatsStream>> streams;
  for (const PeerTarget& peer : peers) {
    auto channel = RpcChannel::open(peer_url(peer.address), patience);
    // An empty slot for a failed channel keeps the indexes of `streams` and `peers` in step.
    streams.emplace_back();
    if (channel) streams.back() = AdminServiceClient(std::move(*channel)).server_stats({});
  }

  admin::v1::ClusterStatsResponse report;
  admin::v1::NodeStats* node = report.add_nodes();
  // Has to be read before `own` is moved into the entry.
  node->set_node_id(own.node_id());
  node->set_reachable(true);
  *node->mutable_stats() = std::move(own);
  for (size_t i = 0; i < peers.size(); ++i) {
    node = report.add_nodes();
    node->set_node_id(peers[i].node_id);
    // The deadline is common to all, so several silent peers don't each cost their own `patience`.
    if (streams[i] && streams[i]->wait_until(deadline)) {
      if (auto stats = streams[i]->message(); stats && *stats) {
        node->set_reachable(true);
        *node->mutable_stats() = std::move(**stats);
      }
    }
    if (!node->reachable()) report.add_unreachable(peers[i].node_id);
    streams[i].reset();
  }
  report.set_wall_ms(base::Clock::system().wall_ms());
  return report;
}

}  // namespace korvel::proto
