/*
 * Answers the two statistics calls from the state of the engine. The report on the cluster is
 * built from this node's own report, made by the same server_stats(), and from the addresses of
 * the other live nodes, which proto::cluster_report takes together with the caller's patience. The
 * service keeps no state but its reference to the engine.
 */
#include "server/service/admin_service.h"

#include <stdexcept>
#include <vector>

#include "proto/client/cluster_report.h"
#include "server/bucket/membership.h"
#include "server/common/server_metrics.h"
#include "server/state/engine.h"

namespace korvel::server {
namespace {

class NodeAdminService final : public proto::AdminService {
 public:
  explicit NodeAdminService(Engine& engine) : engine_(engine) {}

  admin::v1::ServerStatsResponse server_stats() override {
    admin::v1::ServerStatsResponse report;
    report.set_node_id(engine_.node_id());
    report.set_wall_ms(engine_.clock().wall_ms());
    for (const std::string& role : engine_.options().roles.names) report.add_roles(role);
    const auto counters = engine_.metrics().snapshot();
    report.mutable_counters()->insert(counters.begin(), counters.end());
    // Only a poisoned lock fails this. The server ends the stream with what is thrown.
    const auto gauges = engine_.stats_snapshot();
    if (!gauges)
      throw std::runtime_error("stats snapshot never panics: " + gauges.error().message());
    report.mutable_gauges()->insert(gauges->begin(), gauges->end());
    return report;
  }

  // If server_stats() throws, this call fails too, before cluster_report is entered.
  admin::v1::ClusterStatsResponse cluster_stats(std::chrono::milliseconds patience) override {
    return proto::cluster_report(server_stats(), live_peers(), patience);
  }

 private:
  std::vector<proto::PeerTarget> live_peers() {
    std::vector<proto::PeerTarget> peers;
    // Without a membership there are no peers, and the report covers this node alone. Its own
    // record is skipped below, for its statistics are passed separately and would otherwise appear
    // twice.
    if (Membership* membership = engine_.membership()) {
      for (const NodeRecord& record : membership->live_nodes())
        if (record.node != engine_.node_id()) peers.push_back({record.node, record.addr});
    }
    return peers;
  }

  Engine& engine_;
};

}  // namespace

std::shared_ptr<proto::AdminService> make_admin_service(Engine& engine) {
  return std::make_shared<NodeAdminService>(engine);
}

}  // namespace korvel::server
